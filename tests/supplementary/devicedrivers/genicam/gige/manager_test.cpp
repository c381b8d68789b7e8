/*
 * Tests the driver's camera manager from the search for cameras to the end of a recording, against
 * one simulated camera and otherwise against CameraPeer objects whose delays, registers and faults
 * the tests control. The usual path is deviceList, connectCamera, arm, receivesPicture and
 * endRecord, and connecting with an empty identifier disconnects. Results are read at both ends:
 * from the registers and commands that the peer has seen, and from the manager's state and the
 * messages in its services. The network is shared by the whole process, so a change to it can
 * outlast the test that made it.
 */
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/managed_device.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"
#include "tests/supplementary/devicedrivers/genicam/gige/simulated_camera.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QDir>
#include <QMessageBox>
#include <QStandardPaths>
#include <QTimer>

#include <atomic>
#include <cstdlib>
#include <thread>

using namespace std::chrono_literals;
using namespace testing;

namespace {

struct GigeManagerTest : Test {
    void SetUp() override {
        const QByteArray& problem = CameraNetwork::instance()->problem();
        if (!problem.isEmpty())
            GTEST_SKIP() << "Not tested: " << problem.constData();
    }
    // Declared before the two references, which are bound to its members.
    ManagedDevice device;
    GigeCameraManager& manager = device.manager;
    TestServices& services = device.services;
};

// This MAC address appears in two forms: as the decimal identifier 116518423308, and as
// 0:1b:21:a:b:c in the camera's name, where each byte loses its leading zero.
constexpr std::uint64_t simulatedKey = 0x001b210a0b0c;

} // namespace

TEST_F(GigeManagerTest, FindsConnectsAndReconnectsASimulatedCamera) {
    const SimulatedCamera simulated;
    // Has to come before the search, because the identifier is derived from the MAC address.
    ASSERT_TRUE(simulated.waitAndSetMacAddress(simulatedKey, services));
    QStringList names;
    const QString identifier = "116518423308";
    EXPECT_EQ(manager.deviceList(&names), QStringList{identifier});
    EXPECT_EQ(names, QStringList{"Fake 0:1b:21:a:b:c"});

    const GenicamCameraHandle camera = manager.connectCamera(identifier, nullptr);
    ASSERT_TRUE(camera) << services.takeMessages().join('\n').toStdString();
    EXPECT_EQ(camera->width(), 512);
    EXPECT_EQ(camera->pixelFormat(), 0x01080001);
    // This is the value for the default access mode. With GigeConfig::Control, the register
    // becomes 2 instead.
    EXPECT_EQ(device.read(GigeRegister::ControlPrivilege), 1u);
    // The timeout may be written after connectCamera has returned, so it is waited for.
    EXPECT_TRUE(waitFor([&] { return device.read(GigeRegister::HeartbeatTimeout) == 5000; }));
    const QDir cache(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) +
                     "/GenICam/xml/cache");
    // The exact size shows that the camera's description was stored completely; a missing file
    // would have size 0.
    EXPECT_EQ(QFileInfo(cache, "arv-fake-camera.xml").size(), 15975);

    ASSERT_TRUE(manager.canStartStreaming());
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());

    CameraNetwork::instance()->setPlugged(false);
    ASSERT_TRUE(waitFor([&] { return device.disconnects == 1; }));
    EXPECT_FALSE(manager.canStartStreaming());
    // The recording has to be ended even though the camera is gone, before a new one can be armed.
    manager.endRecord();
    EXPECT_THAT(manager.deviceList(), IsEmpty());

    CameraNetwork::instance()->setPlugged(true);
    // The link takes a moment to come up again, so the search is repeated until the camera
    // answers.
    ASSERT_TRUE(waitFor([&] { return manager.deviceList().contains(identifier); }));
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    EXPECT_TRUE(manager.canStartStreaming());
    EXPECT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());
    EXPECT_EQ(device.read(GigeRegister::ControlPrivilege), 1u);
    // Reconnecting must not count as another loss.
    EXPECT_EQ(device.disconnects, 1);
}

