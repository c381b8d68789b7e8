/*
 * Checks which camera packets get past a closed firewall, with and without the packet filter's
 * service. SetUp starts the service and the camera and connects the device; the tests then close
 * the firewall or delay the camera, and judge the result by the pictures, the filter's messages
 * and its open socket. The flag isClosed records whether the firewall's table exists, so TearDown
 * can clean up after a test that ended early.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/managed_device.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"
#include "tests/supplementary/gevfilter/service/filter_service.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QFile>

#include <cstdlib>
#include <optional>
#include <thread>
#include <utility>

namespace {

/// Uses the real service of the packet filter.
class FirewallTest : public testing::Test {
protected:
    void SetUp() override {
        // Probed once per process. The chain stops at the first failure, so nft isn't called
        // without a network, and a successful probe leaves no table behind.
        static const bool isPossible = CameraNetwork::instance()->problem().isEmpty() && makeSocketFolder() &&
                                       closeFirewall() && openFirewall();
        if (!isPossible)
            GTEST_SKIP() << "Not tested: this machine allows no networks, folders or firewalls of one's own.";
        service.emplace();
        camera.emplace(CameraPeer::Setup{});
        ASSERT_TRUE(device.manager.connectCamera(device.manager.deviceList().value(0), nullptr));
    }
    void TearDown() override {
        device.manager.endRecord();
        EXPECT_TRUE(openFirewall());
        // TearDown runs even after a skipped SetUp, and then there is no service to end.
        EXPECT_TRUE(!service || service->end() == 0);
    }

    /// Blocks everything except for replies.
    bool closeFirewall() {
        isClosed =
            std::system("nft 'table inet closed { chain arriving { type filter hook input priority 0; "
                        "iifname ve0 ct state established,related accept; iifname ve0 drop; }; }'") == 0;
        return isClosed;
    }
    bool openFirewall() {
        // The flag is cleared before nft runs, so a second call does nothing and returns true.
        return !std::exchange(isClosed, false) || std::system("nft delete table inet closed") == 0;
    }
    bool receivesPicture() {
        return waitFor([this] { return device.receivesPicture(); });
    }
    /// Returns true if the filter is listening.
    static bool isFilterAtWork() {
        QFile sockets("/proc/thread-self/net/packet");
        // The first line is a header, so a second line break means at least one packet socket.
        // Network namespaces belong to threads, hence thread-self.
        return sockets.open(QIODevice::ReadOnly) && sockets.readAll().count('\n') > 1;
    }
    QStringList messagesOfFilter() { return device.services.takeMessages().filter("packet filter"); }

    std::optional<FilterService> service;
    std::optional<CameraPeer> camera;
    ManagedDevice device;
    bool isClosed = false;
};

} // namespace

/// This is the rule that the driver's notes recommend.
TEST_F(FirewallTest, FindsCamerasOnlyIfDiscoveryResponsesAreAllowed) {
    ASSERT_TRUE(closeFirewall());
    EXPECT_TRUE(device.manager.deviceList().isEmpty());
    // The rule is inserted in front of the others. Appended, it would come after the drop and
    // never be reached.
    ASSERT_EQ(std::system("nft insert rule inet closed arriving udp sport 3956 accept"), 0);
    EXPECT_EQ(device.manager.deviceList().size(), 1);
}

TEST_F(FirewallTest, ReceivesFramesAsRepliesWithoutThePacketFilter) {
    // With a known source port the driver can send a packet there first, which makes the firewall
    // take the frames for replies.
    camera->set(GigeRegister::StreamSourcePort, 50'000);
    ASSERT_TRUE(closeFirewall());
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(receivesPicture());
    EXPECT_FALSE(isFilterAtWork());
    EXPECT_TRUE(messagesOfFilter().isEmpty());
}

TEST_F(FirewallTest, ReceivesFramesThroughThePacketFilter) {
    ASSERT_TRUE(closeFirewall());
    ASSERT_TRUE(device.arm());
    for (int i = 0; i < 10; ++i)
        ASSERT_TRUE(receivesPicture());
    EXPECT_TRUE(isFilterAtWork());
    device.manager.endRecord();
    EXPECT_FALSE(isFilterAtWork());

    camera->set(GigeRegister::StreamSourcePort, 0);
    ASSERT_TRUE(device.arm());
    EXPECT_TRUE(receivesPicture());
    // No messages were taken before, so this single one is the count for both recordings.
    EXPECT_EQ(messagesOfFilter().size(), 1);
}

TEST_F(FirewallTest, DoesNotReportAFirewallIfTheCameraIsOnlyLate) {
    // The empty handler sends no frames, so the picture can come only from the thread below.
    camera->onAcquisition([](bool) {});
    ASSERT_TRUE(device.arm());
    ASSERT_TRUE(waitFor(isFilterAtWork)) << device.services.takeMessages().join('\n').toStdString();
    // The sender changes to the camera's side in its own thread, while the test goes on at the
    // driver's side.
    std::thread trigger([this] {
        CameraNetwork::instance()->enterCameraSide();
        const auto size = int(camera->get(CameraPeer::Width) * camera->get(CameraPeer::Height));
        PacketSender(CameraPeer::Setup().address, QHostAddress(camera->get(GigeRegister::StreamDestination)),
                     std::uint16_t(camera->get(GigeRegister::StreamPort)))
            .send(packetsOf({.image = QByteArray(size, 'x')}));
    });
    EXPECT_TRUE(receivesPicture());
    trigger.join();
    // Here the filter has to stop by itself after the picture, without endRecord.
    EXPECT_TRUE(waitFor([] { return !isFilterAtWork(); }));
    EXPECT_TRUE(messagesOfFilter().isEmpty());
}
