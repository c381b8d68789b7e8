#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <list>
#include <string>
#include <vector>

/// Non-uniformity calibration. Measures the differences between a sensor's pixels, using frames of the
/// covered and of the evenly lit sensor, and stores them in files for the correction.
namespace Common::Nuc {

/// Number of frames in each set for a calibration.
inline constexpr unsigned frameCount = 128;
/// The value in a gain file that stands for a gain of 1.
inline constexpr unsigned unityGain = 8191;

/// Gain files ("gdf") and offset files ("shf") begin with this header, followed by rows of 16-bit words.
#pragma pack(push, 1)
struct CalibrationHeader {
    std::uint32_t bitDepth;
    std::uint32_t width;
    std::uint32_t stride;
    std::uint32_t height;
    /// In units of 1/128 of a 10-bit level, like the offsets.
    double darkLevel;
};
#pragma pack(pop)
static_assert(sizeof(CalibrationHeader) == 24);

struct SensorDefectInfo {
    struct Position {
        std::int32_t x;
        std::int32_t y;
        bool operator==(const Position&) const = default;
    };
    std::int32_t width = 0;
    std::int32_t height = 0;
    /// In the order in which they were found.
    std::list<Position> defects;
};
using SensorDefectInfoHandle = boost::shared_ptr<SensorDefectInfo>;

/// Returns true for Monochrome and Bayer formats with 8, 10, 12, 14 or 16 bits.
bool isSupportedDataType(DataTypeHandle type);

/// The sums of several frames with the same format and size.
class CalibrationFrames {
public:
    /// Throws if the frame's format isn't supported or differs from the first frame.
    void add(const FrameHandle& frame);
    void clear() { *this = CalibrationFrames(); }

    unsigned count() const { return m_count; }
    /// Returns null if there is none.
    const FrameHandle& first() const { return m_first; }
    /// Contains a sum for each pixel, row by row.
    const std::vector<std::uint32_t>& sums() const { return m_sums; }

private:
    FrameHandle m_first;
    std::vector<std::uint32_t> m_sums;
    unsigned m_count = 0;
};

/// Writes the gain file, the offset file or both. Both sets must have `frameCount` frames, all with the same
/// format and size. `light` is only needed for the gain.
void calibrate(const CalibrationFrames& dark, const CalibrationFrames& light, bool gain, bool offset,
               const std::string& gainPath, const std::string& offsetPath);

/// Returns the bright pixels of the dark frame, followed by the dark pixels of the light frame. A pixel that
/// is in both groups occurs twice. Stops after `limit` pixels, unless `limit` is 0.
SensorDefectInfoHandle findSensorDefects(FrameHandle darkFrame, FrameHandle lightFrame, int limit);

void writeSensorDefectFile(const std::string& path, SensorDefectInfoHandle info);
void writeCalibrationFile(const std::string& path, FrameHandle image, double darkLevel);

} // namespace Common::Nuc
