#include "application/cameras/display_conversion.h"

#include "application/engine/announce.h"
#include "application/engine/application.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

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
            void* const context = reinterpret_cast<void*>(m_camera->key());
            m_sequence.reset(new Bastra::DataConversionWrapper::Sequence(
                m_steps, Application::directory(Application::ConversionFilters),
                boost::make_shared<GenericConversionFilterImpl>(context), context));
            if (!m_sequence->missingFilters().empty())
                tell(m_sequence->missingFilters());
        }
        m_sequence->setRecordingStart(recordingStart);
        m_sequence->process(frame);
    } catch (...) {
        tell(Common::currentExceptionText());
    }
    if (!frame || !CompressedFrame::read(*frame))
        return frame;
    if (SplitConversion(m_steps).decoding.empty())
        tellOnce(" can't be shown. It needs the conversion step \"h264cvt\".");
    return {};
}

void DisplayConversion::tell(const std::string& failure) {
    tellOnce(" is shown without all of its conversion. " + failure);
}

void DisplayConversion::tellOnce(const std::string& what) {
    if (m_told.insert(what).second)
        announce(Common::Log::Warning,
                 Common::text("The picture of camera \"", m_camera->name().toStdString(), '"', what));
}

} // namespace Ostrel