TEST_F(GigeManagerTest, EndsASearchDespiteUnrelatedPackets) {
    const QHostAddress address("10.78.0.4");
    CameraPeer peer({.key = 1, .address = address});
    std::atomic<bool> isFound = false, isEndless = false;
    std::thread stranger([&] {
        // The stray packets have to arrive at the port on which the search listens; elsewhere they
        // would not disturb it.
        constexpr std::uint16_t searchPort = 50001;
        CameraNetwork::instance()->enterCameraSide();
        PacketSender sender(address, QHostAddress("10.78.0.1"), searchPort);
        // The stranger gives up after 300 packets, which take at least 3 seconds. A search that
        // waits for silence thus still ends, and the test fails instead of hanging.
        for (int i = 0; i < 300 && !isFound; ++i) {
            sender.send({"no answer"});
            std::this_thread::sleep_for(10ms);
        }
        // The flag is still unset here only if the search outlasted all the packets.
        isEndless = !isFound;
    });
    // Lets the stranger send its first packets before the search begins.
    std::this_thread::sleep_for(50ms);
    EXPECT_THAT(manager.deviceList(), ElementsAre("1"));
    isFound = true;
    stranger.join();
    EXPECT_FALSE(isEndless);
}

TEST_F(GigeManagerTest, EndsASearchDespiteRepeatedResponses) {
    CameraPeer peer({.key = 1, .address = QHostAddress("10.78.0.4")});
    peer.discoveryAcknowledges = 40;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_THAT(manager.deviceList(), ElementsAre("1"));
    // Leaves room for the usual wait of up to a second, but not for one that starts again with the
    // repeated responses.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 1800ms);
}

/// A search for one camera doesn't wait for others, and the start of the program doesn't wait for slow
/// cameras.
TEST_F(GigeManagerTest, WaitsUpToASecondForDiscoveryResponses) {
    CameraPeer peer({.key = 1, .address = QHostAddress("10.78.0.4")});
    // Returns whether camera 1 was found and how long the search took, so that a single matcher
    // can check both.
    const auto searchFor = [&](const GenicamCameraManager::SearchOptions& options) {
        const auto begin = std::chrono::steady_clock::now();
        const bool isFound = manager.deviceList(nullptr, options).contains("1");
        return std::pair(isFound, std::chrono::steady_clock::now() - begin);
    };
    // The limit is below the delay of 900 ms set next, so a search that is this quick can't have
    // waited for the slow camera.
    const auto quickly = Lt(800ms);
    EXPECT_THAT(searchFor({.wanted = "1"}), Pair(true, quickly));
    // Just within the second that a search waits. The camera is still found, unless slow cameras
    // are skipped.
    peer.discoveryDelay = 900ms;
    EXPECT_THAT(searchFor({}), Pair(true, _));
    EXPECT_THAT(searchFor({.wanted = "1"}), Pair(true, _));
    EXPECT_THAT(searchFor({.skipsSlowCameras = true}), Pair(false, quickly));
}

TEST_F(GigeManagerTest, ReportsANetworkInterfaceWithoutAnAddress) {
    CameraPeer peer({.key = 1, .address = QHostAddress("169.254.7.5")});
    ASSERT_EQ(std::system("ip address flush dev ve0"), 0);
    // The results are stored and checked later, so that the network is repaired first.
    const QStringList found = manager.deviceList();
    const bool isConnected = manager.connectCamera("1", nullptr) != nullptr;
    // Together with its last address, the interface has lost its routes, so the default route has
    // to be restored as well.
    ASSERT_EQ(std::system("ip address add 10.78.0.1/24 dev ve0 && ip route replace default dev ve0"), 0);
    EXPECT_THAT(found, ElementsAre("1"));
    EXPECT_FALSE(isConnected);
    EXPECT_THAT(
        services.takeMessages(),
        ElementsAre("Failed to connect to camera|Its network interface \"ve0\" has no address. Give it one "
                    "such as 169.254.7.1 (subnet mask 255.255.255.0) in the system's network settings."));
}

