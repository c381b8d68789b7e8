#pragma once

#include "common/system/log.h"
#include "interfaces/device_driver.h"
#include "supplementary/devicedrivers/common/problem.h"

#include <cstring>
#include <string>

class QWidget;

namespace DeviceDriver {

/// The program that uses a camera, as seen by the camera's driver. Drivers query the program and report to it
/// through this class. Thread-safe, except for `notifyConfigChanged`.
class Host {
public:
    Host(HostHandle handle, HostCallback callback) : m_handle(handle), m_callback(callback) {}

    /// Empty when the host gives none.
    std::string cameraName() const;
    /// No other open camera has it; -1 when the host gives none.
    int cameraNumber() const;
    std::string programFolder() const;
    bool allowsSourceChange() const;
    /// Whether the program's limit leaves memory for more frames.
    bool hasMemoryForFrames() const;
    /// In 100-ns ticks, by the program's clock.
    std::uint64_t currentTime() const;
    /// An older host: it converts frames by the modules that a new camera's description names.
    bool needsConversionEntries() const;

    /// Hands over a changed configuration, with the format unless that stays. The host asks for
    /// a new embedded widget when told so, and arms a live camera anew before this returns;
    /// false when it refuses. From the main thread.
    template <typename Config>
    bool notifyConfigChanged(const Config& config, const StreamingDeviceInfo* info,
                             bool renewWidget = false) const {
        static_assert(sizeof config <= StreamingDeviceInfo::configSize);
        std::uint8_t block[StreamingDeviceInfo::configSize]{};
        std::memcpy(block, &config, sizeof config);
        return sendRequest(ConfigurationChanged, block, const_cast<StreamingDeviceInfo*>(info), nullptr, 1,
                           renewWidget);
    }

    /// In the program's log and status bar.
    void logMessage(Common::Log::Level level, const std::string& title, const std::string& text) const;
    /// There too, as an error of this camera.
    void reportProblem(const Problem& problem) const;
    /// In a message box where there is a screen, else told.
    void showProblem(const Problem& problem, QWidget* parent = nullptr) const;

private:
    int sendRequest(HostRequest request, void* p1 = nullptr, void* p2 = nullptr, void* p3 = nullptr,
                    int value = 0, std::int64_t flag = 0) const;

    const HostHandle m_handle;
    const HostCallback m_callback;
};

} // namespace DeviceDriver
