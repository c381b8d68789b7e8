#pragma once

#include "application/engine/cameras/frame_source.h"
#include "application/engine/cameras/preroll_frames.h"

#include <boost/shared_ptr.hpp>

#include <mutex>
#include <set>

namespace Ostrel {

/// Passes one live camera's frames on to the `Record`s of a recording, even if the camera's acquisition is
/// replaced during the recording. Each receiver gets its first frame together with the earlier frames that
/// are needed to decode it.
///
/// Main thread only, except for `notifyFrame`, which the acquisition thread calls. The lock is held while the
/// receivers are called. That is quick, because a `Record` only adds the frame to its queue.
class FrameRelay final : public FrameSource, public NotifyCameraFrame {
public:
    ~FrameRelay() override { setSource(nullptr); }

    /// Sets the camera's current acquisition, or null if there is none.
    void setSource(const boost::shared_ptr<FrameSource>& acquisition);
    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;
    bool notifyFrame(CameraFrame::Handle frame) override;
    bool wantsPrerollFrames() const override { return true; }

    /// Holds back all frames until the returned lock is destroyed. Receivers that are added or removed in the
    /// meantime start or end at the same frame.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> holdFrames() { return std::unique_lock(m_mutex); }
    /// Returns true if a receiver added now could decode the next frame.
    bool canDecodeNextFrame() const;

private:
    boost::shared_ptr<FrameSource> m_acquisition;
    mutable std::recursive_mutex m_mutex;
    std::set<NotifyCameraFrame*> m_receivers;
    /// Receivers that haven't got a frame from the current acquisition yet.
    std::set<NotifyCameraFrame*> m_beginning;
    PrerollFrames m_prerollFrames;
};

} // namespace Ostrel