TEST_F(GigeManagerTest, FindsACameraInTheSubnetOfASecondAddress) {
    CameraPeer peer({.key = 1, .address = QHostAddress("192.168.7.5")});
    ASSERT_EQ(std::system("ip address add 192.168.7.1/24 dev ve0"), 0);
    // Now the camera can reply only to addresses in its own network.
    EXPECT_TRUE(CameraNetwork::instance()->runAtCameraSide("ip route del default dev ve1"));
    EXPECT_THAT(manager.deviceList(), ElementsAre("1"));
    EXPECT_TRUE(manager.connectCamera("1", nullptr));
    EXPECT_EQ(std::system("ip address del 192.168.7.1/24 dev ve0"), 0);
}

TEST_F(GigeManagerTest, StreamsFromASlowLittleEndianCamera) {
    CameraPeer peer({.isLittleEndian = true});
    const GenicamCameraHandle camera = manager.connectCamera(manager.deviceList().value(0), nullptr);
    ASSERT_TRUE(camera);
    // Shows that the byte order is respected: 640 is 0x00000280, and read the wrong way round it
    // would be 0x80020000.
    EXPECT_EQ(camera->width(), 640);
    peer.nextDelay = 400ms;
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());
    EXPECT_EQ(peer.get(CameraPeer::TransportLocked), 1u);
    // The delay is set once more, so that the end of the recording meets a late response just as
    // its start did.
    peer.nextDelay = 400ms;
    manager.endRecord();
    // The lock set by arm() has to be released again, even though the camera responds late.
    EXPECT_EQ(peer.get(CameraPeer::TransportLocked), 0u);
}

TEST_F(GigeManagerTest, DoesNotReportMissingFramesForASlowCamera) {
    CameraPeer peer({});
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    // Unlike nextDelay, this slows down all acknowledgements, so that starting the camera takes
    // several times as long. That time must not be mistaken for missing pictures.
    peer.acknowledgeDelay = 250ms;
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());
    EXPECT_THAT(services.takeMessages().filter("The camera sends no pictures."), IsEmpty());
    peer.acknowledgeDelay = 0ms;
}

/// Otherwise, another program would seem to control the camera until its heartbeat timeout is over.
TEST_F(GigeManagerTest, ReleasesControlEvenIfTheCameraRespondsLate) {
    CameraPeer peer({});
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    ASSERT_TRUE(device.arm());
    // The late response falls into the end of the recording, right before the control is to be
    // given back.
    peer.nextDelay = 1200ms;
    manager.endRecord();
    manager.connectCamera({}, nullptr);
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_TRUE(waitFor([&] { return peer.get(GigeRegister::ControlPrivilege) == 0; }));
    // The limit is shorter than the smallest heartbeat timeout of 5000 ms, so the camera can't
    // have dropped the control by itself.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 3s);
}

TEST_F(GigeManagerTest, RoundsThePacketSizeDownToWholeWords) {
    CameraPeer peer({});
    services.config().gige.packetSize = 1450;
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    ASSERT_TRUE(device.arm());
    // 1450 is no multiple of 4. The next one below is 362 x 4 = 1448.
    EXPECT_EQ(peer.get(GigeRegister::StreamPacketSize), 1448u);
}

/// USB adapters behave like this: when they are plugged in again, the system considers them to be new ones.
TEST_F(GigeManagerTest, ReconnectsAfterTheNetworkAdapterIsReplaced) {
    // Kept in a variable because the camera's address is needed again for the new adapter.
    const CameraPeer::Setup setup;
    CameraPeer peer(setup);
    const QString identifier = manager.deviceList().value(0);
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());

    ASSERT_TRUE(CameraNetwork::instance()->replaceAdapter());
    // An address belongs to its interface and is lost with it, so the camera's end needs it once
    // more.
    ASSERT_TRUE(CameraNetwork::instance()->runAtCameraSide(
        "ip address add " + setup.address.toString().toLatin1() + "/24 dev ve1"));
    ASSERT_TRUE(waitFor([&] { return device.disconnects == 1; }));
    ASSERT_TRUE(waitFor([&] { return manager.deviceList().contains(identifier); }));
    // Being listed doesn't guarantee that the first attempt to connect succeeds, so this is
    // repeated too.
    ASSERT_TRUE(waitFor([&] { return manager.connectCamera(identifier, nullptr) != nullptr; }));
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());
}

