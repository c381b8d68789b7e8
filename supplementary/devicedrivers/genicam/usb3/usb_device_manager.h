#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <QStringList>

#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

/// Finds the USB3 Vision cameras that are plugged in. Thread-safe.
class USBDeviceManager {
public:
    explicit USBDeviceManager(CameraServices& services);

    /// Searches for cameras and returns their serial numbers. If `labels` isn't null, it receives the names
    /// to show to the user. A camera keeps its `USBDevice` until it is unplugged.
    QStringList enumerateDeviceList(QStringList* labels = nullptr);
    /// Returns a camera from the last search, or null if it wasn't found.
    std::shared_ptr<USBDevice> device(const QString& serial) const;

private:
    using Devices = std::vector<std::shared_ptr<USBDevice>>;

    std::shared_ptr<USBDevice> open(libusb_device* device);
    void reportUnusableDevice(libusb_device* device, const QString& problem, const QString& detail);

    CameraServices& m_services;
    /// Null if this computer has no USB.
    const UsbContext m_context;

    std::mutex m_searchMutex;
    /// How often each camera couldn't be opened, by bus and address. Protected by `m_searchMutex`.
    std::map<std::pair<int, int>, int> m_openFailures;

    mutable std::mutex m_mutex;
    /// Protected by `m_mutex`. Only a search changes it.
    Devices m_devices;
};
