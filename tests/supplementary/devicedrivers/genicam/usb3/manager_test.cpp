/*
 * Tests how cameras are found, connected, lost and found again, and how events, settings and the
 * endpoint's halt pass between host and camera. The tests act through the manager or the bus and
 * then check the camera's registers, the stored configuration or the messages to the user. Some
 * create a second manager, device list or camera object, which competes for the same device.
 * Pictures need a fixed order: connect, arm, then take frames. After each new start the blocks
 * count from 0 again, so a first block of 0 shows that no old picture was delivered.
 */
#include "supplementary/devicedrivers/genicam/camera_description.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera.h"
#include "tests/supplementary/devicedrivers/genicam/usb3/camera_test.h"

#include <random>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(Usb3CameraTest, IdentifiesCamerasByTheirSerialNumber) {
    other = std::make_shared<SimulatedCamera>("U3V02", 64, 48);
    bus().plug(other);
    QStringList names;
    EXPECT_EQ(manager->deviceList(&names), QStringList({"U3V01", "U3V02"}));
    EXPECT_EQ(names, QStringList({"Test Camera U3V01", "Test Camera U3V02"}));

    const GenicamCameraHandle camera = manager->connectCamera("U3V02", nullptr);
    ASSERT_TRUE(camera);
    EXPECT_EQ(camera->width(), 64);
    // A picture has 64 * 48 = 3072 bytes. With the additional 4096, the buffer must have 7168.
    EXPECT_EQ(manager->cameraBufferSize(), 64 * 48 + 4096);
    EXPECT_EQ(manager->currentIdentifier(), "U3V02");
    EXPECT_STREQ(services.config().cameraIdentifier, "U3V02");
    EXPECT_STREQ(services.config().displayName, "Test Camera U3V02");

    // Both managers share the services, and so the configuration that names U3V02. That is why the
    // second one can describe the camera although its connection failed.
    U3VCameraManager second(services);
    second.deviceList();
    EXPECT_FALSE(second.connectCamera("U3V02", nullptr));
    EXPECT_EQ(second.connectError(), "Another camera of this program uses it already.");
    GenicamCameraManager::DeviceInformation deviceInformation;
    second.currentIdentifier(&deviceInformation);
    EXPECT_EQ(deviceInformation[3], "Serial: U3V02");
    // Connecting to no camera releases the current one. Without this, the second manager would be
    // refused again.
    manager->connectCamera({}, nullptr);
    EXPECT_TRUE(second.connectCamera("U3V02", nullptr));
}

TEST_F(Usb3CameraTest, RemembersTheSelectedCameraIfItCannotConnect) {
    other = std::make_shared<SimulatedCamera>("U3V02", 64, 48);
    bus().plug(other);
    manager->deviceList();
    ASSERT_TRUE(connect());
    // The search has already found the camera, so the failure comes from connecting. The
    // configuration must name U3V02 nevertheless, not U3V01, which was connected before.
    other->rejectsCommands = true;
    EXPECT_FALSE(manager->connectCamera("U3V02", nullptr));
    EXPECT_STREQ(services.config().cameraIdentifier, "U3V02");
    EXPECT_STREQ(services.config().displayName, "Test Camera U3V02");
}

TEST_F(Usb3CameraTest, ReconnectsUnderAnotherUsbAddress) {
    ASSERT_TRUE(connect());
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
    int disconnects = 0;
    QObject::connect(manager.get(), &U3VCameraManager::sigCameraDisconnected, [&] { ++disconnects; });
    bus().unplug(device);
    ASSERT_TRUE(waitFor([&] { return disconnects != 0; }));
    EXPECT_FALSE(manager->canStartStreaming());
    EXPECT_EQ(manager->deviceList(), QStringList());
    EXPECT_FALSE(connect());
    // The second failure must stay silent: two attempts give one message.
    EXPECT_FALSE(connect());
    EXPECT_THAT(takeMessages(), ElementsAre("Failed to connect to camera|The camera isn't there."));

    bus().plug(device);
    EXPECT_EQ(manager->deviceList(), QStringList("U3V01"));
    ASSERT_TRUE(connect());
    EXPECT_TRUE(manager->canStartStreaming());
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
    // Connecting again must not report another disconnection, so the count is still the one from
    // unplugging.
    EXPECT_EQ(disconnects, 1);
}

