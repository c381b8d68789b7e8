#include "sent_packets.h"

#include <gmock/gmock.h>

#include <random>

namespace {

/// Cameras and other senders may send anything to the port. This test is mainly useful with AddressSanitizer.
TEST(Depacketizer, SurvivesDamagedPackets) {
    const QByteArray payloads[] = {
        "\x65key frame",
        "\x41picture",
        SentPackets::bytes({0x7c, 0x85, 1, 2, 3}),
        SentPackets::bytes({0x7c, 0x45, 1, 2, 3}),
        SentPackets::bytes({0x7c, 0x87, 1, 0, 0, 1, 0x68}),
        SentPackets::bytes({0x7c, 0x47, 9, 0, 0, 1, 0x65, 1}),
        SentPackets::bytes({0, 0, 0, 1, 0x67, 1, 0, 0, 1, 0x68, 2, 0, 0, 1, 0x65, 7}),
        SentPackets::bytes({0x78, 0, 2, 0x67, 1, 0, 2, 0x68, 1, 0, 3, 0x65, 1, 2}),
        SentPackets::bytes({0, 0, 0, 0, 65, 255, 80, 60, 0, 4, 0, 0, 0, 0, 0, 128}) + QByteArray(130, 9),
        SentPackets::bytes({0, 0, 0, 2, 65, 255, 80, 60, 0, 4, 0, 0, 1, 2, 3})};
    std::mt19937 random(1);
    for (const int type : {96, Rtp::jpegPayloadType}) {
        Rtp::Depacketizer depacketizer({type, "A", "B"});
        SentPackets camera{type};
        std::size_t frames = 0;
        for (int n = 0; n < 300'000; ++n) {
            camera.timestamp += random() % 4 == 0;
            QByteArray packet = camera.packet(payloads[random() % std::size(payloads)], random() % 3 == 0);
            for (unsigned changes = random() % 3; changes > 0; --changes)
                packet[int(random() % packet.size())] = char(random());
            packet.resize(int(random() % 4 == 0 ? random() % (packet.size() + 1) : packet.size()));
            // Use memory of exactly this size, so that reading beyond its end is detected.
            const std::vector<std::uint8_t> datagram(packet.begin(), packet.end());
            frames += framesOf(depacketizer, datagram).size();
        }
        EXPECT_GT(frames, 1000u);
    }
}

} // namespace
