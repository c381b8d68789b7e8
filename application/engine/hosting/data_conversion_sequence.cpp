#include "application/engine/hosting/data_conversion_sequence.h"

#include "common/system/raise.h"

#include <boost/make_shared.hpp>

namespace Bastra {

namespace {

std::string failureText(const DataConversionWrapper& wrapper, const Common::GeneralException& failure) {
    return Common::text(wrapper.name(), ": ", failure.message());
}

} // namespace

DataConversionWrapper::Sequence::Sequence(const Common::Conversion::Sequence& steps, const QString& folder,
                                          const boost::shared_ptr<Common::GenericConversionFilter>& host,
                                          void* context) {
    for (const Common::Conversion::Step& step : steps) {
        try {
            m_steps.push_back({boost::shared_ptr<DataConversionWrapper>(
                                   new DataConversionWrapper(step, folder, host, context)),
                               isEnabled(step), false});
        } catch (const Common::GeneralException& failure) {
            const std::string reason =
                Common::text("Conversion filter \"", step.name, "\" failed to load. ", failure.message());
            Common::report(Common::Log::Warning, reason);
            m_loadErrors += (m_loadErrors.empty() ? "" : " ") + reason;
        }
    }
}

bool DataConversionWrapper::Sequence::isEnabled(const Common::Conversion::Step& step) {
    const auto found = step.settings.find(enabledSetting);
    if (found == step.settings.end())
        return true;
    const bool* enabled = boost::get<bool>(&found->second);
    return !enabled || *enabled;
}

Common::Conversion::Sequence
DataConversionWrapper::Sequence::enabledSteps(const Common::Conversion::Sequence& steps) {
    Common::Conversion::Sequence enabled;
    for (const Common::Conversion::Step& step : steps)
        if (isEnabled(step))
            enabled.push_back(step);
    return enabled;
}

Common::DataTypeHandle DataConversionWrapper::Sequence::outputDataType(Common::DataTypeHandle in) {
    for (const Step& step : m_steps) {
        try {
            in = step.wrapper->outputDataType(in);
        } catch (const Common::GeneralException& failure) {
            Common::raiseUnlogged(failureText(*step.wrapper, failure));
        }
    }
    return in;
}

void DataConversionWrapper::Sequence::process(Common::FrameHandle& frame) {
    if (!frame)
        return;
    for (Step& step : m_steps) {
        if (!step.enabled)
            continue;
        try {
            step.wrapper->process(frame);
        } catch (const Common::GeneralException& failure) {
            if (std::exchange(step.failed, true))
                continue;
            Common::raise(failureText(*step.wrapper, failure));
        }
    }
}

void DataConversionWrapper::Sequence::setRecordingStart(Common::Timestamp start) {
    for (const Step& step : m_steps)
        step.wrapper->setRecordingStart(start);
}

} // namespace Bastra
