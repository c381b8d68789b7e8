#pragma once

#include "benchmarks/network_cameras/clocked_pictures.h"

#include <QByteArray>

// The same cameras in the program, which `measureProgram` has started.

/// Shown in one window, until each picture is drawn.
Result watchCameras(const QByteArray& url, int cameras, int seconds);

struct Recorded {
    double processorTime = 0;
    int pictures = 0;
    /// That the recording lacks, or shows smeared.
    int lost = 0;
};
/// With the window minimised. The server numbers its pictures.
Recorded recordCameras(const QByteArray& url, int cameras, int seconds);

/// All in milliseconds.
struct StepsBack {
    /// FFmpeg's decoder alone, for 250 frames.
    double decoding = 0, maxDecoding = 0;
    double median = 0, maximum = 0;
    /// A click, meanwhile.
    double maxWait = 0;
};
/// Over a recording made now, of one camera.
StepsBack stepBack(const QByteArray& url, int seconds);
