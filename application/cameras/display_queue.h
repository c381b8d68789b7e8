#pragma once

#include "application/engine/cameras/camera_frame.h"

#include <deque>
#include <mutex>

namespace Ostrel {

/// Passes frames to the main thread, which shows them.
///
/// Live frames are always accepted, so the camera never waits. If they arrive faster than they may be shown,
/// only some of them are kept, evenly spread. If the main thread falls behind, all waiting frames are
/// dropped. A frame of a review or export is rejected while another one is waiting.
///
/// `offer` is thread-safe. All other functions are called on the main thread.
class DisplayQueue {
public:
    struct OfferResult {
        /// Else the frame is to be offered again.
        bool isTaken;
        /// The main thread is to come and `take` one.
        bool wakesUp;
    };
    OfferResult offer(const CameraFrame::Handle& frame);

    /// The next frame, or none: the queue may have been emptied since the wake-up. `wakesUp`
    /// tells that one more wake-up is needed.
    CameraFrame::Handle take(bool* wakesUp);

    /// While blocked it takes every frame and drops it.
    void block();
    void unblock();

    /// Live frames come at the one rate and are shown at no more than the other; 0: all.
    void setRates(double camera, double limit);

private:
    bool isDue();

    std::mutex m_mutex;
    // Guarded by `m_mutex`.
    std::deque<CameraFrame::Handle> m_frames;
    int m_pendingWakeUps = 0;
    bool m_isBlocked = true;
    bool m_isLive = true;
    double m_cameraRate = 0;
    double m_limit = 0;
    double m_skipped = 0;
};

} // namespace Ostrel
