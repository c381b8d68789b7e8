/*
 * Checks how USB devices are found and classified, and how cameras are installed as udev rules
 * with entries in a list. UsbComputer provides the kernel's files below a temporary folder,
 * findUsbDevices reads them, and InstalledCameras changes the files below /etc and the USB memory
 * limit and calls udevadm, which is only recorded. The tests compare these files, the limit and
 * the commands after installing, uninstalling and planned failures. The last test gives a
 * generated rule to the real udevadm, with a simulated device.
 */
#include "installers/u3vsetup/installed_cameras.h"

#include "installers/u3vsetup/usb_devices.h"
#include "tests/installers/u3vsetup/usb_computer.h"

#include <gmock/gmock.h>

#include <QProcess>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// The second model shows how numbers are written: 0x0ABC becomes 0abc in the rule's file name, but
// ABC in the list.
const UsbModel camera{0x1209, 0x0001}, otherCamera{0x0ABC, 0xFFFF};
const QString rule = "/etc/udev/rules.d/70-ostrel-1209-0001.rules";

TEST(UsbDevices, AreClassifiedByTheirDescriptors) {
    using State = UsbDevice::State;
    // A USB 3 device reports version 2.1 (0x0210) while it is connected at USB 2 speed, so a
    // camera with this version is on the wrong port. Without a camera interface, the version
    // separates NoCamera from Old.
    const struct {
        std::uint16_t usbVersion;
        bool isCamera;
        State state;
    } cases[] = {
        {0x0300, true, State::Ready},
        {0x0210, true, State::OnUsb2Port},
        {0x0320, false, State::NoCamera},
        {0x0200, false, State::Old},
    };
    for (const auto& [usbVersion, isCamera, state] : cases) {
        UsbComputer computer;
        computer.plugIn({"Test Camera", camera, usbVersion, isCamera});
        // Two devices of one model give a single result, which keeps the first one's description.
        computer.plugIn({"The same once more", camera, usbVersion, isCamera});
        const auto devices = findUsbDevices(computer);
        ASSERT_EQ(devices.size(), 1u);
        EXPECT_EQ(devices[0].state, state);
        EXPECT_EQ(devices[0].model, camera);
        EXPECT_EQ(devices[0].description, "Test Camera");
        // For bus 2 and device 1, plugIn creates the node 002/001, so the numbers must be padded
        // to three digits.
        EXPECT_TRUE(QFile::exists(devices[0].node));
    }
    // This computer has no folder /sys at all, which must give an empty result instead of an
    // error.
    EXPECT_THAT(findUsbDevices(TestComputer()), IsEmpty());
}

TEST(UsbDevices, AreNotCamerasIfTheirDescriptorsAreDamaged) {
    // The whole has 36 bytes: 18 for the device, 9 for the configuration and 9 for the interface.
    // It is cut within the interface, continued with descriptors of length 0, which must not cause
    // an endless loop, continued with a length of 255 that exceeds the data, and cut after the
    // device.
    const QByteArray whole = UsbComputer::descriptors({});
    for (const QByteArray& broken : {whole.left(whole.size() - 4), whole.left(18) + QByteArray(20, 0),
                                     whole.left(18) + '\xFF', whole.left(18)}) {
        UsbComputer computer;
        computer.write("/sys/bus/usb/devices/2-1/descriptors", broken);
        const auto devices = findUsbDevices(computer);
        // The device is still listed; it just doesn't count as a camera.
        ASSERT_EQ(devices.size(), 1u);
        EXPECT_FALSE(devices[0].isCamera());
    }
}

TEST(InstalledCameras, HaveAUdevRuleAndAListEntryEach) {
    UsbComputer computer;
    computer.plugIn({});
    // A camera can have any name.
    computer.plugIn({"../../x;reboot [1]", otherCamera});
    InstalledCameras::install(computer, camera);
    InstalledCameras::install(computer, otherCamera);
    // Installing a camera again must not add a second entry or rule.
    InstalledCameras::install(computer, camera);

    const auto entries = InstalledCameras::list(computer);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].text, "70-ostrel-1209-0001.rules/VID_1209&PID_1[Test Camera]");
    EXPECT_EQ(entries[1].text, "70-ostrel-0abc-ffff.rules/VID_ABC&PID_FFFF[../../x;reboot [1]]");
    // The description reaches up to the last bracket. If it ended at the first closing one, the
    // final "]" would be lost.
    EXPECT_EQ(entries[1].description(), "../../x;reboot [1]");
    const auto files = computer.files("/etc");
    // Two rules, and two files that the cameras share, one of them the list.
    EXPECT_EQ(files.size(), 4u);
    EXPECT_EQ(files.count(rule), 1u);
    // The installer runs as root, but the programs of other users must be able to read the result.
    for (const auto& [name, content] : files)
        EXPECT_TRUE(QFile::permissions(computer.path(name)) & QFile::ReadOther) << name.toStdString();
    EXPECT_EQ(computer.read(UsbComputer::usbMemory), "1000");
    // The camera's name must not become part of a command.
    EXPECT_FALSE(computer.commands.filter("reboot").size());

    computer.commands.clear();
    InstalledCameras::uninstall(computer, camera);
    // The order matters: udev has to load the changed rules before the trigger applies them to the
    // connected devices, and `settle` waits until that is done.
    EXPECT_EQ(computer.commands,
              QStringList({"udevadm control --reload",
                           "udevadm trigger --subsystem-match=usb --attr-match=idVendor=1209 "
                           "--attr-match=idProduct=0001",
                           "udevadm settle"}));
    // The limit is shared, so it stays raised until the last camera is uninstalled.
    EXPECT_EQ(computer.read(UsbComputer::usbMemory), "1000");
    InstalledCameras::uninstall(computer, otherCamera);
    EXPECT_THAT(computer.files("/etc"), IsEmpty());
    EXPECT_EQ(computer.read(UsbComputer::usbMemory), "16");
}