TEST_F(Usb3CameraTest, ReconnectsACameraRepluggedBetweenTwoSearches) {
    ASSERT_TRUE(connect());
    // No search runs while the camera is away, and its identifier is the same afterwards. The
    // manager has to notice that its old connection has ended, although the list of cameras looks
    // unchanged.
    bus().unplug(device);
    bus().plug(device);
    EXPECT_FALSE(manager->canStartStreaming());
    EXPECT_EQ(manager->deviceList(), QStringList("U3V01"));
    ASSERT_TRUE(connect());
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
}

TEST_F(Usb3CameraTest, SurvivesALooseConnection) {
    std::atomic<bool> isLoose = true;
    std::thread contact([&] {
        // The fixed seed gives the same pauses in each run. There are 120 of them, each below 20
        // ms, so the contact stays loose for about 1.2 seconds.
        std::mt19937 random(7);
        const auto wait = [&] { std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000)); };
        for (int time = 0; time < 60; ++time) {
            wait();
            bus().unplug(device);
            wait();
            bus().plug(device);
        }
        // This comes after the last plugging in, so the camera is there for good once the main
        // loop ends.
        isLoose = false;
    });
    // The camera can vanish between any two steps. Both a false result and an exception therefore
    // only mean that another attempt is needed.
    const auto tryIt = [&] {
        try {
            if (!manager->canStartStreaming())
                connect();
            return arm();
        } catch (const std::exception&) {
            return false;
        }
    };
    while (isLoose) {
        if (tryIt())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        // The loop doesn't return to Qt's event loop, so queued signals are delivered here.
        QCoreApplication::processEvents();
    }
    contact.join();
    ASSERT_TRUE(waitFor(tryIt));
    EXPECT_EQ(nextBlock(), 0);
}

TEST_F(Usb3CameraTest, StopsAStreamLeftRunningByACrashedProgram) {
    // Writing the registers directly imitates a program that ended without stopping its stream.
    // Connecting must reset both.
    device->set<std::uint32_t>(SimulatedCamera::AcquisitionStart, 1);
    device->set<std::uint32_t>(SimulatedCamera::TransportLocked, 1);
    ASSERT_TRUE(connect());
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::AcquisitionStart), 0);
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::TransportLocked), 0);
    // If the other program is still running, its acquisition continues.
    ASSERT_TRUE(arm());
    USBDeviceManager devices(services);
    devices.enumerateDeviceList();
    const auto port = std::make_shared<U3VPort>(devices.device("U3V01"));
    // This camera object has a port of its own. Creating it must leave the running acquisition at
    // 1, and its attempt to record must end in an exception. The five blocks in sequence then show
    // that the first stream wasn't disturbed.
    U3VCamera second(port, CameraDescription::loadUsb3(port, services), settings, services);
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::AcquisitionStart), 1);
    EXPECT_THROW(second.prepareRecordEx(
                     Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome)),
                 GenICam_3_1::RequestRejectedException);
    for (int block = 0; block < 5; ++block)
        EXPECT_EQ(nextBlock(), block);
}

TEST_F(Usb3CameraTest, ReportsMissingPermissionToOpenACamera) {
    device->mayBeOpened = false;
    EXPECT_EQ(manager->deviceList(), QStringList());
    // The second search finds the same problem but must not repeat the message.
    EXPECT_EQ(manager->deviceList(), QStringList());
    EXPECT_THAT(takeMessages(), ElementsAre(HasSubstr("It is the USB device 1209:0001 on bus 2.")));
}

TEST_F(Usb3CameraTest, ReportsThatAnotherProgramUsesTheCamera) {
    USBDeviceManager devices(services);
    devices.enumerateDeviceList();
    const auto held = devices.device("U3V01");
    // The claim lasts until the end of the test, so all three searches meet a camera in use. The
    // first says nothing, and the other two together give one message.
    const USBDevice::Claim claim(*held, held->endpoints().controlInterface);
    EXPECT_EQ(manager->deviceList(), QStringList());
    EXPECT_THAT(takeMessages(), IsEmpty()) << "it may only be starting";
    EXPECT_EQ(manager->deviceList(), QStringList());
    EXPECT_EQ(manager->deviceList(), QStringList());
    EXPECT_THAT(takeMessages(), ElementsAre(HasSubstr("Another program uses the camera.")));
}

