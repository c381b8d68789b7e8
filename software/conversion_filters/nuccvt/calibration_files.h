#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// What a sensor's calibration files hold. They are read once for all filters of the process, and
/// again when they have changed.
namespace Common::Nuc {

/// Gains or offsets, a word for each pixel.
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

/// Raises when it can't be read, or, with `invalidText`, when it is no such file.
CalibrationImageHandle readCalibrationImage(const std::string& path, const char* invalidText);
/// A file that isn't there tells of no defects: with too many of them none is written.
SensorDefectsHandle readSensorDefects(const std::string& path);

// The part of a sensor that frames of this type show: the middle of it, if they are smaller, and of
// that the columns and rows which the camera hasn't left out.
CalibrationImageHandle imageForFrames(const CalibrationImageHandle& image, const DataTypeHandle& type);
std::vector<Position> defectsForFrames(const SensorDefects& defects, const DataTypeHandle& type);

} // namespace Common::Nuc
