/*
 * Lists USB devices from the kernel's sysfs folders. For each folder, `findUsbDevices` reads the
 * binary descriptors, takes the model from them and lets `stateOf` classify the device; `driverOf`
 * follows the links of its interfaces. The descriptor helpers work on raw bytes, so lengths must
 * be checked before numbers are read.
 */
#include "installers/u3vsetup/usb_devices.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>

namespace {

// Size of the USB device descriptor, which comes first in the data.
constexpr int deviceLength = 18;

// Joins two bytes, the low one first: 09 12 becomes 0x1209. The casts prevent sign extension where
// char is signed. The caller must ensure that `offset + 1` is within the data.
std::uint16_t numberAt(const QByteArray& descriptors, int offset) {
    return std::uint8_t(descriptors[offset]) | std::uint8_t(descriptors[offset + 1]) << 8;
}

/// Returns true if the device has a USB3 Vision interface in any alternate setting of any configuration.
bool hasUsb3VisionInterface(const QByteArray& descriptors) {
    constexpr std::uint8_t interfaceType = 4, miscellaneous = 0xEF, usb3Vision = 0x05;
    constexpr int interfaceLength = 9;
    // Each descriptor begins with its length and its type.
    for (int start = 0, length; start + 1 < descriptors.size(); start += length) {
        length = std::uint8_t(descriptors[start]);
        // A length of 0 would keep the loop in place forever, and a descriptor that extends past
        // the end would cause reads outside the array.
        if (length < 2 || start + length > descriptors.size())
            return false;
        if (std::uint8_t(descriptors[start + 1]) == interfaceType && length >= interfaceLength &&
            std::uint8_t(descriptors[start + 5]) == miscellaneous &&
            std::uint8_t(descriptors[start + 6]) == usb3Vision)
            return true;
    }
    return false;
}

UsbDevice::State stateOf(const QByteArray& descriptors) {
    // Bytes 2 and 3 hold the USB version that the device reports for its current connection: 00 03
    // gives 0x0300, and 10 02 gives 0x0210, which counts as USB 2.
    const bool isUsb3 = numberAt(descriptors, 2) >= 0x0300;
    if (hasUsb3VisionInterface(descriptors))
        return isUsb3 ? UsbDevice::State::Ready : UsbDevice::State::OnUsb2Port;
    return isUsb3 ? UsbDevice::State::NoCamera : UsbDevice::State::Old;
}

QString driverOf(const QDir& device) {
    // Interface folders are named after their device, such as "1-2:1.0" in "1-2". The first
    // interface with a driver link determines the result.
    for (const QString& interface : device.entryList({device.dirName() + ":*"}, QDir::Dirs)) {
        const QFileInfo driver(device.filePath(interface + "/driver"));
        if (driver.isSymLink())
            return QFileInfo(driver.symLinkTarget()).fileName();
    }
    return {};
}

} // namespace

std::vector<UsbDevice> findUsbDevices(const Computer& computer) {
    const QString folder = "/sys/bus/usb/devices/";
    std::vector<UsbDevice> devices;
    for (const QString& name : QDir(computer.path(folder)).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const auto readAttribute = [&](const char* what) {
            return computer.read(folder + name + '/' + what);
        };
        const QByteArray descriptors = readAttribute("descriptors");
        // This folder also contains the interfaces of devices, which have no such descriptors.
        if (descriptors.size() < deviceLength)
            continue;
        UsbDevice device;
        device.model = {numberAt(descriptors, 8), numberAt(descriptors, 10)};
        // Of several devices of the same model, the first one listed supplies the description,
        // state, driver and node.
        if (std::any_of(devices.begin(), devices.end(),
                        [&](const UsbDevice& known) { return known.model == device.model; }))
            continue;
        device.description = QString::fromUtf8(readAttribute("product")).simplified();
        if (device.description.isEmpty())
            device.description = "USB device " + device.model.text();
        device.state = stateOf(descriptors);
        device.driver = driverOf(QDir(computer.path(folder + name)));
        // Both numbers are padded to three digits: bus 1 and device 12 give
        // "/dev/bus/usb/001/012".
        device.node = computer.path(QString("/dev/bus/usb/%1/%2")
                                        .arg(readAttribute("busnum").trimmed().toInt(), 3, 10, QChar('0'))
                                        .arg(readAttribute("devnum").trimmed().toInt(), 3, 10, QChar('0')));
        devices.push_back(device);
    }
    return devices;
}
