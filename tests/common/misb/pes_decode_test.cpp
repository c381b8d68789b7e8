#include "common/misb/packetized_elementary_stream.h"
#include "common/misb/pes_decode.h"
#include "tests/common/misb/loopback_receiver.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <mutex>

using Common::ByteArray;

namespace {

/// Receives payloads without decoding them.
class PesDecoder : public testing::Test {
protected:
    PesDecoder() { sender.open("127.0.0.1", "127.0.0.1", network.port()); }

    /// Returns the transport packets of a payload.
    std::vector<ByteArray> packets(std::size_t size) {
        const std::vector<std::uint8_t> payload(size, 7);
        stream.send(true, payload.data(), int(size), false, 0, sender);
        std::vector<ByteArray> all;
        for (const ByteArray& datagram : network.datagrams())
            for (std::size_t at = 0; at < datagram.size(); at += 188)
                all.emplace_back(datagram.data() + at, 188);
        return all;
    }

    /// Returns the sizes of the payloads received, up to the last one.
    std::vector<std::size_t> sizes(std::size_t last) {
        std::vector<std::size_t> taken;
        EXPECT_TRUE(waitFor([&] {
            const std::lock_guard lock(mutex);
            taken = received;
            return !taken.empty() && taken.back() == last;
        }));
        return taken;
    }

    LoopbackReceiver network;
    DatagramSender sender;
    PacketizedElementaryStream stream{101, 0x1B, 640, 480};

    std::mutex mutex;
    std::vector<std::size_t> received;
    PESDecode decoder{101, {.bitStreamSize = 150'000}, false, [this](DecoderFrameInfo frame) {
                          const std::lock_guard lock(mutex);
                          received.push_back(frame.data->getSize());
                      }};
};

} // namespace

TEST_F(PesDecoder, ForwardsOnlyCompletePayloads) {
    constexpr int none = -1, last = -2;
    const struct {
        std::size_t size;
        int lostPacket;
    } cases[] = {{100, none},     {150, none},     {151, 1},        {10'000, none},  {10'001, 3},
                 {10'002, last},  {100'000, none}, {100'001, 40},   {100'002, last}, {100'003, 0},
                 {150'001, none}, {149'000, none}, {100'004, none}, {1, none}};
    for (const auto& [size, lostPacket] : cases) {
        std::vector<ByteArray> all = packets(size);
        if (lostPacket != none)
            all.erase(lostPacket == last ? all.end() - 1 : all.begin() + lostPacket);
        for (const ByteArray& packet : all)
            decoder.push(packet.data());
    }
    EXPECT_THAT(sizes(1), testing::ElementsAre(100, 150, 10'000, 100'000, 149'000, 100'004, 1));
}

/// The header of a large payload doesn't contain its size, and the next payload may come much later.
TEST_F(PesDecoder, ForwardsLargePayloadsWithoutWaitingForTheNext) {
    for (std::size_t size = 65'600; size < 65'600 + 184; ++size) {
        SCOPED_TRACE(size);
        const std::vector<ByteArray> all = packets(size);
        for (const ByteArray& packet : all)
            decoder.push(packet.data());
        if (size != 65'630) // its last packet is exactly full, so nothing shows that it is the last
            sizes(size);
    }
}

/// Such packets can come at any time and aren't counted.
TEST_F(PesDecoder, IgnoresPacketsWithoutPayload) {
    for (const ByteArray& packet : packets(1000)) {
        decoder.push(packet.data());
        ByteArray clock(188, 0xFF);
        const std::uint8_t head[] = {0x47, 0, 101, std::uint8_t(0x20 | (packet[3] & 0x0F)), 183, 0};
        std::copy(std::begin(head), std::end(head), clock.data());
        decoder.push(clock.data());
    }
    EXPECT_THAT(sizes(1000), testing::ElementsAre(1000));
}
