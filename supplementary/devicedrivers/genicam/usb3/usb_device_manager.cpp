/*
 * Searches the USB bus for USB3 Vision cameras and keeps an open `USBDevice` for each one. A
 * search works on a copy of the device list: it opens devices it doesn't know yet, reads their
 * texts, replaces a camera that was plugged in again, drops those that are gone, and finally swaps
 * the copy in. `m_searchMutex` is held for the whole search but `m_mutex` only for the swap, so
 * `device` doesn't wait for USB traffic. Failed opens are logged, and some are reported to the
 * user.
 */
#include "supplementary/devicedrivers/genicam/usb3/usb_device_manager.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_registers.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_setup_program.h"

#include <algorithm>
#include <cstring>

namespace {

UsbContext openContext() {
    libusb_context* context = nullptr;
    if (libusb_init(&context) != 0)
        return {};
    // The last owner calls `libusb_exit`. Each `USBDevice` is an owner too, so the context
    // outlives the manager if necessary.
    return UsbContext(context, libusb_exit);
}

struct DeviceList {
    explicit DeviceList(libusb_context* context) : size(libusb_get_device_list(context, &devices)) {}
    ~DeviceList() {
        // True also drops the list's reference to each device. Those that were opened survive,
        // because `USBDevice` holds its own reference.
        if (devices)
            libusb_free_device_list(devices, true);
    }
    libusb_device** begin() const { return devices; }
    // The size is negative after an error, which makes the range empty.
    libusb_device** end() const { return devices + std::max<ssize_t>(size, 0); }

    // Must be declared before `size`. Members are initialized in this order, so the null would
    // otherwise overwrite the list that `libusb_get_device_list` has stored.
    libusb_device** devices = nullptr;
    const ssize_t size;
};

/// Reads the manufacturer, the model and the serial number from the camera.
void readTexts(const std::shared_ptr<USBDevice>& device) {
    U3VPort port(device);
    const auto text = [&](U3VRegister::Device address) {
        char bytes[U3VRegister::textLength + 1] = {};
        port.read(bytes, address, U3VRegister::textLength);
        return QString::fromLatin1(bytes);
    };
    device->manufacturer = text(U3VRegister::ManufacturerName);
    device->model = text(U3VRegister::ModelName);
    device->serial = text(U3VRegister::SerialNumber);
}

/// Returns true if this is the same camera, which was plugged in again or appears twice.
bool isSameCamera(const USBDevice& one, const USBDevice& other) {
    return one.serial == other.serial &&
           std::memcmp(&one.descriptor(), &other.descriptor(), sizeof(libusb_device_descriptor)) == 0;
}

} // namespace

USBDeviceManager::USBDeviceManager(CameraServices& services)
    : m_services(services), m_context(openContext()) {}

QStringList USBDeviceManager::enumerateDeviceList(QStringList* labels) {
    const std::lock_guard search(m_searchMutex);
    // This needs no lock, because no other code changes `m_devices`.
    Devices devices = m_devices;
    if (m_context) {
        const DeviceList present(m_context.get());
        const auto isUnplugged = [&](const std::shared_ptr<USBDevice>& known) {
            return known->isUnplugged() ||
                   std::find(present.begin(), present.end(), known->device()) == present.end();
        };
        for (libusb_device* found : present) {
            // Comparing pointers is enough: the reference held by a known `USBDevice` keeps its
            // address from being reused for another device.
            const auto isKnown = [&](const auto& known) { return known->device() == found; };
            if (std::any_of(devices.begin(), devices.end(), isKnown))
                continue;
            const std::shared_ptr<USBDevice> opened = open(found);
            if (!opened)
                continue;
            // A camera plugged in again has a new `libusb_device`, so it is opened and then
            // matched with its old entry. The old object is replaced only if it no longer works;
            // otherwise the new one is dropped and users keep theirs.
            const auto same = std::find_if(devices.begin(), devices.end(),
                                           [&](const auto& known) { return isSameCamera(*known, *opened); });
            if (same == devices.end())
                devices.push_back(opened);
            else if (isUnplugged(*same) || !(*same)->isConnected())
                *same = opened;
        }
        // Done after the loop, so that a camera plugged in again can take over its old place in
        // the list.
        std::erase_if(devices, isUnplugged);
    }

    QStringList serials;
    for (const auto& device : devices) {
        serials.append(device->serial);
        if (labels)
            labels->append(device->label());
    }
    const std::lock_guard lock(m_mutex);
    // The old list is destroyed after `lock` is released, since it was declared first. Closing
    // dropped cameras therefore doesn't block `device`.
    m_devices.swap(devices);
    return serials;
}

std::shared_ptr<USBDevice> USBDeviceManager::device(const QString& serial) const {
    const std::lock_guard lock(m_mutex);
    const auto found = std::find_if(m_devices.begin(), m_devices.end(),
                                    [&](const auto& device) { return device->serial == serial; });
    return found == m_devices.end() ? nullptr : *found;
}

/// Returns null if the device isn't a camera, or if it can't be used now.
std::shared_ptr<USBDevice> USBDeviceManager::open(libusb_device* device) {
    const U3VEndpoints endpoints = USBDevice::findEndpoints(device);
    if (!endpoints.isUsable())
        return {};
    try {
        auto opened = std::make_shared<USBDevice>(m_context, device, endpoints);
        readTexts(opened);
        m_services.logVerbose(
            QString(
                "VRQ : Found StreamAddress: %1 ControlAddressOut: %2 ControlAddressIn: %3 EventAddress: %4")
                .arg(endpoints.stream)
                .arg(endpoints.controlOut)
                .arg(endpoints.controlIn)
                .arg(endpoints.event));
        return opened;
    } catch (libusb_error problem) {
        m_services.logVerbose(QString("VRQ: USBDevice::Open : Error : ") + libusb_error_name(problem));
        if (problem == LIBUSB_ERROR_ACCESS)
            reportUnusableDevice(device, "You have no right to open a USB3 Vision camera that is plugged in.",
                                 "To get the right, start " + usbSetupProgram() + '.');
    } catch (const GenICam_3_1::RequestRejectedException& problem) {
        reportUnusableDevice(device, "A USB3 Vision camera that is plugged in can't be used.",
                             problem.what());
    } catch (const std::exception& problem) {
        m_services.logVerbose(QString("Error in enumerateDeviceList: ") + problem.what());
    }
    return {};
}

/// Reports a camera that can't be used, but only the second time. The first time, it may still be starting,
/// or responding to another driver.
void USBDeviceManager::reportUnusableDevice(libusb_device* device, const QString& problem,
                                            const QString& detail) {
    const int bus = libusb_get_bus_number(device), address = libusb_get_device_address(device);
    // A new entry starts at 0. The first failure makes it 1 and returns, the second makes it 2 and
    // reports, and from 3 on it stays silent.
    if (++m_openFailures[{bus, address}] != 2)
        return;
    libusb_device_descriptor descriptor{};
    libusb_get_device_descriptor(device, &descriptor);
    // Pads to four hexadecimal digits: 1443 becomes 05a3.
    const auto number = [](int value) { return QString("%1").arg(value, 4, 16, QChar('0')); };
    m_services.logToHost(CameraServices::Warning, problem,
                         QString("It is the USB device %1:%2 on bus %3. %4")
                             .arg(number(descriptor.idVendor), number(descriptor.idProduct))
                             .arg(bus)
                             .arg(detail));
}
