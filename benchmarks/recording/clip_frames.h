#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>
#include <vector>

/// Pictures as a camera sends them, for codecs: random bytes can't be compressed.
const std::vector<Common::BufferHandle>& clipFrames(const Video& video);

/// Compresses the video with "Wavelet" at its best quality and keeps nothing; the seconds.
double compressAlone(const RandomData& data, const std::string& folder, const Video& video);
