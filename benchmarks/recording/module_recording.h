#pragma once

#include "benchmarks/recording/random_data.h"

#include <cstdint>
#include <string>

/// The native format's setting, the same for all measurements.
inline constexpr char cacheSizeName[] = "Recording_Cache_Size_(MB)";
inline constexpr int cacheSize = 100;

/// Records so many square or other frames of a monochrome camera through the native format's
/// module alone; the seconds from its preparation until all lies on the drive. Raises when a
/// frame is refused.
double recordThroughModule(const RandomData& data, const std::string& path, std::uint32_t width,
                           std::uint32_t height, std::uint64_t frames);
