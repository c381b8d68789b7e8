#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// The content of a sensor's calibration files. They are read once for all filters in the process, and again
/// after they have changed.
namespace Common::Nuc {

/// The gains or the offsets, one word for each pixel.
struct CalibrationImage {
    std::uint32_t width, height;
    std::vector<std::uint16_t> words;
    double darkLevel;
};
using CalibrationImageHandle = std::shared_ptr<const CalibrationImage>;

struct Position {
    std::uint32_t x, y;
};
struct SensorDefects {
    std::uint32_t width = 0, height = 0;
    std::vector<Position> positions;
};
using SensorDefectsHandle = std::shared_ptr<const SensorDefects>;

/// Throws if the file can't be read. If it isn't a calibration file, the error message is `invalidText`.
CalibrationImageHandle readCalibrationImage(const std::string& path, const char* invalidText);
/// If the file doesn't exist, there are no known defects. No file is written if a sensor has too many of
/// them.
SensorDefectsHandle readSensorDefects(const std::string& path);

// The part of a sensor that frames of this type contain. If the frames are smaller than the sensor, this is
// its middle. Columns and rows that the camera skips are omitted.
CalibrationImageHandle imageForFrames(const CalibrationImageHandle& image, const DataTypeHandle& type);
std::vector<Position> defectsForFrames(const SensorDefects& defects, const DataTypeHandle& type);

} // namespace Common::Nuc
