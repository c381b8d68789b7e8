#pragma once

#include "benchmarks/network_cameras/clocked_pictures.h"

#include <QByteArray>

// The same cameras in the program, which `measureProgram` must have started.

/// Shows the cameras in one window. Measures the time until each picture is drawn.
Result watchCameras(const QByteArray& url, int cameras, int seconds);

struct Recorded {
    double processorTime = 0;
    int pictures = 0;
    /// Pictures that are missing in the recording or damaged.
    int lost = 0;
};
/// Records with a minimized window. The server numbers its pictures.
Recorded recordCameras(const QByteArray& url, int cameras, int seconds);

/// All times are in milliseconds.
struct StepsBack {
    /// The time that only FFmpeg's decoder needs for 250 frames.
    double decoding = 0, maxDecoding = 0;
    double median = 0, maximum = 0;
    /// The longest time that a click had to wait during the steps.
    double maxWait = 0;
};
/// Records one camera, and then steps back through this recording.
StepsBack stepBack(const QByteArray& url, int seconds);
