#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <QStringList>

#include <memory>
#include <mutex>
#include <set>
#include <vector>

/// The USB3 Vision cameras that are plugged in. Any thread may ask.
class USBDeviceManager {
public:
    explicit USBDeviceManager(CameraServices& services);
    ~USBDeviceManager();

    /// Looks which are there: their serial numbers, and on request the names that people know them by.
    /// A camera stays the same device until it is unplugged.
    QStringList enumerateDeviceList(QStringList* labels = nullptr);
    /// Of those found last; null: it isn't among them.
    std::shared_ptr<USBDevice> device(const QString& serial) const;

private:
    std::shared_ptr<USBDevice> open(libusb_device* device);
    void tellRefused(libusb_device* device);

    CameraServices& m_services;
    /// Null: USB can't be used.
    const UsbContext m_context;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    std::vector<std::shared_ptr<USBDevice>> m_devices;
    /// Cameras that this program may not open, and the person knows: bus and address.
    std::set<std::pair<int, int>> m_toldRefused;
};
