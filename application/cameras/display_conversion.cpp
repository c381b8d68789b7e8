#include "application/cameras/display_conversion.h"

#include "application/engine/announce.h"

namespace Ostrel {

void DisplayConversion::refresh(const Common::Conversion::Sequence& steps) {
    m_steps = steps;
    m_sequence.reset();
}

void DisplayConversion::restart() {
    m_sequence.reset();
    m_told.clear();
}

Common::FrameHandle DisplayConversion::convert(Common::FrameHandle frame, Common::Timestamp recordingStart) {
    try {
        if (!m_sequence) {
            m_sequence = std::make_unique<CameraConversion>(m_camera->key(), m_steps);
            if (!m_sequence->missingFilters().empty())
                tell(m_sequence->missingFilters());
        }
        m_sequence->setRecordingStart(recordingStart);
        m_sequence->process(frame);
    } catch (...) {
        tell(Common::currentExceptionText());
    }
    return frame;
}

void DisplayConversion::tell(const std::string& failure) {
    if (m_told.insert(failure).second)
        announce(Common::Log::Warning,
                 Common::text("The picture of camera \"", m_camera->name().toStdString(),
                              "\" is shown without all of its conversion. ", failure));
}

} // namespace Ostrel
