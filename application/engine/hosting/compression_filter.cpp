/*
 * Loads a compression module by name and wraps its C functions for use with the program's frames.
 * The constructor finds the library, checks its type, resolves the functions and opens a context,
 * which all later calls pass to the module. Functions for the dialog, configuration, data type,
 * compression and decompression are optional, and each method decides what happens without them.
 * Compressed frames keep the data type of the image, from which decompression derives the size of
 * its result.
 */
#include "application/engine/hosting/compression_filter.h"

#include "application/engine/application.h"
#include "application/engine/hosting/module_call.h"
#include "application/engine/hosting/module_library.h"
#include "application/engine/hosting/streaming_device.h"
#include "application/engine/questions.h"
#include "common/system/raise.h"
#include "interfaces/device_data_type.h"

#include <QCoreApplication>

#include <algorithm>

using namespace CompressionFilterInterface;

namespace {

std::string quoted(const QString& module) {
    return "Module \"" + module.toStdString() + '"';
}

} // namespace

CompressionFilter::CompressionFilter(DeviceDriver::HostHandle device, const QString& moduleName,
                                     const void* configuration)
    : m_moduleName(moduleName) {
    const std::string module = quoted(moduleName);
    const QString path =
        Ostrel::Application::modulePath(Ostrel::Application::CompressionFilter, moduleName, true);
    if (path.isEmpty())
        Common::raise(module + " cannot be located. ");
    Ostrel::ModuleLibrary library;
    if (!library.load(path))
        Common::raise(module + " did not load properly. " + library.errorString().toStdString());

    DeviceDriver::QvGetFilterType getType;
    ComfOpen open;
    // The label, the type and the open function are required, and the type's text must match the
    // interface's. The type is checked before comfOpen is looked up, so a module of another kind
    // is turned down without being opened.
    if (!library.resolve("qvGetFilterLabel", m_getLabel) || !library.resolve("qvGetFilterType", getType) ||
        Ostrel::moduleText(getType) != QString::fromUtf16(filterType) || !library.resolve("comfOpen", open))
        Common::raise(module + " does not appear to be a compression filter");
    library.resolve("comfShowDialog", m_showDialog);
    library.resolve("comfGetConfig", m_getConfig);
    library.resolve("comfSetDataType", m_setDataType);
    library.resolve("comfCompress", m_compress);
    library.resolve("comfDecompress", m_decompress);

    const auto close = library.resolve<ComfClose>("comfClose");
    // The context carries its own cleanup. The deleter captures copies of the name and the close
    // function, so it doesn't depend on this object's members. A module without comfClose gets no
    // call at the end.
    m_context = {open(device, &StreamingDevice::hostCallback), [moduleName, close](void* context) {
                     if (close)
                         Ostrel::callModule(moduleName, [&] { close(context); });
                 }};
    if (!m_context)
        Common::raise(module + " did not open properly");
    const auto setConfig = library.resolve<ComfSetConfig>("comfSetConfig");
    // The configuration is applied after opening, because the module needs its context for it. It
    // is ignored if the module has no function for it.
    if (configuration && setConfig)
        setConfig(m_context.get(), configuration);
}

QString CompressionFilter::label() const {
    return Ostrel::moduleText(m_getLabel);
}

Common::BufferHandle CompressionFilter::config() const {
    const Common::BufferHandle configuration = Common::Buffer::create(StreamingDeviceInfo::configSize);
    // The module may fill only a part of the block, so the rest must have a defined value.
    configuration->zeroFrom(0);
    const auto read = [&] {
        m_getConfig(m_context.get(), configuration->getData());
        return true;
    };
    // A module without comfGetConfig yields the zeroed block. Null is returned only if the call
    // into the module fails, which is why the lambda returns true.
    return !m_getConfig || Ostrel::callModule(m_moduleName, read) ? configuration : nullptr;
}

int CompressionFilter::showDialog(QWidget* parent) {
    // The result comes from the module. Without a dialog function, the user gets a message instead
    // and the result is 0.
    if (m_showDialog)
        return Ostrel::callModule(m_moduleName, [&] { return m_showDialog(m_context.get(), parent); });
    Ostrel::Questions::instance().inform(QCoreApplication::applicationName(),
                                         "No settings exist for this filter");
    return 0;
}

bool CompressionFilter::setDeviceInfo(const StreamingDeviceInfo* info) {
    if (!m_setDataType)
        return false;
    // The module gets a block of its own instead of the caller's. Null info still leads to a call,
    // with a new block in which only the size is set here.
    const auto block = std::make_unique<StreamingDeviceInfo>();
    block->size = StreamingDeviceInfo::blockSize;
    if (info)
        copyFormat(*info, *block);
    return Ostrel::callModule(m_moduleName, [&] { return m_setDataType(m_context.get(), block.get()); });
}

bool CompressionFilter::setDataType(Common::DataTypeHandle dataType) {
    const auto info = std::make_unique<StreamingDeviceInfo>();
    fillDeviceInfo(dataType, info.get(), nullptr, {}, nullptr, nullptr, true);
    return setDeviceInfo(info.get());
}

Common::FrameHandle CompressionFilter::compress(Common::FrameHandle frame, bool exactCopy, int* length) {
    if (!m_compress)
        Common::raiseUnlogged(quoted(m_moduleName) + " cannot compress.");
    const Common::BufferHandle source = frame->getBuffer();
    // The result must fit into as many bytes as the source has. For a source of 1000 bytes, a
    // reported size of 1000 is accepted and 1001 throws below.
    Common::BufferHandle stored = Common::Buffer::create(source->getSize());
    int size = 0;
    const int result = m_compress(m_context.get(), source->getData(), stored->getData(), &size,
                                  frame->getTimestamp().ticks(), frame->getFrameNumber());
    // An empty frame isn't a rejected one: cameras that compress their frames themselves also deliver empty
    // ones.
    const bool isRejected = result == 0 && size == 0;
    if (isRejected || size < 0 || static_cast<std::uint64_t>(size) > stored->getSize())
        Common::raiseUnlogged(
            Common::text(quoted(m_moduleName), " did not compress frame ", frame->getFrameNumber(), '.'));

    // An exact copy holds just the compressed bytes instead of the buffer that was created for the
    // full source size. An empty result isn't copied, even if an exact copy is requested.
    if (exactCopy && size > 0)
        stored = Common::Buffer::create(stored->getData(), size);
    else
        stored->setSize(size);
    if (length)
        *length = size;
    // Type, time and number are kept, because decompress needs them to size the image and to call
    // the module.
    return Common::Frame::create(frame->getDataType(), stored, frame->getTimestamp(),
                                 frame->getFrameNumber());
}

Common::FrameHandle CompressionFilter::decompress(Common::FrameHandle stored) {
    const Common::BufferHandle source = stored->getBuffer();
    const std::uint64_t size = source->getSize();
    // The larger size is used: 300 stored bytes of a 2000 byte image get 2000 bytes, and stored
    // data that is larger than its image gets its own size.
    const Common::BufferHandle image =
        Common::Buffer::create(std::max<std::uint64_t>(stored->getDataType()->getSize(true), size));
    // Without a decompression function, the result is a zeroed image and not an exception, unlike
    // in compress.
    if (m_decompress)
        m_decompress(m_context.get(), source->getData(), image->getData(), static_cast<int>(size),
                     stored->getTimestamp().ticks(), stored->getFrameNumber());
    else
        image->zeroFrom(0);
    return Common::Frame::create(stored->getDataType(), image, stored->getTimestamp(),
                                 stored->getFrameNumber());
}
