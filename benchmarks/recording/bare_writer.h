#pragma once

#include "benchmarks/recording/random_data.h"
#include "benchmarks/recording/video.h"

#include <string>

/// What the drive takes: direct writes of 4 MiB out of huge pages into reserved space, four at a
/// time. The seconds until all lies on the drive.
double writeBare(const RandomData& data, const std::string& folder, const Video& video);
