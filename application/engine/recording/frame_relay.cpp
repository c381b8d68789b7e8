#include "application/engine/recording/frame_relay.h"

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
    }
    if (m_acquisition)
        m_acquisition->addFrameListener(this);
}

void FrameRelay::addFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receivers.insert(receiver);
    m_beginning.insert(receiver);
}

void FrameRelay::removeFrameListener(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receivers.erase(receiver);
    m_beginning.erase(receiver);
}

bool FrameRelay::notifyFrame(CameraFrame::Handle frame) {
    const std::lock_guard lock(m_mutex);
    if (frame->source() != CameraFrame::Earlier) {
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

bool FrameRelay::canBegin() const {
    const std::lock_guard lock(m_mutex);
    return m_earlierFrames.areWhole();
}

} // namespace Ostrel
