#include "application/engine/hosting/data_conversion_wrapper.h"

#include "application/engine/hosting/conversion_settings_access.h"
#include "application/engine/hosting/module_call.h"
#include "application/engine/hosting/module_library.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"

namespace Bastra {

namespace {

using Common::ConversionFilter::Interface;

/// Runs calls to a filter's module. Exceptions of any type are thrown as a `GeneralException`.
template <typename Calls>
auto guarded(const Calls& calls) {
    try {
        return calls();
    } catch (const Common::GeneralException&) {
        throw;
    } catch (...) {
        Common::raiseUnlogged(Common::currentExceptionText());
    }
}

QString moduleName(const String& filter) {
    return QString::fromUtf8(filter.c_str()).replace(' ', '_');
}

[[noreturn]] void raiseUnsupportedFormat(const Common::DataType& type) {
    Common::raiseUnlogged(Common::text("Video format \"", type.toString(), "\" not supported."));
}

Common::BufferHandle newBuffer(std::uint64_t size) {
    return Common::Buffer::create(size);
}

} // namespace

DataConversionWrapper::DataConversionWrapper(const Common::Conversion::Step& step, const QString& folder,
                                             boost::shared_ptr<Common::GenericConversionFilter> host,
                                             void* context)
    : m_step(step), m_host(std::move(host)) {
    guarded([&] { open(folder, context); });
}

DataConversionWrapper::~DataConversionWrapper() {
    if (m_close)
        Ostrel::callModule(m_step.name.c_str(), [this] { m_close(m_filter); });
}

void DataConversionWrapper::open(const QString& folder, void* context) {
    using namespace Common::ConversionFilter;

    const QString path = Ostrel::findModule(folder, moduleName(m_step.name));
    if (path.isEmpty())
        Common::raise("Conversion filter not found.");
    Ostrel::ModuleLibrary library;
    if (!library.load(path))
        Common::raise(library.errorString().toStdString());

    const auto openEx = library.resolve<OpenEx>("qvOpenConversionFilterEx");
    const auto openPlain = library.resolve<Open>("qvOpenConversionFilter");
    if (!openEx && !openPlain)
        Common::raise("The \"open\" function is missing.");

    SettingsInfoAccess info;
    if (const auto describeEx = library.resolve<GetSettingsInfoEx>("qvGetConversionFilterSettingsInfoEx"))
        describeEx(&info, m_host);
    else if (const auto describe = library.resolve<GetSettingsInfo>("qvGetConversionFilterSettingsInfo"))
        describe(&info);
    m_descriptions = info.descriptions();

    SettingValuesAccess values(m_step.settings);
    m_filter = openEx ? openEx(&values, m_host, context) : openPlain(&values);
    if (!m_filter)
        Common::raise("The filter can't be opened.");
    m_close = library.resolve<Close>("qvCloseConversionFilter");
}

Common::DataTypeHandle DataConversionWrapper::outputDataType(boost::shared_ptr<const Common::DataType> in) {
    if (!in)
        Common::raiseUnlogged("Can't convert an empty data type.");
    const std::lock_guard lock(m_filterMutex);
    return guarded([&] {
        if (!m_filter->usesDataTypeInterface())
            return legacyOutputType(*in);
        Common::DataTypeHandle out;
        if (!m_filter->outputDataType(in, out))
            raiseUnsupportedFormat(*in);
        return out;
    });
}

void DataConversionWrapper::process(Common::FrameHandle& frame) {
    if (!frame)
        return;
    const std::lock_guard lock(m_filterMutex);
    guarded([&] {
        const Common::FrameHandle converted = convert(frame);
        if (!converted)
            return;
        // The filter may have returned the input itself or a frame that it keeps. Both are read-only, so
        // create a new frame with the same pixels to change the list of steps.
        const auto result = Common::Frame::create(converted->getDataType(), converted->getBuffer(),
                                                  frame->getTimestamp(), frame->getFrameNumber());
        result->copyMetadataFrom(frame, newBuffer);
        result->getConversionSteps().push_back(m_step);
        frame = result;
    });
}

void DataConversionWrapper::setRecordingStart(Common::Timestamp start) {
    const std::lock_guard lock(m_filterMutex);
    guarded([&] { m_filter->reserved11(std::uint64_t(start.ticks())); });
}

Common::FrameHandle DataConversionWrapper::convert(const Common::FrameHandle& frame) {
    const Common::DataTypeHandle type = frame->getDataType();
    if (!type)
        Common::raiseUnlogged("Can't convert a frame without data type.");

    Common::FrameHandle out;
    if (m_filter->usesDataTypeInterface()) {
        if (!m_filter->processFrame(frame, out))
            raiseUnsupportedFormat(*type);
        return out;
    }

    const Common::DataTypeHandle outputType = legacyOutputType(*type);
    // The filter only gets pointers, and expects complete rows of pixels there.
    const Common::BufferHandle buffer = frame->getBuffer();
    if (!buffer || buffer->getSize() < type->getSize(true))
        Common::raiseUnlogged("The frame has less data than its format needs.");
    out = frame->createWithDataType(outputType, 0, newBuffer);
    if (!m_filter->processBuffer(buffer->getData(), out->getBuffer()->getData()))
        raiseUnsupportedFormat(*type);
    return out;
}

Common::DataTypeHandle DataConversionWrapper::legacyOutputType(const Common::DataType& in) {
    const Common::DataTypeHandle out = in.clone();
    // This interface can't describe packed pixels. The filter would read past the end of the data, because
    // packed rows are shorter.
    if (getPackType(out) != Common::PackType::None)
        raiseUnsupportedFormat(in);
    const auto number = [](auto value) { return static_cast<std::int32_t>(value); };
    const Common::LegacyFormat format{number(getVideoFormat(in)), number(getBitDepth(in)),
                                      number(getWidth(in)), number(getStride(in)), number(getHeight(in))};
    Common::LegacyFormat result{0, 8, 640, 640, 480};
    if (!m_filter->outputFormat(format, result))
        raiseUnsupportedFormat(in);

    setVideoFormat(*out, static_cast<Common::VideoFormat>(result.videoFormat));
    setBitDepth(*out, result.bitDepth);
    out->getMutableAttribute(Common::DataType::Attribute::Width) = static_cast<std::uint32_t>(result.width);
    setStride(*out, result.stride);
    setHeight(*out, result.height);
    return out;
}

Set<String> DataConversionWrapper::listFilters(const QString& folder) {
    Set<String> names;
    for (const QFileInfo& module : Ostrel::modulesIn(folder))
        names.insert(module.baseName().replace('_', ' ').toStdString());
    return names;
}

bool DataConversionWrapper::isSameFilter(const String& name, const String& other) {
    return moduleName(name).compare(moduleName(other), Qt::CaseInsensitive) == 0;
}

} // namespace Bastra
