/*
 * Checks that a stream gets its frames through the packet filter when its socket receives none,
 * and that it returns to the socket when packets arrive there or the service fails.
 * `filter->store` delivers packets by way of the filter, `camera().send` by way of the socket.
 * Tests first wait for a filter entry, which shows that the stream has turned to the service. The
 * last test uses the client class directly to check its status codes.
 */
#include "supplementary/devicedrivers/genicam/gige/gev_filter_interface_wrapper.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_filter_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/stream_test.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"
#include "tests/wait_for.h"

#include <deque>

#include <poll.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// With the default payload of 1408 bytes, this makes 14 full packets and one of 288 bytes, plus
// leader and trailer. It also exceeds `maxReadSize`, so one image takes several reads.
constexpr int imageSize = 20'000;

/// Simulates a firewall: no packets arrive at the socket.
class PacketFilterTest : public GigeStreamTest {
protected:
    void SetUp() override {
        // Static, so the folder is made once per process, although `SetUp` runs for each test and
        // is also called by one of them.
        static const bool hasFolder = makeSocketFolder();
        if (!hasFolder)
            GTEST_SKIP() << "Not tested: this machine allows no folders of one's own.";
        const QByteArray address = QByteArray::fromHex("001b210a0b0c");
        // Two adapters share the hardware address, so the address alone can't identify the right
        // one; the name has to decide.
        filter.emplace(std::vector<PacketFilterPeer::Adapter>{
            {"other", QByteArray::fromHex("0000000000ff")}, {"virtual", address}, {ours, address}});
    }
    bool isFilterUsed() const {
        return waitFor([this] { return !filter->entries().empty(); });
    }
    // The ID also selects the image's content, so a lost or swapped frame shows up in the
    // comparison.
    static Packets packets(std::uint64_t id) {
        return packetsOf({.id = id, .image = testImage(imageSize, id)});
    }

    // The name "lo" with two bytes per character. The length is given because the text contains
    // zero bytes.
    const QByteArray ours{"l\0o\0", 4};
    std::optional<PacketFilterPeer> filter;
};

} // namespace

TEST_F(PacketFilterTest, ReceivesFramesBlockedByAFirewall) {
    setConfigText(services.config().displayName, "Peer");
    start(imageSize);
    ASSERT_TRUE(isFilterUsed());
    const PacketFilterPeer::Entry entry = filter->entries().front();
    EXPECT_EQ(entry.adapter, ours);
    EXPECT_EQ(qFromBigEndian(entry.sourceAddress), 0x7F000002u);
    EXPECT_EQ(qFromBigEndian(entry.destinationAddress), 0x7F000004u);
    EXPECT_EQ(entry.destinationPort, get(GigeRegister::StreamPort));

    // Each image is read in parts that can end anywhere.
    for (std::uint64_t id = 1; id <= 20; ++id)
        filter->store(entry.ring, packets(id));
    for (std::uint64_t id = 1; id <= 20; ++id)
        ASSERT_EQ(takeImage(), testImage(imageSize, id)) << id;
    stop();
    // Checked without waiting: when `stop` returns, the entry and the ring must already be
    // released.
    EXPECT_TRUE(filter->entries().empty());
    EXPECT_EQ(filter->ringsInUse(), 0);
    const QStringList messages = services.takeMessages();
    ASSERT_EQ(messages.size(), 2);
    EXPECT_EQ(messages[0],
              "A firewall holds back the camera's pictures.|They come through the packet filter, "
              "which takes twice the processor time, until the firewall lets in UDP port 57979 "
              "from \"Peer\" (127.0.0.2).");
    // The rest of the message depends on how long the test ran.
    EXPECT_TRUE(messages[1].startsWith("verbose|Camera has read 0.39 MB in ")) << messages[1].toStdString();
}

TEST_F(PacketFilterTest, ReleasesTheFilterIfTheSocketReceivesFrames) {
    start(imageSize);
    ASSERT_TRUE(isFilterUsed());
    camera().send(packets(1));
    EXPECT_EQ(takeImage(), testImage(imageSize, 1));
    // The stream is still running here, so the ring is released because of the frame and not
    // because of a stop.
    EXPECT_TRUE(waitFor([this] { return filter->ringsInUse() == 0; }));
}

