#pragma once

#include "interfaces/device_driver.h"
#include "supplementary/devicedrivers/virtcam/problem.h"

#include <string>

class QWidget;

namespace VirtualCamera {

/// Whether dialogs can be shown: a program with a screen calls from its main thread.
bool hasScreen();

/// The program, as one camera's driver asks it.
class Host {
public:
    Host(DeviceDriver::HostHandle handle, DeviceDriver::HostCallback callback)
        : m_handle(handle), m_callback(callback) {}

    /// Empty when the host gives none.
    std::string cameraName() const;
    std::string programFolder() const;
    bool allowsSourceChange() const;
    /// Hands over a new configuration, of the full size, and its format; false when refused.
    bool tellChange(void* config, StreamingDeviceInfo* info) const;
    /// A message box where there is a screen, else a line in the program's log.
    void showProblem(const Problem& problem, QWidget* parent = nullptr) const;

private:
    int ask(int request, void* p1, void* p2 = nullptr, void* p3 = nullptr, int value = 0) const;

    const DeviceDriver::HostHandle m_handle;
    const DeviceDriver::HostCallback m_callback;
};

} // namespace VirtualCamera
