#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <list>
#include <string>
#include <vector>

/// Non-uniformity calibration: what a sensor's pixels do differently, measured on frames of
/// a covered and of an evenly lit sensor, and the files that carry it to the correction.
namespace Common::Nuc {

/// Frames in each set that a calibration takes.
inline constexpr unsigned frameCount = 128;
/// A gain file's word for a gain of 1.
inline constexpr unsigned unityGain = 8191;

/// Gain files ("gdf") and offset files ("shf") begin with this; rows of 16-bit words follow.
#pragma pack(push, 1)
struct CalibrationHeader {
    std::uint32_t bitDepth;
    std::uint32_t width;
    std::uint32_t stride;
    std::uint32_t height;
    /// In units of 1/128 of a 10-bit level, as the offset words are.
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
    /// In the order found.
    std::list<Position> defects;
};
using SensorDefectInfoHandle = boost::shared_ptr<SensorDefectInfo>;

/// Monochrome or Bayer with 8, 10, 12, 14 or 16 bits.
bool isSupportedDataType(DataTypeHandle type);

/// Frames of one kind and size, added up as they come.
class CalibrationFrames {
public:
    /// Raises when the frame isn't like the first one, or of no supported kind.
    void add(const FrameHandle& frame);
    void clear() { *this = CalibrationFrames(); }

    unsigned count() const { return m_count; }
    /// Empty when there is none.
    const FrameHandle& first() const { return m_first; }
    /// Of each pixel, row after row.
    const std::vector<std::uint32_t>& sums() const { return m_sums; }

private:
    FrameHandle m_first;
    std::vector<std::uint32_t> m_sums;
    unsigned m_count = 0;
};

/// Writes the files asked for. Both sets have `frameCount` frames, all of one kind and size; the
/// light ones are needed for the gain alone.
void calibrate(const CalibrationFrames& dark, const CalibrationFrames& light, bool gain, bool offset,
               const std::string& gainPath, const std::string& offsetPath);

/// Bright pixels of the dark frame, then dark pixels of the light frame; one that is both
/// comes twice. Stops at `limit` pixels, 0 meaning none.
SensorDefectInfoHandle findSensorDefects(FrameHandle darkFrame, FrameHandle lightFrame, int limit);

void writeSensorDefectFile(const std::string& path, SensorDefectInfoHandle info);
void writeCalibrationFile(const std::string& path, FrameHandle image, double darkLevel);

} // namespace Common::Nuc