TEST_F(PacketFilterTest, ReleasesTheRingEvenIfTheServiceIsSlow) {
    start(imageSize);
    ASSERT_TRUE(isFilterUsed());
    // From here on, requests to the service stay unanswered. The image must arrive nevertheless,
    // and the ring must be freed once answers come again.
    filter->hang();
    camera().send(packets(1));
    EXPECT_EQ(takeImage(), testImage(imageSize, 1));
    filter->resume();
    EXPECT_TRUE(waitFor([this] { return filter->ringsInUse() == 0; }));
}

TEST_F(PacketFilterTest, FallsBackToTheSocketIfTheServiceExits) {
    start(imageSize);
    ASSERT_TRUE(isFilterUsed());
    // The peer is new and its search for a free ring starts at the front, so the only stream has
    // ring 0.
    filter->store(0, packets(1));
    EXPECT_EQ(takeImage(), testImage(imageSize, 1));
    filter.reset();
    camera().send(packets(2));
    EXPECT_EQ(takeImage(), testImage(imageSize, 2));
}

TEST_F(PacketFilterTest, DoesNotBlockIfTheServiceIsUnresponsive) {
    filter.reset();
    for (const bool hasPicture : {true, false}) {
        // Clients can connect to this socket, but nobody accepts or answers them.
        const int unresponsiveSocket = openFilterSocket();
        start(imageSize);
        pollfd call{unresponsiveSocket, POLLIN, 0};
        // A listening socket becomes readable when a connection is waiting. The time is measured
        // from then on, so the stream is already dealing with the service.
        ASSERT_EQ(poll(&call, 1, 20'000), 1);
        const auto begin = std::chrono::steady_clock::now();
        if (hasPicture) {
            camera().send(packets(1));
            EXPECT_EQ(takeImage(), testImage(imageSize, 1));
        }
        stop();
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
        EXPECT_TRUE(services.takeMessages().isEmpty());
        close(unresponsiveSocket);
    }
    // Closing a local socket leaves its path behind, and there is no peer any more whose
    // destructor would remove it.
    unlink(PacketFilter::socketPath);
}

TEST_F(PacketFilterTest, FallsBackToTheSocketIfTheServiceHangs) {
    for (const bool hasPicture : {true, false}) {
        start(imageSize);
        ASSERT_TRUE(isFilterUsed());
        filter->store(filter->entries().front().ring, packets(1));
        EXPECT_EQ(takeImage(), testImage(imageSize, 1));
        // Drops the messages up to this point, so that later checks see only those caused by the
        // hang.
        services.takeMessages();
        filter->hang();
        const auto begin = std::chrono::steady_clock::now();
        QStringList messages;
        if (!hasPicture) {
            // Each poll takes the messages away from the services, so they are collected here.
            EXPECT_TRUE(waitFor([&] { return !(messages += services.takeMessages()).isEmpty(); }));
            EXPECT_TRUE(messages.join('\n').startsWith("The packet filter doesn't answer.|"));
        }
        camera().send(packets(2));
        EXPECT_EQ(takeImage(), testImage(imageSize, 2));
        stop();
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
        EXPECT_TRUE(services.takeMessages().isEmpty());
        // The destructor also ends the hang. The next round needs a peer that answers, so `SetUp`
        // creates another.
        filter.reset();
        SetUp();
    }
}

TEST_F(PacketFilterTest, ReportsWhyTheFilterCannotBeUsed) {
    using Status = GEVFilterInterfaceWrapper::Status;
    const auto keepWaiting = [](std::chrono::milliseconds) { return true; };
    EXPECT_EQ(GEVFilterInterfaceWrapper("00:00:00:00:00:01", "lo", keepWaiting).status(), Status::NoInstance);
    {
        // Keeps all rings occupied until the end of the block. A deque adds elements without
        // moving the existing ones, so the class needn't be movable.
        std::deque<GEVFilterInterfaceWrapper> rings;
        for (std::uint32_t i = 0; i < PacketFilter::ringCount; ++i)
            EXPECT_EQ(rings.emplace_back("00:1b:21:0a:0b:0c", "lo", keepWaiting).status(), Status::Ready);
        EXPECT_EQ(GEVFilterInterfaceWrapper("00:1b:21:0a:0b:0c", "lo", keepWaiting).status(), Status::NoRing);
    }
    // Destroying the wrappers must have freed every ring by now.
    EXPECT_EQ(filter->ringsInUse(), 0);
    filter.reset();
    EXPECT_EQ(GEVFilterInterfaceWrapper("00:1b:21:0a:0b:0c", "lo", keepWaiting).status(), Status::NoService);
}
