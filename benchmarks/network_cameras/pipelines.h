#pragma once

#include "benchmarks/network_cameras/clocked_pictures.h"

/// The reference: a GStreamer pipeline for each camera. The pictures aren't drawn.
Result runPipelines(const char* url, int cameras, int seconds);
