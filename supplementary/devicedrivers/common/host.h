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

    /// Returns an empty string if the host doesn't provide a name.
    std::string cameraName() const;
    /// Returns the camera's number, which no other open camera has, or -1 if the host doesn't provide one.
    int cameraNumber() const;
    std::string programFolder() const;
    bool allowsSourceChange() const;
    /// Returns true if the program's memory limit allows more frames.
    bool hasMemoryForFrames() const;
    /// Returns the time of the program's clock, in ticks of 100 ns.
    std::uint64_t currentTime() const;
    /// Returns true for older hosts. They convert frames with the modules named in a new camera's
    /// description.
    bool needsConversionEntries() const;

    /// Passes changed settings to the host, together with the new format, or null if the format stays the
    /// same. With `renewWidget`, the host also requests a new embedded widget. If the camera is live, the
    /// host restarts it before this function returns. Returns false if the host rejects the change. Main
    /// thread only.
    template <typename Config>
    bool notifyConfigChanged(const Config& config, const StreamingDeviceInfo* info,
                             bool renewWidget = false) const {
        static_assert(sizeof config <= StreamingDeviceInfo::configSize);
        std::uint8_t block[StreamingDeviceInfo::configSize]{};
        std::memcpy(block, &config, sizeof config);
        return sendRequest(ConfigurationChanged, block, const_cast<StreamingDeviceInfo*>(info), nullptr, 1,
                           renewWidget);
    }

    /// Shows a message in the program's log and status bar.
    void logMessage(Common::Log::Level level, const std::string& title, const std::string& text) const;
    /// Shows an error of this camera in the program's log and status bar.
    void reportProblem(const Problem& problem) const;
    /// Shows an error in a message box, or calls `reportProblem` if dialogs can't be shown.
    void showProblem(const Problem& problem, QWidget* parent = nullptr) const;

private:
    int sendRequest(HostRequest request, void* p1 = nullptr, void* p2 = nullptr, void* p3 = nullptr,
                    int value = 0, std::int64_t flag = 0) const;

    const HostHandle m_handle;
    const HostCallback m_callback;
};

} // namespace DeviceDriver
