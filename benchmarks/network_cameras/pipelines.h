#pragma once

#include "benchmarks/network_cameras/clocked_pictures.h"

/// The yardstick: a GStreamer pipeline for each camera, whose pictures nobody draws.
Result runPipelines(const char* url, int cameras, int seconds);
