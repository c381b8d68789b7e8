/*
 * Tests a UDP port for camera streams with real sockets on the local machine. A StreamPort is
 * created first, listenTo() then names the accepted senders and clears out what has arrived so
 * far, and receive() waits for the next datagram until a timeout. Ports are addressed through
 * number(), which need not be the number asked for.
 */
#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include <gmock/gmock.h>

#include <QUdpSocket>

#include <array>
#include <atomic>
#include <filesystem>
#include <thread>

using namespace std::chrono_literals;

TEST(StreamPort, DiscardsPacketsReceivedBeforeTheStream) {
    StreamPort port(57100);
    QUdpSocket camera;
    const QHostAddress address("127.0.0.1");
    const QByteArray packet = QByteArray::fromHex("80600001000000000000002a65");
    // UDP allows empty datagrams, for which writeDatagram() returns 0, so only negative results
    // are errors.
    for (const QByteArray& old : {packet, QByteArray("short"), QByteArray()})
        ASSERT_GE(camera.writeDatagram(old, address, std::uint16_t(port.number())), 0);
    // The packet's bytes 8 to 11 are 00 00 00 2A, hence 42. The other two datagrams are too short
    // to contribute a number.
    EXPECT_EQ(port.listenTo({.senders = {QHostAddress("127.0.0.9"), address}, .clientPort = port.number()}),
              std::set<std::uint32_t>{42});

    std::array<std::uint8_t, 100> datagram;
    EXPECT_FALSE(port.receive(datagram, 0ms));
    camera.writeDatagram("new", address, std::uint16_t(port.number()));
    const auto received = port.receive(datagram, 5s);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->size, 3u);
    EXPECT_EQ(received->port, camera.localPort());
}

TEST(StreamPort, ClosesItsSocketIfNoPortIsFree) {
    // The iterator's own descriptor is counted too, but equally in both counts.
    const auto countOpenFiles = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    constexpr int lastPort = 0xFFFF;
    // Occupies the highest port number, so there is no higher one to fall back on.
    QUdpSocket otherProgram;
    otherProgram.bind(QHostAddress::AnyIPv4, lastPort);
    const auto before = countOpenFiles();
    EXPECT_ANY_THROW(StreamPort{lastPort});
    EXPECT_EQ(countOpenFiles(), before);
}

TEST(StreamPort, TimesOutDespitePacketsFromOtherSenders) {
    StreamPort port(57100);
    std::atomic<bool> isOver = false, hasBegun = false;
    // Declared after the port and the flags it uses, so it is stopped and joined before they are
    // destroyed.
    std::jthread others([&](const std::stop_token& stop) {
        QUdpSocket socket;
        // Stop after ten seconds. Otherwise, a port that waits forever would block the test.
        for (const auto end = std::chrono::steady_clock::now() + 10s;
             !stop.stop_requested() && std::chrono::steady_clock::now() < end; hasBegun = true)
            socket.writeDatagram("", 1, QHostAddress("127.0.0.1"), std::uint16_t(port.number()));
        isOver = true;
    });
    while (!hasBegun)
        std::this_thread::yield();
    port.listenTo({.senders = {QHostAddress("127.0.0.2")}, .clientPort = port.number()});
    std::array<std::uint8_t, 100> datagram;
    EXPECT_FALSE(port.receive(datagram, 50ms));
    // Still false only if receive() gave up before the ten seconds of packets ended.
    EXPECT_FALSE(isOver);
}