TEST_F(GigeManagerTest, ReceivesFramesFromAManuallyStartedCamera) {
    CameraPeer peer({});
    const GenicamCameraHandle camera = manager.connectCamera(manager.deviceList().value(0), nullptr);
    ASSERT_TRUE(camera);
    // Starts the camera behind the manager's back, so frames are already on their way before there
    // is a stream to receive them.
    camera->executeCommand(camera->nodeMap()->GetNode("AcquisitionStart"));
    std::this_thread::sleep_for(100ms);
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(device.receivesPicture());
}

TEST_F(GigeManagerTest, WarnsAboutTheSingleFrameAcquisitionMode) {
    CameraPeer peer({});
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    // Changed after connecting, so arm() has to look at the camera's present mode. The message
    // below gives the name of the value 1.
    peer.set(CameraPeer::AcquisitionMode, 1);
    ASSERT_TRUE(device.arm());
    EXPECT_THAT(services.takeMessages(),
                Contains("The camera will stop by itself.|Its \"Acquisition Mode\" is \"SingleFrame\". With "
                         "\"Continuous\", on the page \"Advanced\", it sends pictures without end."));
}

TEST_F(GigeManagerTest, AppliesANewHeartbeatTimeoutImmediately) {
    CameraPeer peer({});
    services.config().gige.heartbeatTimeout = 10000;
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    // The register is polled at the camera, because the new value may arrive there a little after
    // the call.
    const auto isTimeoutSet = [&](std::uint32_t timeout) {
        return waitFor([&] { return peer.get(GigeRegister::HeartbeatTimeout) == timeout; });
    };
    // The camera gets twice the configured value, but at least 5000: 10000 gives 20000, 1000 gives
    // 5000 instead of 2000, and 4000 gives 8000.
    EXPECT_TRUE(isTimeoutSet(20000));
    manager.onHeartbeatTimeoutValueChanged(1000);
    EXPECT_TRUE(isTimeoutSet(5000));
    manager.onHeartbeatTimeoutValueChanged(4000);
    EXPECT_TRUE(isTimeoutSet(8000));
}

TEST_F(GigeManagerTest, KeepsALongerHeartbeatTimeoutSetOnTheCamera) {
    CameraPeer peer({});
    peer.set(GigeRegister::HeartbeatTimeout, 6000);
    // Twice 20 is far below the minimum, so the driver would ask for 5000, which is less than the
    // 6000 already set.
    services.config().gige.heartbeatTimeout = 20;
    ASSERT_TRUE(manager.connectCamera(manager.deviceList().value(0), nullptr));
    // Nothing is expected to change, so there is no event to wait for. The pause gives a wrong
    // write the time to happen.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(peer.get(GigeRegister::HeartbeatTimeout), 6000u);
}

