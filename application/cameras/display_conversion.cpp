/*
 * Runs frames through a `CameraConversion` that is built when the next frame needs it. `refresh`
 * and `restart` only discard the old one, so filters are loaded, and load errors reported, inside
 * `convert` on its caller's thread. Only `restart` also forgets which messages were reported.
 */
#include "application/cameras/display_conversion.h"

#include "application/engine/hosting/decoding_step.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"

namespace Ostrel {

void DisplayConversion::refresh(const Common::Conversion::Sequence& steps) {
    m_steps = steps;
    m_sequence.reset();
}

void DisplayConversion::restart() {
    m_sequence.reset();
    m_reported.clear();
}

Common::FrameHandle DisplayConversion::convert(Common::FrameHandle frame, Common::Timestamp recordingStart) {
    try {
        if (!m_sequence) {
            m_sequence = std::make_unique<CameraConversion>(m_camera->key(), m_steps);
            if (!m_sequence->loadErrors().empty())
                reportFailure(m_sequence->loadErrors());
        }
        m_sequence->setRecordingStart(recordingStart);
        m_sequence->process(frame);
    } catch (...) {
        // If building the sequence throws, `m_sequence` stays null and the next frame tries again.
        // `m_reported` keeps the same message from appearing for each frame.
        reportFailure(Common::currentExceptionText());
    }
    if (!frame || !CompressedFrame::read(*frame))
        return frame;
    // With a decoding step present, a frame that is still compressed is dropped without this
    // message, because a missing step isn't the cause.
    if (SplitConversion(m_steps).decoding.empty())
        reportOnce(" can't be shown. It needs the conversion step \"h264cvt\".");
    return {};
}

void DisplayConversion::reportFailure(const std::string& failure) {
    reportOnce(" is shown without all of its conversion. " + failure);
}

void DisplayConversion::reportOnce(const std::string& what) {
    if (m_reported.insert(what).second)
        showMessage(Common::Log::Warning,
                    Common::text("The picture of camera \"", m_camera->name().toStdString(), '"', what));
}

} // namespace Ostrel
