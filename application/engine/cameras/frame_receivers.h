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
    /// Waits only while this receiver has a frame in its hands; then it isn't called any more.
    void remove(NotifyCameraFrame* receiver);
    /// As `remove` for all of them.
    void removeAll();
    /// Offers the frame to each. With `untilTaken` a receiver that refuses it is asked again. Who has just
    /// begun and `wantsPrerollFrames` gets those first.
    void deliver(const CameraFrame::Handle& frame, bool untilTaken,
                 const PrerollFrames::Frames& prerollFrames = {});
    /// On the source's thread: until there is somebody to receive; false once they are closed.
    bool waitForReceiver();
    /// For the end of the source: nobody is waited for. A frame under way still gets to all.
    void close();

private:
    bool offer(NotifyCameraFrame* receiver, const CameraFrame::Handle& frame);

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::set<NotifyCameraFrame*> m_receivers;
    std::set<NotifyCameraFrame*> m_wantPrerollFrames;
    /// The one that has a frame in its hands, on that thread.
    NotifyCameraFrame* m_receiving = nullptr;
    std::thread::id m_thread;
    bool m_isClosed = false;

    /// The first failure is logged; others would come with every frame. The thread's own.
    bool m_isReported = false;
};

} // namespace Ostrel
