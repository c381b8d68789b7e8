#pragma once

#include "installers/common/computer.h"
#include "installers/u3vsetup/installed_cameras.h"
#include "installers/u3vsetup/usb_devices.h"

class QWidget;

/// Gives the wizard access to the cameras. The wizard runs as an ordinary user. To make changes, this class
/// starts the same program again as root.
class DeviceManager {
public:
    struct Camera {
        UsbModel model;
        QString description, driver;
    };

    /// `asRoot` is the command that runs this program as root.
    DeviceManager(const Computer& computer, QStringList asRoot)
        : m_computer(computer), m_asRoot(std::move(asRoot)) {}

    std::vector<UsbDevice> devices() const { return findUsbDevices(m_computer); }
    std::vector<InstalledCameras::Entry> installed() const { return InstalledCameras::list(m_computer); }
    /// Returns the descriptions of installed cameras that are plugged in but can't be opened yet.
    QStringList unusable() const;

    // Both return false if the change failed, after showing the reason, or if the user canceled it.
    bool install(QWidget* parent, const std::vector<Camera>& cameras) const;
    bool uninstall(QWidget* parent, const std::vector<Camera>& cameras) const;

private:
    bool change(QWidget* parent, const char* action, const QString& text, const QString& failure,
                const std::vector<Camera>& cameras) const;

    const Computer& m_computer;
    const QStringList m_asRoot;
};
