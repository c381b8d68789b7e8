#pragma once

#include "application/engine/hosting/data_conversion_wrapper.h"

#include <string>
#include <vector>

namespace Bastra {

/// Runs the steps of a conversion in order. A converted frame lists the steps that were applied to it.
///
/// Each user of converted frames, such as a window, a recording or an export, creates its own object from the
/// camera's steps, because only one thread at a time may use it. `CameraConversion` is the usual way to do
/// that.
class DataConversionWrapper::Sequence : public Object {
public:
    /// A step whose filter can't be loaded is left out, with a warning in the log.
    Sequence(const Common::Conversion::Sequence& steps, const QString& folder,
             const boost::shared_ptr<Common::GenericConversionFilter>& host, void* context);

    /// The setting, of any step, that tells whether the step is switched on; without it, it is.
    static constexpr const char* enabledSetting = "Visibility";
    static bool isEnabled(const Common::Conversion::Step& step);
    /// The steps that are switched on.
    static Common::Conversion::Sequence enabledSteps(const Common::Conversion::Sequence& steps);

    /// Why steps were left out; empty when all are there.
    const std::string& loadErrors() const { return m_loadErrors; }

    /// Raises when a step refuses the type it would get.
    Common::DataTypeHandle outputDataType(Common::DataTypeHandle in);
    /// Raises at the first failure of a step and leaves the frame as the steps before it
    /// made it. Later failures of the same step only skip it.
    void process(Common::FrameHandle& frame);
    /// Times that count from the start of the recording count from here.
    void setRecordingStart(Common::Timestamp start);

private:
    struct Step {
        boost::shared_ptr<DataConversionWrapper> wrapper;
        /// Steps that are switched off convert no frames but count for the data type.
        bool enabled;
        bool failed;
    };
    std::vector<Step> m_steps;
    std::string m_loadErrors;
};

} // namespace Bastra
