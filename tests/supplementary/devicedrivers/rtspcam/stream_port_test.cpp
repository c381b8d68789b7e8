#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include <gmock/gmock.h>

#include <QUdpSocket>

#include <array>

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
