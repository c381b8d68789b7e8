#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Common::ConversionFilter {

/// How the four channels are mixed from the sixteen pixels of a block: for each pixel its weights
/// in red, green, blue and mono, x 10000.
using Calibration = std::array<std::array<std::int64_t, 4>, 16>;
inline constexpr std::int64_t calibrationUnit = 10000;

/// One line a pixel, with its weights between commas. What the file leaves out is as without a
/// file, where each channel has one pixel. Raises when it can't be read.
Calibration readCalibration(const std::string& path);

} // namespace Common::ConversionFilter
