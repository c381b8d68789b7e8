#include "application/engine/hosting/streaming_device.h"
#include "application/engine/status_messages.h"
#include "common/system/raise.h"
#include "common/system/text.h"
#include "interfaces/device_data_type.h"

#include <QCoreApplication>

#include <cctype>

// This file handles the requests that drivers and compression filters send to the program.

using DeviceDriver::HostHandle;

namespace {

// A handle is the object's address with the kind of object in bits 59 to 62. In an address, these bits always
// equal bit 63, so they can be restored.
constexpr int kindShift = 59;
constexpr HostHandle kindMask = HostHandle(0xF) << kindShift;
constexpr HostHandle streamingDeviceKind = HostHandle(1) << kindShift;
constexpr HostHandle highestBit = HostHandle(1) << 63;

/// Sizes of the buffers that a module provides for strings, in characters.
constexpr std::size_t nameCapacity = 256;
constexpr std::size_t pathCapacity = 260;

bool showModuleMessage(const StreamingDevice* device, int severity, const char16_t* title,
                       const char16_t* text) {
    if (!title || !text)
        return false;
    if (severity < Common::Log::Information || severity > Common::Log::Error)
        return true;
    std::string message = Common::toUtf8(title);
    // Most titles aren't sentences, so add a colon.
    if (!message.empty() && std::isalnum(static_cast<unsigned char>(message.back())))
        message += ':';
    message += ' ' + Common::toUtf8(text);
    // Some messages already start with the camera's name.
    std::string camera = device ? device->cameraName().toStdString() : "";
    if (!camera.empty())
        camera += ": ";
    Ostrel::showMessage(static_cast<Common::Log::Level>(severity),
                        message.starts_with(camera) ? message : camera + message);
    return true;
}

bool writeProgramFolder(char16_t* folder) {
    const QString path = QCoreApplication::applicationDirPath();
    // Write nothing if the path doesn't fit, because a truncated path would lead to another folder.
    return folder && path.size() < int(pathCapacity) &&
           Common::toWide(path.toUtf8().constData(), folder, pathCapacity);
}

} // namespace

HostHandle StreamingDevice::makeHostHandle(const StreamingDevice* device) {
    const auto address = reinterpret_cast<HostHandle>(device);
    return address ? (address & ~kindMask) | streamingDeviceKind : 0;
}

StreamingDevice* StreamingDevice::fromHostHandle(HostHandle handle) {
    if ((handle & kindMask) != streamingDeviceKind)
        return nullptr;
    const HostHandle address = handle & highestBit ? handle | kindMask : handle & ~kindMask;
    return reinterpret_cast<StreamingDevice*>(address);
}

int StreamingDevice::hostCallback(int code, HostHandle host, int value, int, int, std::int64_t flag, void* p1,
                                  void* p2, void* p3, int) try {
    StreamingDevice* device = fromHostHandle(host);
    switch (code) {
    case DeviceDriver::CameraName:
        if (!device || !p1)
            return 0;
        Common::toWide(device->cameraName().toUtf8().constData(), static_cast<char16_t*>(p1), nameCapacity);
        if (p2)
            *static_cast<int*>(p2) = device->m_deviceIndex;
        return 1;
    case DeviceDriver::InterfaceVersion:
        if (!p1)
            return 0;
        *static_cast<int*>(p1) = 4;
        return 1;
    case DeviceDriver::CurrentTime:
        if (!p1)
            return 0;
        *static_cast<std::uint64_t*>(p1) = Common::Timestamp::now().ticks();
        return 1;
    case DeviceDriver::ProgramFolder:
        return writeProgramFolder(static_cast<char16_t*>(p1));
    case DeviceDriver::ShowMessage:
        if (device && value == Common::Log::Error)
            device->m_hasReportedError = true;
        return showModuleMessage(device, value, static_cast<const char16_t*>(p2),
                                 static_cast<const char16_t*>(p3));
    case DeviceDriver::ConfigurationChanged:
        if (!device || !p1 || value == 0)
            return 0;
        device->takeConfiguration(p1);
        if (p2) {
            const std::lock_guard lock(device->m_mutex);
            copyFormat(*static_cast<const StreamingDeviceInfo*>(p2), device->m_info);
        }
        device->applyDeviceChange(flag == 1);
        return 1;
    case DeviceDriver::MemoryAvailable:
        return Ostrel::CameraServices::instance().checkMemoryLimit();
    case DeviceDriver::NeedsNoConversionEntries:
        return 1;
    default:
        return 0;
    }
} catch (...) {
    // No exception may reach the module.
    Common::report(Common::Log::Error, Common::currentExceptionText());
    return 0;
}
