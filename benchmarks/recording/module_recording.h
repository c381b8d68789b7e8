#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// The native format's setting, the same for all measurements.
inline constexpr char cacheSizeName[] = "Recording_Cache_Size_(MB)";
inline constexpr int cacheSize = 100;

/// Records one camera with the native format's module, without the engine. Returns the seconds from its
/// preparation until everything is on the drive. Throws if a frame is rejected.
double recordThroughModule(const RandomData& data, const std::string& folder, const Video& video);
