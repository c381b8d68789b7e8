#include "application/engine/hosting/streaming_device.h"
#include "application/engine/status_messages.h"
#include "common/system/raise.h"
#include "common/system/text.h"
#include "interfaces/device_data_type.h"

#include <QCoreApplication>

#include <cctype>

// What drivers and compression filters ask of the program.

using DeviceDriver::HostHandle;

namespace {

// A handle is the object's address with its kind in bits 59 to 62, where an address has
// copies of bit 63.
constexpr int kindShift = 59;
constexpr HostHandle kindMask = HostHandle(0xF) << kindShift;
constexpr HostHandle streamingDeviceKind = HostHandle(1) << kindShift;
constexpr HostHandle highestBit = HostHandle(1) << 63;

/// Texts that a module receives here have this much room.
constexpr std::size_t nameCapacity = 256;
constexpr std::size_t pathCapacity = 260;

bool showModuleMessage(const StreamingDevice* device, int severity, const char16_t* title,
                       const char16_t* text) {
    if (!title || !text)
        return false;
    if (severity < Common::Log::Information || severity > Common::Log::Error)
        return true;
    std::string message = Common::toUtf8(title);
    // Most titles are no sentence.
    if (!message.empty() && std::isalnum(static_cast<unsigned char>(message.back())))
        message += ':';
    message += ' ' + Common::toUtf8(text);
    // Some say which camera they mean.
    std::string camera = device ? device->cameraName().toStdString() : "";
    if (!camera.empty())
        camera += ": ";
    Ostrel::showMessage(static_cast<Common::Log::Level>(severity),
                        message.starts_with(camera) ? message : camera + message);
    return true;
}

bool writeProgramFolder(char16_t* folder) {
    const QString path = QCoreApplication::applicationDirPath();
    // Half a path would lead elsewhere.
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
    // Nothing may be thrown into a module.
    Common::report(Common::Log::Error, Common::currentExceptionText());
    return 0;
}
