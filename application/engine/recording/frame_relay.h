#pragma once

#include "application/engine/cameras/earlier_frames.h"
#include "application/engine/cameras/frame_source.h"

#include <boost/shared_ptr.hpp>

#include <mutex>
#include <set>

namespace Ostrel {

/// Brings one live camera's frames to the `Record`s of a recording, also when the camera's
/// acquisition is made anew. Each receiver first gets the earlier frames that its first one needs, together
/// with that. The next recording takes the camera over at a frame that can be shown without those before it:
/// none is lost, and none is in both.
///
/// Used in the main thread, frames come on the acquisition's. Its lock is held while the receivers
/// are at work: a `Record` only queues a frame.
class FrameRelay final : public FrameSource, public NotifyCameraFrame {
public:
    ~FrameRelay() override { follow(nullptr); }

    /// Null: none.
    void follow(const boost::shared_ptr<FrameSource>& acquisition);
    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;
    bool notifyFrame(CameraFrame::Handle frame) override;
    bool wantsEarlierFrames() const override { return true; }

    /// Who is added from now on is a successor of those who are there.
    void gatherSuccessors();
    void letThemSucceed();
    /// Without waiting for such a frame: there may come none.
    void endSuccession();
    bool isSucceeded() const;

private:
    void succeed();

    boost::shared_ptr<FrameSource> m_acquisition;
    mutable std::mutex m_mutex;
    std::set<NotifyCameraFrame*> m_receivers, m_successors;
    /// Those that haven't had a frame of this acquisition.
    std::set<NotifyCameraFrame*> m_beginning;
    EarlierFrames m_earlierFrames;
    enum { Settled, Gathering, Waiting } m_succession = Settled;
};

} // namespace Ostrel
