#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// The native format's setting, the same for all measurements.
inline constexpr char cacheSizeName[] = "Recording_Cache_Size_(MB)";
inline constexpr int cacheSize = 100;

/// Records one camera through the native format's module alone; the seconds from its preparation
/// until all lies on the drive. Raises when a frame is refused.
double recordThroughModule(const RandomData& data, const std::string& folder, const Video& video);
