#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include <gmock/gmock.h>

#include <QUdpSocket>

#include <array>
#include <atomic>
#include <thread>

using namespace std::chrono_literals;

TEST(AStreamPort, LeavesOutWhatCameBeforeItsStream) {
    StreamPort port(57100);
    QUdpSocket camera;
    const QHostAddress place("127.0.0.1");
    for (const char* packet : {"of the stream before", ""})
        ASSERT_GE(camera.writeDatagram(packet, place, std::uint16_t(port.number())), 0);
    port.listenTo({.sender = place, .group = {}, .clientPort = port.number()});

    std::array<std::uint8_t, 100> datagram;
    EXPECT_FALSE(port.receive(datagram, 0ms));
    camera.writeDatagram("new", place, std::uint16_t(port.number()));
    EXPECT_EQ(port.receive(datagram, 5s), 3u);
}

TEST(AStreamPort, GivesUpInTimeWhateverOthersSend) {
    StreamPort port(57100);
    std::atomic<bool> isOver = false, hasBegun = false;
    std::jthread others([&](const std::stop_token& stop) {
        QUdpSocket socket;
        // Else a port that waits for ever would keep the test.
        for (const auto end = std::chrono::steady_clock::now() + 10s;
             !stop.stop_requested() && std::chrono::steady_clock::now() < end; hasBegun = true)
            socket.writeDatagram("", 1, QHostAddress("127.0.0.1"), std::uint16_t(port.number()));
        isOver = true;
    });
    while (!hasBegun)
        std::this_thread::yield();
    port.listenTo({.sender = QHostAddress("127.0.0.2"), .group = {}, .clientPort = port.number()});
    std::array<std::uint8_t, 100> datagram;
    EXPECT_FALSE(port.receive(datagram, 50ms));
    EXPECT_FALSE(isOver);
}
