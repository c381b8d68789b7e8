#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// Records with the native format through the whole engine, without a window, from cameras whose
/// driver hands over whole frames as fast as it is asked; the seconds from the start until all
/// lies on the drive. Raises when a frame is missing.
double recordThroughEngine(const RandomData& data, const std::string& folder, const Video& video);
/// The same with `clipFrames`, compressed with "Wavelet" at its best quality.
double recordCompressed(const RandomData& data, const std::string& folder, const Video& video);
