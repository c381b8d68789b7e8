#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>
#include <vector>

/// Returns pictures like those of a camera, for codecs, because random bytes can't be compressed.
const std::vector<Common::BufferHandle>& clipFrames(const Video& video);

/// Compresses the video with "Wavelet" at its best quality, and discards the result. Returns the seconds.
double compressAlone(const RandomData& data, const std::string& folder, const Video& video);