TEST_F(GigeManagerTest, ReportsDeniedControlAndAcquiresItLater) {
    CameraPeer peer({.isZipped = true, .hasManifest = true});
    services.config().gige.accessMode = GigeConfig::Control;
    // A small value lets the manager try again soon, so that the waits below don't run out.
    services.config().gige.heartbeatTimeout = 50;
    peer.setForeignControl(2);
    const QString identifier = manager.deviceList().value(0);
    // Connecting succeeds without control; the denial is reported by a message and by the
    // exception from arm().
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    // This 2 still belongs to the other program, which holds the control.
    ASSERT_TRUE(waitFor([&] { return peer.get(GigeRegister::ControlPrivilege) == 2; }));
    EXPECT_TRUE(waitFor([&] {
        return services.takeMessages().contains(
            "Not able to acquire Control access.|Ensure that the camera is connected and there is not "
            "another user connected with higher access privileges.");
    }));
    EXPECT_THROW(device.arm(), GenICam_3_1::RequestRejectedException);
    // The failed start must not leave a stream behind that seems to be running.
    EXPECT_FALSE(manager.currentCamera()->isGrabbing());

    peer.setForeignControl(0);
    // The other program has just set the register to 0, so this 2 is the manager's own and shows
    // that it has tried again.
    EXPECT_TRUE(waitFor([&] { return peer.get(GigeRegister::ControlPrivilege) == 2; }));
    EXPECT_TRUE(waitFor([&] {
        return services.takeMessages().contains(
            "Successfully acquired Control access.|Indicated access mode has been acquired");
    }));
    EXPECT_TRUE(device.arm());
    EXPECT_EQ(peer.get(CameraPeer::TransportLocked), 1u);
    EXPECT_EQ(peer.get(CameraPeer::AcquisitionStart), 1u);
    EXPECT_TRUE(device.receivesPicture());
    manager.endRecord();
    EXPECT_EQ(peer.get(CameraPeer::TransportLocked), 0u);
    EXPECT_EQ(peer.get(CameraPeer::AcquisitionStart), 0u);

    // Disconnecting gives the control back, so that other programs don't have to wait for the
    // heartbeat timeout.
    manager.connectCamera({}, nullptr);
    EXPECT_EQ(peer.get(GigeRegister::ControlPrivilege), 0u);
}

TEST_F(GigeManagerTest, DisconnectsIfControlIsLostWhileStreaming) {
    CameraPeer peer({});
    services.config().gige.heartbeatTimeout = 50;
    const QString identifier = manager.deviceList().value(0);
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    ASSERT_TRUE(device.arm());
    // Here it is the manager that holds the control, so clearing the register takes it away during
    // the recording.
    peer.setForeignControl(0);
    EXPECT_TRUE(waitFor([&] { return device.disconnects == 1; }));
    EXPECT_FALSE(manager.canStartStreaming());
    // No commands are sent to a lost camera.
    peer.takeCommands();
    // The commands so far have just been taken, so the check below sees those of endRecord alone.
    manager.endRecord();
    EXPECT_THAT(peer.takeCommands(), IsEmpty());

    // Connecting ends what the camera was still doing for the previous connection.
    peer.set(CameraPeer::TransportLocked, 1);
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    EXPECT_EQ(peer.get(CameraPeer::TransportLocked), 0u);
    EXPECT_TRUE(device.arm());
}

TEST_F(GigeManagerTest, AssignsAnAddressToACameraInAnotherSubnet) {
    CameraPeer foreign({.key = 1, .address = QHostAddress("192.168.7.5"), .model = "Foreign"});
    CameraPeer near({.key = 2, .address = QHostAddress("10.78.0.4"), .model = "Near"});
    QStringList names;
    // The camera in this computer's subnet comes first, although it was created later and has the
    // higher key.
    EXPECT_THAT(manager.deviceList(&names), ElementsAre("2", "1"));
    EXPECT_THAT(names, ElementsAre("Near 0:0:0:0:0:2", "Foreign 0:0:0:0:0:1"));

    for (const auto& [address, reason] : std::map<QString, QString>{
             {"10.78.0.4", "The selected static IP Address is being used for another camera."},
             {"10.78.0.1", "The selected static IP Address is this computer's own."},
             {"10.78.0.255", "No camera can have the selected static IP Address."},
             {"10.78.0.0", "No camera can have the selected static IP Address."}}) {
        manager.onApplyForceIP(address, "255.255.255.0", 1, true);
        EXPECT_THAT(services.takeMessages(), Contains("Unavailable IP Address.|" + reason));
        EXPECT_FALSE(services.config().gige.forceIpEnabled);
        // A refused address must not reach the camera, which keeps its old one.
        EXPECT_EQ(foreign.get(CameraPeer::CurrentAddress), QHostAddress("192.168.7.5").toIPv4Address());
    }

    // The third argument is the key of the camera. Success also connects to it, and its identifier
    // and name are stored in the configuration, as the checks below show.
    manager.onApplyForceIP("10.78.0.9", "255.255.255.0", 1, true);
    GenicamCameraManager::DeviceInformation deviceInformation;
    EXPECT_EQ(manager.currentIdentifier(&deviceInformation), "1");
    EXPECT_THAT(deviceInformation, ElementsAre("Ostrel", "Foreign", "1.0", "Mac Address: 0:0:0:0:0:1",
                                               "10.78.0.9", "10.78.0.1", "2.1"));
    EXPECT_TRUE(manager.canStartStreaming());
    EXPECT_STREQ(services.config().cameraIdentifier, "1");
    EXPECT_STREQ(services.config().displayName, "Foreign 0:0:0:0:0:1");

    // Switching the forced address off brings the camera back to its own one.
    manager.onForceIPCheckStateChanged(false, "10.78.0.9", "255.255.255.0");
    EXPECT_EQ(foreign.get(CameraPeer::CurrentAddress), QHostAddress("192.168.7.5").toIPv4Address());
    EXPECT_FALSE(services.config().gige.forceIpEnabled);
}