TEST_F(Usb3CameraTest, UpdatesFeaturesFromCameraEvents) {
    settings.enableEvents = true;
    const GenicamCameraHandle camera = connect();
    ASSERT_TRUE(camera);
    // The ID is stored with its low byte first: 0x40, 0x9C is 0x9C40, the event ID of the port in
    // the camera's description. The node reads 4 bytes at address 24 of the packet, hence the size
    // of 28.
    constexpr int idOffset = 14, dataOffset = 24;
    std::vector<std::uint8_t> packet(dataOffset + 4);
    packet[idOffset] = 0x40;
    packet[idOffset + 1] = 0x9C;
    // This packet ends before the ID at byte 14, and the next transfer fails. Neither may end the
    // reception, because the events below must still arrive.
    device->sendEvent(std::vector<std::uint8_t>(8));
    device->sendEvent({}, LIBUSB_TRANSFER_ERROR);
    // Two different values show that the node follows each event and doesn't keep the first one.
    for (std::uint8_t frame : {7, 8}) {
        packet[dataOffset] = frame;
        device->sendEvent(packet);
        EXPECT_TRUE(waitFor([&] {
            const GenApi::CIntegerPtr node = camera->nodeMap()->GetNode("EventExposureEndFrame");
            return GenApi::IsReadable(node.node()) && node->GetValue() == frame;
        }));
    }
    manager->connectCamera({}, nullptr);
    // The simulated camera starts with notifications switched on, so the 0 shows that the host has
    // switched them off.
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::EventNotification), 0);
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::Events), 0);
}

TEST_F(Usb3CameraTest, StopsReceivingEventsRightAfterStarting) {
    USBDeviceManager devices(services);
    devices.enumerateDeviceList();
    const auto port = std::make_shared<U3VPort>(devices.device("U3V01"));
    const auto nodes = CameraDescription::loadUsb3(port, services);
    const U3VEventThread thread(port->device()->context(), services);
    // Each object is destroyed at the end of its own statement. This repeats the moment in which
    // receiving has just begun and must already stop, while the event thread is running.
    for (int time = 0; time < 300; ++time)
        U3VEvents(port, *nodes, services);
}

TEST_F(Usb3CameraTest, IncreasesTheExposureWhileTheStreamStarts) {
    settings.forceExposure = true;
    ASSERT_TRUE(connect());
    ASSERT_TRUE(arm());
    // The camera records the highest exposure written to it. 8000 is the maximum in its
    // description, and the initial 500 must be back once the stream has started.
    EXPECT_EQ(device->highestExposure, 8000);
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::ExposureTime), 500);
}

TEST_F(Usb3CameraTest, AppliesSettingsAndNotifiesTheHost) {
    ASSERT_TRUE(connect());
    U3VConfig wanted;
    wanted.maxQueuedTransfers = 5;
    manager->onCameraSettingsChanged("U3V01", true, false, &wanted);
    EXPECT_TRUE(manager->currentCamera());
    EXPECT_EQ(settings.maxQueuedTransfers, 5);
    EXPECT_EQ(services.reports, 1);
    bus().unplug(device);
    // The reconnection may return a camera or none, but not one that can stream.
    EXPECT_FALSE(manager->reconnectCamera("U3V01", &wanted) && manager->canStartStreaming());
    EXPECT_THAT(takeMessages(), ElementsAre(HasSubstr("No USB devices are connected.")));
    wanted.maxQueuedTransfers = 6;
    // With both flags false, the new value isn't adopted: 5 stays, not 6.
    manager->onCameraSettingsChanged("U3V01", false, false, &wanted);
    EXPECT_EQ(settings.maxQueuedTransfers, 5);
}

TEST_F(Usb3CameraTest, ReportsSetsAndClearsTheEndpointHalt) {
    ASSERT_TRUE(connect());
    // Drops the messages from connecting, because the list below is compared as a whole.
    services.takeMessages();
    manager->onGetHaltStatus("U3V01");
    manager->onSetHalt("U3V01");
    manager->onGetHaltStatus("U3V01");
    manager->onClearHalt("U3V01");
    manager->onGetHaltStatus("U3V01");
    EXPECT_EQ(services.takeMessages(),
              QStringList({"verbose|Endpoint status: 0", "verbose|VRQ: Endpoint set Halt Success.",
                           "verbose|Endpoint status: 1", "verbose|VRQ: Endpoint clear Halt Success.",
                           "verbose|Endpoint status: 0"}));
}
