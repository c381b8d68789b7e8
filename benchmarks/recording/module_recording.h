#pragma once

#include "benchmarks/recording/random_data.h"

#include <cstdint>
#include <string>

/// Records so many square or other frames of a monochrome camera through the native format's
/// module alone; the seconds from its preparation until all lies on the drive. Raises when a
/// frame is refused.
double recordThroughModule(const RandomData& data, const std::string& path, std::uint32_t width,
                           std::uint32_t height, std::uint64_t frames);