/// It takes seconds to notice that the camera ignores its new address, so this must not be repeated.
TEST_F(GigeManagerTest, ForcesAnAddressOnlyOnceIfTheCameraIgnoresIt) {
    CameraPeer peer({.key = 1, .address = QHostAddress("10.78.0.4")});
    peer.keepsItsAddress = true;
    // Taking the commands also removes them, so each count covers the time since the previous one.
    const auto forceIpCount = [&] {
        constexpr char forceIp = 4;
        const auto commands = peer.takeCommands();
        // In the header of a GigE Vision command, bytes 2 and 3 hold the command's number with the
        // high byte first, so byte 3 is enough for small numbers.
        return std::count_if(commands.begin(), commands.end(),
                             [](const QByteArray& command) { return command.at(3) == forceIp; });
    };
    manager.onApplyForceIP("10.78.0.9", "255.255.255.0", 1, true);
    // The camera is still usable at its old address.
    EXPECT_TRUE(manager.canStartStreaming());
    EXPECT_EQ(forceIpCount(), 1);
    // Connecting again must not repeat the futile attempt, but applying the address explicitly
    // does, as shown further below.
    EXPECT_TRUE(manager.connectCamera("1", nullptr));
    EXPECT_EQ(forceIpCount(), 0);
    peer.keepsItsAddress = false;
    manager.onApplyForceIP("10.78.0.9", "255.255.255.0", 1, true);
    EXPECT_EQ(forceIpCount(), 1);
    EXPECT_EQ(peer.get(CameraPeer::CurrentAddress), QHostAddress("10.78.0.9").toIPv4Address());
}

TEST_F(GigeManagerTest, RejectsCamerasAndMulticastGroupsInUse) {
    CameraPeer first({.key = 1, .address = QHostAddress("10.78.0.4")});
    CameraPeer second({.key = 2, .address = QHostAddress("10.78.0.5")});
    ManagedDevice other;
    EXPECT_TRUE(manager.connectCamera("1", nullptr));
    // Both managers live in one process, which keeps track of the cameras in use.
    EXPECT_FALSE(other.manager.connectCamera("1", nullptr));
    EXPECT_TRUE(other.manager.connectCamera("2", nullptr));
    // References, so the later checks see what multicast() has changed or left alone.
    const GigeConfig& taken = services.config().gige;
    const GigeConfig& settings = other.services.config().gige;
    // The second manager moves on to the next port, and its group follows the port: with 60001
    // taken, it gets 60002 and 239.255.0.2.
    const int port = taken.multicastPort + 1;
    EXPECT_GT(port, 60001);
    EXPECT_EQ(settings.multicastPort, port);
    EXPECT_STREQ(settings.multicastAddress, QByteArray("239.255.0." + QByteArray::number(port - 60000)));

    const auto multicastError = [&](const char* address, const QString& port) {
        QString text;
        // A message box blocks multicast() in an event loop of its own. The timer fires in that
        // loop, reads the text and closes the box, without which the test would hang.
        QTimer::singleShot(0, [&] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
                text = box->text();
                box->accept();
            }
        });
        other.manager.multicast(address, port);
        // If no box appeared, the timer is still pending. It has to fire before the lambda
        // returns, because it refers to the local text.
        QCoreApplication::processEvents();
        return text;
    };
    EXPECT_THAT(multicastError("223.255.255.255", "60010").toStdString(),
                HasSubstr("is not a multicast address"));
    EXPECT_THAT(multicastError("240.0.0.0", "60010").toStdString(), HasSubstr("is not a multicast address"));
    EXPECT_EQ(multicastError(taken.multicastAddress, "60010"),
              "The multicast IP specified is already in use.");
    // The address is free this time, so the port alone is the reason for the refusal.
    EXPECT_EQ(multicastError("239.255.255.255", QString::number(taken.multicastPort)),
              "The port specified is already in use.");
    // The refused attempts have left the settings as they were.
    EXPECT_EQ(settings.multicastPort, port);
    EXPECT_EQ(multicastError("239.255.255.255", "60010"), "");
    EXPECT_STREQ(settings.multicastAddress, "239.255.255.255");
    EXPECT_EQ(settings.multicastPort, 60010);
}

