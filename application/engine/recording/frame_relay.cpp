/*
 * Stands between a replaceable acquisition and the receivers of its frames. `notifyFrame` serves
 * the receivers first and then stores the frame, so that a receiver that is just beginning can be
 * caught up from the stored ones.
 */
#include "application/engine/recording/frame_relay.h"

namespace Ostrel {

void FrameRelay::setSource(const boost::shared_ptr<FrameSource>& acquisition) {
    if (acquisition == m_acquisition)
        return;
    if (m_acquisition)
        m_acquisition->removeFrameListener(this);
    m_acquisition = acquisition;
    {
        const std::lock_guard lock(m_mutex);
        m_prerollFrames = {};
        // All receivers begin again, so each gets stored frames of the new acquisition before its
        // first live frame.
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
    if (frame->source() != CameraFrame::Preroll) {
        const PrerollFrames::Frames& prerollFrames = m_prerollFrames.trimFor(frame);
        for (NotifyCameraFrame* const receiver : m_receivers) {
            if (m_beginning.erase(receiver) > 0)
                for (const CameraFrame::Handle& preroll : prerollFrames)
                    receiver->notifyFrame(preroll);
            receiver->notifyFrame(frame);
        }
    }
    // Added only after the loop, so that the stored frames passed on above end before this one.
    m_prerollFrames.add(frame);
    return true;
}

bool FrameRelay::canDecodeNextFrame() const {
    const std::lock_guard lock(m_mutex);
    return m_prerollFrames.canDecodeNextFrame();
}

} // namespace Ostrel
