#include "common/system/raise.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/virtual_camera.h"

#include <QtGlobal>

#include <cstring>

// The functions of the device-driver interface.

using DeviceDriver::Argument;
using VirtualCamera::Camera;
using VirtualCamera::CameraConfig;

namespace {

enum DialogResult : int { Accepted = 1, Cancelled = -2 };

/// Texts that the host receives have this much room.
constexpr std::size_t textCapacity = 256;

Camera& camera(void* driver) {
    return *static_cast<Camera*>(driver);
}

/// Nothing may be thrown into the host: it gets the value for failure.
template <typename Call, typename Result = std::invoke_result_t<Call>>
Result guarded(Call call, Result failure = {}) noexcept {
    try {
        return call();
    } catch (...) {
        Common::report(Common::Log::Error, Common::currentExceptionText());
        return failure;
    }
}

CameraConfig configFrom(const void* block) {
    CameraConfig config;
    std::memcpy(&config, block, sizeof config);
    return config;
}

/// Names the host the filter that makes colours of the mosaic.
void describeMosaic(const std::string& programFolder, StreamingDeviceInfo& info, char16_t* order) {
    const std::string module = programFolder + "/ConversionFilters/MosaicFilter.dll";
    Common::toWide(module.c_str(), info.entry2Module, std::size(info.entry2Module));
    Common::toWide("GBRG", order, DeviceDriver::textBufferSize / sizeof(char16_t));
}

} // namespace

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    Common::toWide("STREAMING_DEVICE", type, textCapacity);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* label) {
    Common::toWide("Rivora Virtual Grabber", label, textCapacity);
}
Q_DECL_EXPORT void qvGetErrorString(void* driver, char16_t* text) {
    Common::toWide(camera(driver).errorText().c_str(), text, textCapacity);
}

Q_DECL_EXPORT void* sdOpen(DeviceDriver::HostHandle hostHandle, int newDevice, StreamingDeviceInfo* info,
                           const void* config, void* parentWindow, DeviceDriver::HostCallback callback,
                           int* created, const char16_t*, char16_t*, char16_t*, char16_t* text3) {
    return guarded([&]() -> void* {
        const VirtualCamera::Host host(hostHandle, callback);
        auto opened = std::make_unique<Camera>(host);
        if (newDevice) {
            *created = 1;
            if (!opened->setUp(static_cast<QWidget*>(parentWindow)))
                return nullptr;
        } else {
            opened->setConfig(config ? configFrom(config) : opened->config());
        }
        opened->describe(*info);
        if (newDevice && info->videoFormat == std::uint32_t(Common::VideoFormat::BayerGbrg))
            describeMosaic(host.programFolder(), *info, text3);
        return opened.release();
    });
}
Q_DECL_EXPORT int sdClose(void* driver) {
    delete &camera(driver);
    return 1;
}

Q_DECL_EXPORT int sdGetConfig(void* driver, void* block) {
    const CameraConfig config = camera(driver).config();
    std::memcpy(block, &config, sizeof config);
    return 1;
}
Q_DECL_EXPORT int sdSetConfig(void* driver, const void* block) {
    return guarded([&] {
        camera(driver).setConfig(configFrom(block));
        camera(driver).tellNewFormat();
        return 1;
    });
}

Q_DECL_EXPORT int sdShowDialog(void* driver, void* parentWindow, StreamingDeviceInfo* info) {
    return guarded(
        [&] {
            const CameraConfig before = camera(driver).config();
            if (!camera(driver).showDialog(static_cast<QWidget*>(parentWindow), false))
                return Cancelled;
            const CameraConfig after = camera(driver).config();
            if (camera(driver).hasNewFormat() || std::memcmp(&before, &after, sizeof before) != 0)
                camera(driver).describe(*info);
            return Accepted;
        },
        Cancelled);
}
Q_DECL_EXPORT int sdShowSceneSettingsDialog(void* driver, void* parentWindow) {
    return guarded(
        [&] {
            const bool isAccepted = camera(driver).showDialog(static_cast<QWidget*>(parentWindow), true);
            return isAccepted ? Accepted : Cancelled;
        },
        Cancelled);
}

Q_DECL_EXPORT int sdGetFlags(void*) {
    return 0;
}
Q_DECL_EXPORT void sdSetFlags(void*, int) {}

Q_DECL_EXPORT int sdGetPingPongInfo(void*, PingPongInfo* info) {
    *info = {.recordSize = sizeof(PingPongInfo), .bufferCount = 2, .driverAllocates = 0, .reserved = 0};
    return 1;
}
Q_DECL_EXPORT int sdPrepareRecord(void* driver, void**, void*, int, int) {
    camera(driver).prepare();
    return 1;
}
Q_DECL_EXPORT int sdRecordFrame(void* driver, void** buffers, int* bufferIndex, void*, std::uint64_t*, int) {
    return guarded([&] { return camera(driver).recordFrame(buffers, *bufferIndex); });
}
Q_DECL_EXPORT int sdEndRecord(void*) {
    return 1;
}
Q_DECL_EXPORT int sdNotify(void* driver, int code, Argument, Argument, Argument, Argument, Argument, Argument,
                           Argument, Argument) {
    if (code == DeviceDriver::Stop)
        camera(driver).stop();
    return 1;
}

} // extern "C"