TEST_F(GigeManagerTest, WritesNothingToTheCameraInReadOnlyMode) {
    CameraPeer peer({});
    // Another program controls the camera, which must not prevent reading from it.
    peer.setForeignControl(2);
    services.config().gige.accessMode = GigeConfig::ReadOnly;
    const QString identifier = manager.deviceList().value(0);
    EXPECT_TRUE(manager.connectCamera(identifier, nullptr));
    EXPECT_TRUE(device.arm());
    // Arming succeeds, but nobody has told the camera to start.
    EXPECT_FALSE(device.receivesPicture());
    EXPECT_TRUE(waitFor([&] {
        return !services.takeMessages()
                    .filter("The camera sends no pictures.|With \"Read Only\" this computer can't start it")
                    .isEmpty();
    }));
    // Disconnects before the commands are examined, so that those sent at the end are included.
    manager.connectCamera({}, nullptr);
    // 0x82 writes a register and 0x86 writes memory. The casts are needed because at() returns a
    // char, which may be negative for such values.
    for (const QByteArray& command : peer.takeCommands())
        EXPECT_THAT(command.at(3), Not(AnyOf(char(0x82), char(0x86)))) << "writes";
}

TEST_F(GigeManagerTest, ReceivesMulticastFramesInReadOnlyMode) {
    CameraPeer peer({});
    const QString identifier = manager.deviceList().value(0);
    GigeConfig& settings = services.config().gige;
    settings.multicastEnabled = true;
    ManagedDevice watching;
    /// Connects to the camera as if from another computer.
    const auto watch = [&] {
        // Within one process, the camera would otherwise be refused as being in use.
        GenicamCameraManager::unregisterCameraInUse(identifier);
        watching.services.config().gige = settings;
        // Comes after the copy, which brings along the multicast group and port but also the
        // access mode of the first manager.
        watching.services.config().gige.accessMode = GigeConfig::ReadOnly;
        return watching.manager.connectCamera(identifier, nullptr) && watching.arm();
    };
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    // The first manager has exclusive access by default, which keeps even readers out.
    EXPECT_FALSE(watch());
    EXPECT_EQ(watching.services.takeMessages().filter("Failed to connect to camera|").size(), 1);

    settings.accessMode = GigeConfig::Control;
    // The new access mode takes effect with a new connection. Control allows others to read along.
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    ASSERT_TRUE(device.arm());
    // The first manager is already recording, since a reader can't start the camera by itself.
    ASSERT_TRUE(watch());
    EXPECT_TRUE(watching.receivesPicture());
    watching.manager.endRecord();
    // Drops pictures that arrived earlier, so the next one proves that the camera goes on after
    // the reader has stopped.
    manager.currentCamera()->stream()->clear();
    EXPECT_TRUE(device.receivesPicture());
}
