#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Common::ConversionFilter {

/// How the four channels are calculated from the sixteen pixels of a block: the weights of each pixel in red,
/// green, blue and mono, multiplied by 10000.
using Calibration = std::array<std::array<std::int64_t, 4>, 16>;
inline constexpr std::int64_t calibrationUnit = 10000;

/// The file has a line for each pixel, with its weights separated by commas. Missing weights have the same
/// value as without a file, where each channel consists of a single pixel. Throws if the file can't be read.
Calibration readCalibration(const std::string& path);

} // namespace Common::ConversionFilter