TEST(InstalledCameras, LeaveNoFilesIfTheInstallationFails) {
    UsbComputer computer;
    // Refuses `udevadm control --reload`; install must then take back its files and the memory
    // limit.
    computer.failure = "control";
    EXPECT_THROW(InstalledCameras::install(computer, camera), std::runtime_error);
    EXPECT_THAT(computer.files("/etc"), IsEmpty());
    EXPECT_EQ(computer.read(UsbComputer::usbMemory), "16");
}

TEST(InstalledCameras, StayInstalledIfReinstallingFails) {
    UsbComputer computer;
    InstalledCameras::install(computer, camera);
    const TestComputer::Files before = computer.files("/etc");
    // `settle` comes last, so the failure occurs after the other steps. Undoing them must not
    // remove the earlier installation.
    computer.failure = "settle";
    EXPECT_THROW(InstalledCameras::install(computer, camera), std::runtime_error);
    EXPECT_EQ(computer.files("/etc"), before);
    EXPECT_EQ(computer.read(UsbComputer::usbMemory), "1000");
}

TEST(InstalledCameras, CanBeInstalledDespiteADamagedList) {
    UsbComputer computer;
    // The list contains a line outside any section and a camera without a udev rule. Neither may
    // prevent an installation, and the foreign entry must survive it.
    computer.write("/etc/xdg/Ventrock/GenICam.conf", "half a line\n[VID_ABC-PID_FFFF]\nUSB3_Device=x[Old]\n");
    InstalledCameras::install(computer, camera);
    EXPECT_EQ(InstalledCameras::list(computer).size(), 2u);
    InstalledCameras::uninstall(computer, camera);
    EXPECT_TRUE(InstalledCameras::contains(computer, otherCamera));
}

TEST(InstalledCameras, AreAccessibleToTheGroupThroughUdev) {
    if (!canBeRoot())
        GTEST_SKIP() << "Not tested: this machine allows no users and folders of one's own.";
    UsbComputer computer;
    InstalledCameras::install(computer, camera);
    // Describes the device for umockdev. The minor number follows from bus 2 and device 2: (2 - 1)
    // * 128 + (2 - 1) = 129.
    computer.write("/camera", "P: /devices/usb2/2-1\n"
                              "N: bus/usb/002/002\n"
                              "E: DEVNAME=/dev/bus/usb/002/002\n"
                              "E: DEVTYPE=usb_device\n"
                              "E: SUBSYSTEM=usb\n"
                              "E: MAJOR=189\n"
                              "E: MINOR=129\n"
                              "A: idVendor=1209\\n\n"
                              "A: idProduct=0001\\n\n");
    QProcess test;
    test.setProcessChannelMode(QProcess::MergedChannels);
    // The shell gets the test's rules folder as $0 and mounts it over the system's, which is
    // visible only in the namespace that `unshare` creates.
    test.start("umockdev-run", {"-d", computer.path("/camera"), "--", "unshare", "-rm", "sh", "-c",
                                "mount --bind \"$0\" /etc/udev/rules.d && udevadm test /sys/devices/usb2/2-1",
                                computer.path("/etc/udev/rules.d")});
    ASSERT_TRUE(test.waitForFinished());
    const std::string output = test.readAll().toStdString();
    EXPECT_THAT(output, HasSubstr(rule.toStdString() + ":1 MODE 0660"));
    EXPECT_THAT(output, HasSubstr(rule.toStdString() + ":1 GROUP "));
    // Accepts two ways of writing the entry. The builtin `uaccess` gives the user who is logged in
    // access to the device.
    EXPECT_THAT(output, testing::ContainsRegex("(run:|RUN) 'uaccess'"));
}

} // namespace
