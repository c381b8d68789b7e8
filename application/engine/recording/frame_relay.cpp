#include "application/engine/recording/frame_relay.h"

#include "interfaces/compressed_frame.h"

#include <utility>

namespace Ostrel {

void FrameRelay::follow(const boost::shared_ptr<FrameSource>& acquisition) {
    if (acquisition == m_acquisition)
        return;
    if (m_acquisition)
        m_acquisition->removeFrameListener(this);
    m_acquisition = acquisition;
    {
        const std::lock_guard lock(m_mutex);
        m_earlierFrames = {};
        m_beginning = m_receivers;
        m_beginning.insert(m_successors.begin(), m_successors.end());
    }
    if (m_acquisition)
        m_acquisition->addFrameListener(this);
}

void FrameRelay::addFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    (m_succession == Settled ? m_receivers : m_successors).insert(receiver);
    m_beginning.insert(receiver);
}

void FrameRelay::removeFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receivers.erase(receiver);
    m_successors.erase(receiver);
    m_beginning.erase(receiver);
}

bool FrameRelay::notifyFrame(CameraFrame::Handle frame) {
    const std::lock_guard lock(m_mutex);
    if (frame->source() != CameraFrame::Earlier) {
        if (m_succession == Waiting && CompressedFrame::standsAlone(*frame->frame()))
            succeed();
        const EarlierFrames::Frames& earlierFrames = m_earlierFrames.neededBy(frame);
        for (NotifyCameraFrame* const receiver : m_receivers) {
            if (m_beginning.erase(receiver) > 0)
                for (const CameraFrame::Handle& earlier : earlierFrames)
                    receiver->notifyFrame(earlier);
            receiver->notifyFrame(frame);
        }
    }
    m_earlierFrames.add(frame);
    return true;
}

void FrameRelay::gatherSuccessors() {
    const std::lock_guard lock(m_mutex);
    m_succession = Gathering;
}

void FrameRelay::letThemSucceed() {
    const std::lock_guard lock(m_mutex);
    m_succession = Waiting;
}

void FrameRelay::endSuccession() {
    const std::lock_guard lock(m_mutex);
    if (m_succession != Settled)
        succeed();
}

bool FrameRelay::isSucceeded() const {
    const std::lock_guard lock(m_mutex);
    return m_succession == Settled;
}

/// Called with the mutex held.
void FrameRelay::succeed() {
    m_receivers = std::exchange(m_successors, {});
    m_succession = Settled;
}

} // namespace Ostrel
