#pragma once

#include "common/bastra/set.h"
#include "interfaces/conversion_filter.h"

#include <QString>

#include <mutex>

namespace Bastra {

/// One step of a conversion with its filter, which is open from construction to destruction. Thread-safe,
/// because a mutex allows only one call to the filter at a time. Exceptions of any type from the filter's
/// module are thrown as a `GeneralException`.
class DataConversionWrapper : public Object {
public:
    class Sequence;
    class SettingsInfoAccess;
    class SettingValuesAccess;

    /// Loads the step's module from `folder`. `host` and `context` are passed on to the filter. `context` is
    /// the camera's key or null.
    DataConversionWrapper(const Common::Conversion::Step& step, const QString& folder,
                          boost::shared_ptr<Common::GenericConversionFilter> host, void* context);
    DataConversionWrapper(const DataConversionWrapper&) = delete;
    DataConversionWrapper& operator=(const DataConversionWrapper&) = delete;
    ~DataConversionWrapper() override;

    /// Throws if the filter doesn't support the type.
    Common::DataTypeHandle outputDataType(boost::shared_ptr<const Common::DataType> in);
    /// Replaces the frame with the converted one, and adds this step to the frame's list of conversion steps.
    /// The frame doesn't change if the filter fails or has nothing to do.
    void process(Common::FrameHandle& frame);
    /// Sets the start time of the recording that the frames belong to.
    void setRecordingStart(Common::Timestamp start);

    Common::Setting::MetaDataMap settingsInfo() const { return m_descriptions; }
    String name() const { return m_step.name; }

    /// Returns the names of the installed filters. Users see these names, and steps are stored with them.
    static Set<String> listFilters(const QString& folder);
    /// Returns true if both names refer to the same filter.
    static bool isSameFilter(const String& name, const String& other);

private:
    void open(const QString& folder, void* context);
    Common::FrameHandle convert(const Common::FrameHandle& frame);
    Common::DataTypeHandle legacyOutputType(const Common::DataType& in);

    const Common::Conversion::Step m_step;
    const boost::shared_ptr<Common::GenericConversionFilter> m_host;
    Common::Setting::MetaDataMap m_descriptions;
    Common::ConversionFilter::Close m_close = nullptr;

    std::mutex m_filterMutex;
    Common::ConversionFilter::Interface* m_filter = nullptr;
};

} // namespace Bastra
