#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <QStringList>

#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

/// The USB3 Vision cameras that are plugged in. Any thread may ask.
class USBDeviceManager {
public:
    explicit USBDeviceManager(CameraServices& services);

    /// Looks which are there: their serial numbers, and on request the names that people know them by.
    /// A camera stays the same device until it is unplugged.
    QStringList enumerateDeviceList(QStringList* labels = nullptr);
    /// Of those found last; null: it isn't among them.
    std::shared_ptr<USBDevice> device(const QString& serial) const;

private:
    using Devices = std::vector<std::shared_ptr<USBDevice>>;

    std::shared_ptr<USBDevice> open(libusb_device* device);
    void reportUnusableDevice(libusb_device* device, const QString& problem, const QString& detail);

    CameraServices& m_services;
    /// Null: this computer has no USB.
    const UsbContext m_context;

    std::mutex m_searchMutex;
    /// How often each camera refused to be opened, by bus and address. Guarded by `m_searchMutex`.
    std::map<std::pair<int, int>, int> m_openFailures;

    mutable std::mutex m_mutex;
    /// Guarded by `m_mutex`, and changed by a search alone.
    Devices m_devices;
};
