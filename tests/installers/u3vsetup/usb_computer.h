/*
 * Simulates USB devices for tests by writing the files in which Linux describes them, below a test
 * computer's root folder. plugIn() adds a device with its node and uses descriptors() to encode
 * its model, version and kind; tests also call the latter directly to get data they can damage.
 */
#pragma once

#include "installers/u3vsetup/usb_model.h"
#include "tests/installers/test_computer.h"

#include <QProcess>

/// Returns true if tests can act as root in namespaces of their own. That doesn't change this computer.
inline bool canBeRoot() {
    // The attempt is made once per test program. The mount exists only in the namespace of the
    // started process and vanishes with it.
    static const bool result = QProcess::execute("unshare", {"-rm", "mount", "--bind", "/etc", "/etc"}) == 0;
    return result;
}

/// A computer with USB devices, in the same files as the kernel's.
class UsbComputer : public TestComputer {
public:
    struct Device {
        QByteArray description = "Test Camera";
        UsbModel model{0x1209, 0x0001};
        std::uint16_t usbVersion = 0x0300;
        bool isCamera = true;
    };
    static constexpr char usbMemory[] = "/sys/module/usbcore/parameters/usbfs_memory_mb";

    UsbComputer() { write(usbMemory, "16\n"); }

    void plugIn(const Device& device) {
        // The counter also serves as the device number: the first device gets the folder 2-1,
        // devnum 1 and the node 002/001.
        const QString folder = QString("/sys/bus/usb/devices/2-%1").arg(++m_count);
        write(folder + "/descriptors", descriptors(device));
        write(folder + "/product", device.description + '\n');
        write(folder + "/busnum", "2\n");
        write(folder + "/devnum", QByteArray::number(m_count) + '\n');
        write(QString("/dev/bus/usb/002/%1").arg(m_count, 3, 10, QChar('0')), {});
    }

    static QByteArray descriptors(const Device& device) {
        // USB stores numbers with the low byte first: 0x0210 becomes 10 02.
        const auto number = [](std::uint16_t value) {
            return QByteArray{}.append(char(value)).append(char(value >> 8));
        };
        // Cameras and other devices differ only in these last four bytes.
        const QByteArray interface = QByteArray::fromHex("0904000000") +
                                     QByteArray::fromHex(device.isCamera ? "ef050000" : "03010100");
        // The configuration's total length includes the interface: 9 + 9 = 18. It must match the
        // data, or the descriptors count as damaged.
        return QByteArray::fromHex("1201") + number(device.usbVersion) + QByteArray::fromHex("ef020109") +
               number(device.model.vendor) + number(device.model.product) +
               QByteArray::fromHex("000101020301") + QByteArray::fromHex("0902") +
               number(9 + interface.size()) + QByteArray::fromHex("0101008032") + interface;
    }

private:
    int m_count = 0;
};
