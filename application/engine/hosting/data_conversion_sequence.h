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
    /// If a step's filter can't be loaded, the step is skipped, with a warning in the log.
    Sequence(const Common::Conversion::Sequence& steps, const QString& folder,
             const boost::shared_ptr<Common::GenericConversionFilter>& host, void* context);

    /// Name of the setting that enables or disables a step. Steps without this setting are enabled.
    static constexpr const char* enabledSetting = "Visibility";
    static bool isEnabled(const Common::Conversion::Step& step);
    /// Returns the steps that are enabled.
    static Common::Conversion::Sequence enabledSteps(const Common::Conversion::Sequence& steps);

    /// Returns why steps couldn't be loaded, or an empty string if all were loaded.
    const std::string& loadErrors() const { return m_loadErrors; }

    /// Returns the data type of the converted frames. Throws if a step doesn't support the type that it would
    /// get.
    Common::DataTypeHandle outputDataType(Common::DataTypeHandle in);
    /// Converts the frame. The first time that a step fails, throws an exception, and leaves the frame as
    /// converted by the previous steps. If the same step fails again, it is only skipped.
    void process(Common::FrameHandle& frame);
    /// Sets the start time of the recording, from which some steps count the time.
    void setRecordingStart(Common::Timestamp start);

private:
    struct Step {
        boost::shared_ptr<DataConversionWrapper> wrapper;
        /// Disabled steps don't convert frames, but they are included in `outputDataType`.
        bool enabled;
        bool failed;
    };
    std::vector<Step> m_steps;
    std::string m_loadErrors;
};

} // namespace Bastra
