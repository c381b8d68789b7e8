#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// Measures what the drive can do at best: direct writes of 4 MiB from huge pages into reserved space, four
/// at a time. Returns the seconds until everything is on the drive.
double writeBare(const RandomData& data, const std::string& folder, const Video& video);
