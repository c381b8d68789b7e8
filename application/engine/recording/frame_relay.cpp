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
    if (m_acquisition)
        m_acquisition->addFrameListener(this);
}

void FrameRelay::addFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    (m_succession == Settled ? m_receivers : m_successors).insert(receiver);
}

void FrameRelay::removeFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receivers.erase(receiver);
    m_successors.erase(receiver);
}

bool FrameRelay::notifyFrame(CameraFrame::Handle frame) {
    const std::lock_guard lock(m_mutex);
    if (m_succession == Waiting && frame->frame() && CompressedFrame::standsAlone(*frame->frame()))
        succeed();
    for (NotifyCameraFrame* const receiver : m_receivers)
        receiver->notifyFrame(frame);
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
