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
        /// False if the frame was rejected and must be offered again.
        bool isTaken;
        /// True if the main thread must be woken up to call `take`.
        bool wakesUp;
    };
    OfferResult offer(const CameraFrame::Handle& frame);

    /// Returns the next frame, or null if the queue has been emptied since the wake-up. Sets `wakesUp` to
    /// true if the main thread must be woken up once more.
    CameraFrame::Handle take(bool* wakesUp);

    /// Until `unblock` is called, the queue accepts all frames but drops them.
    void block();
    void unblock();

    /// `camera` is the rate at which live frames arrive, and `limit` the maximum rate at which they are
    /// shown, in frames per second. If `limit` is 0, all frames are shown.
    void setRates(double camera, double limit);

private:
    bool isDue();

    std::mutex m_mutex;
    // Protected by `m_mutex`.
    std::deque<CameraFrame::Handle> m_frames;
    int m_pendingWakeUps = 0;
    bool m_isBlocked = true;
    bool m_isLive = true;
    double m_cameraRate = 0;
    double m_limit = 0;
    double m_skipped = 0;
};

} // namespace Ostrel
