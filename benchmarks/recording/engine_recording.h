#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// Records through the whole engine in the native format, without a window. The cameras' driver delivers
/// complete frames as fast as they are requested. Returns the seconds from the start until everything is on
/// the drive. Throws if a frame is missing.
double recordThroughEngine(const RandomData& data, const std::string& folder, const Video& video);
/// Does the same with `clipFrames`, compressed with "Wavelet" at its best quality.
double recordCompressed(const RandomData& data, const std::string& folder, const Video& video);
