#pragma once

#include "application/engine/cameras/notify_camera_frame.h"
#include "application/engine/cameras/preroll_frames.h"

#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

namespace Ostrel {

/// The receivers of one source's frames. They are called on the source's own thread, and no lock is held
/// during the call. If a receiver throws an exception, the others still get the frame.
class FrameReceivers {
public:
    void add(NotifyCameraFrame* receiver);
    bool isEmpty() const;
    /// Removes a receiver. The receiver isn't called after this function returns. Waits only if the receiver
    /// is processing a frame.
    void remove(NotifyCameraFrame* receiver);
    /// Removes all receivers. They aren't called after this function returns. Waits if one of them is
    /// processing a frame.
    void removeAll();
    /// Delivers a frame to all receivers. With `untilTaken`, a frame that a receiver rejects is offered again
    /// until the receiver takes it or is removed, or `close` is called. New receivers that return true from
    /// `wantsPrerollFrames` get `prerollFrames` first.
    void deliver(const CameraFrame::Handle& frame, bool untilTaken,
                 const PrerollFrames::Frames& prerollFrames = {});
    /// Waits until there is a receiver. Returns false after `close` was called. Called on the source's
    /// thread.
    bool waitForReceiver();
    /// Ends the delivery of frames without waiting for any receiver. A frame that is being delivered still
    /// reaches all of them.
    void close();

private:
    bool offer(NotifyCameraFrame* receiver, const CameraFrame::Handle& frame);

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::set<NotifyCameraFrame*> m_receivers;
    std::set<NotifyCameraFrame*> m_wantPrerollFrames;
    /// The receiver that is processing a frame, or null.
    NotifyCameraFrame* m_receiving = nullptr;
    /// The thread that delivers the frames.
    std::thread::id m_thread;
    bool m_isClosed = false;

    /// True if an exception was logged. Further ones aren't, because they could occur with every frame. Used
    /// on the source's thread only.
    bool m_isReported = false;
};

} // namespace Ostrel
