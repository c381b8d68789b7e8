#pragma once

#include "common/bastra/set.h"
#include "interfaces/conversion_filter.h"

#include <QString>

#include <mutex>

namespace Bastra {

/// One step of a conversion with its filter, open from construction to destruction.
/// Threads may share it: its filter sees one call at a time. What leaves the filter's
/// module as an exception of any kind leaves here as a `GeneralException`.
class DataConversionWrapper : public Object {
public:
    class Sequence;
    class SettingsInfoAccess;
    class SettingValuesAccess;

    /// Loads the step's module from the folder. The host and the context, the key of the
    /// camera or null, are handed on to the filter.
    DataConversionWrapper(const Common::Conversion::Step& step, const QString& folder,
                          boost::shared_ptr<Common::GenericConversionFilter> host, void* context);
    DataConversionWrapper(const DataConversionWrapper&) = delete;
    DataConversionWrapper& operator=(const DataConversionWrapper&) = delete;
    ~DataConversionWrapper() override;

    /// Raises when the filter refuses the type.
    Common::DataTypeHandle outputDataType(boost::shared_ptr<const Common::DataType> in);
    /// Replaces the frame by the converted one, which lists this step after those it came
    /// with. The frame stays when the filter has nothing to do or fails.
    void process(Common::FrameHandle& frame);
    /// When the recording began that the frames belong to.
    void setRecordingStart(Common::Timestamp start);

    Common::Setting::MetaDataMap settingsInfo() const { return m_descriptions; }
    String name() const { return m_step.name; }

    /// The installed filters by the names that users see and steps store.
    static Set<String> listFilters(const QString& folder);
    /// Whether both names find the same filter.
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
