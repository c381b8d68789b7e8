/*
 * Checks byte by byte how a multiplexer splits payloads into transport packets and announces
 * streams in tables. The fixture connects it to a receiver on this computer, and its payloads
 * count upwards so that missing or misplaced bytes show. Tables are sent only along with payloads,
 * so tests that need them keep sending small ones until tables arrive. Streams belong to programs
 * by the hundreds of their ID: 201 and 299 share program 2, whose map normally has PID 200.
 */
#include "common/misb/program_association_table.h"
#include "common/misb/transport_stream.h"
#include "tests/common/misb/loopback_receiver.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>

using Common::ByteArray;

namespace {

constexpr int video = 0x1B, metadata = metadataStreamType;
constexpr std::uint64_t someTime = 133722783456789012;

class Multiplexer : public testing::Test {
protected:
    Multiplexer() {
        sender.open("127.0.0.1", "127.0.0.1", receiver.port());
        multiplexer.enablePsi();
    }

    // The bytes run from 0 to 255 and start again, so byte i must arrive as i modulo 256. The
    // result counts the bytes of the stream's packets, not those of the tables.
    int send(int id, std::size_t size, bool randomAccess = false) {
        ByteArray payload(size);
        std::iota(payload.data(), payload.data() + size, 0);
        return multiplexer.sendAccessUnit(id, false, payload.data(), int(size), randomAccess, someTime);
    }

    /// Returns the packets of the tables when they are sent the next time, by their PIDs.
    std::map<int, std::vector<ByteArray>> tables(int sendingId) {
        // Tables that are already waiting at the receiver count as well, so call this after each
        // change whose tables should not be mixed up with later ones. After 5000 attempts it gives
        // up and returns an empty map.
        std::map<int, std::vector<ByteArray>> packets;
        for (int attempt = 0; attempt < 5000 && packets.empty(); ++attempt) {
            send(sendingId, 1);
            for (const ByteArray& datagram : receiver.datagrams())
                if (const int pid = pidOf(datagram.data()); pid != sendingId)
                    packets[pid].push_back(datagram);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return packets;
    }

    // The PID is the lower 5 bits of the second byte and the whole third: 0x41 and 0x38 give
    // 0x138, which is 312.
    static int pidOf(const std::uint8_t* packet) { return (packet[1] & 0x1F) << 8 | packet[2]; }

    LoopbackReceiver receiver;
    DatagramSender sender;
    // It sends through the sender, which must therefore be declared first.
    ProgramAssociationTable multiplexer{sender};
};

std::string hex(const std::uint8_t* bytes, std::size_t size) {
    std::string text;
    for (std::size_t i = 0; i < size; ++i) {
        char byte[4];
        std::snprintf(byte, sizeof byte, "%02X ", bytes[i]);
        text += byte;
    }
    return text;
}

} // namespace

TEST_F(Multiplexer, WritesTransportPacketsInTheExpectedFormat) {
    multiplexer.addProgramStream(312, video, 800, 600);
    // The first packet holds 18 bytes of transport header, 36 of PES header and 134 of payload.
    // The other 16 bytes need a second packet.
    EXPECT_EQ(send(312, 150), 2 * 188);
    auto datagrams = receiver.datagrams();
    ASSERT_EQ(datagrams.size(), 4);
    // The tables come first, because receivers can't find the stream without them.
    EXPECT_EQ(pidOf(datagrams[0].data()), associationPid);
    EXPECT_EQ(pidOf(datagrams[1].data()), 300);
    datagrams.erase(datagrams.begin(), datagrams.begin() + 2);
    ASSERT_EQ(datagrams[0].size(), 188);
    ASSERT_EQ(datagrams[1].size(), 188);
    EXPECT_EQ(hex(datagrams[0].data(), 56),
              "47 41 38 30 0D 12 6D 87 47 5E FE 00 05 00 00 00 00 00 "       // transport packet
              "00 00 01 E0 00 B4 80 C1 1B 37 6C 3B 34 EB 17 6C 3B 29 33 80 " // PES packet
              "01 DB 14 29 BE 51 82 14 0C 00 03 20 02 58 00 00 00 01 ");     // private data, payload
    EXPECT_EQ(hex(datagrams[1].data(), 14), "47 01 38 31 A7 02 05 00 00 00 00 01 FF FF ");
    // The remaining payload is at the end, after the padding. It starts at offset 188 - 16 = 172
    // with byte 134, or 0x86.
    EXPECT_EQ(hex(datagrams[1].data() + 171, 3), "FF 86 87 ");
}

/// Payloads of all sizes arrive completely, in packets whose counters continue.
TEST_F(Multiplexer, SplitsPayloadsOfAnySizeIntoPackets) {
    multiplexer.addProgramStream(101, video, 640, 480);
    multiplexer.addProgramStream(99, metadata, 0, 0);
    // The counters of both streams continue across all sizes, and each wraps after 15.
    int continuity[200] = {};
    // The sizes lie around the limits. 134 bytes fill the first packet and 134 + 184 = 318 the
    // second. With a 36-byte header, 65'505 is the largest payload whose length fits the 16-bit
    // field.
    for (int size : {1,   100, 133, 134, 135, 150,    168,    169,    170,    171,
                     317, 318, 352, 353, 354, 63'000, 63'430, 65'505, 65'506, 200'000})
        for (int id : {101, 99}) {
            SCOPED_TRACE(testing::Message() << size << " bytes of stream " << id);
            EXPECT_GE(send(id, size, true), size);
            ByteArray pes;
            for (const LoopbackReceiver::Packet& packet : receiver.packets())
                if (packet.pid == id) {
                    EXPECT_EQ(packet.isFirst, pes.empty());
                    EXPECT_EQ(packet.continuity, continuity[id]++ % 16);
                    pes.append(packet.content);
                }
            ASSERT_GT(pes.size(), 8);
            // The ninth byte tells how many header bytes follow it.
            const std::size_t header = 9 + pes[8];
            ASSERT_EQ(pes.size(), header + size);
            // The length excludes the first 6 bytes. If it doesn't fit into 16 bits, 0 stands for
            // an unspecified length.
            EXPECT_EQ(pes[4] << 8 | pes[5], pes.size() - 6 > 65535 ? 0 : pes.size() - 6);
            for (int i = 0; i < size; ++i)
                ASSERT_EQ(pes[header + i], std::uint8_t(i)) << i;
        }
    EXPECT_EQ(send(101, 200'001), 0);
    EXPECT_EQ(send(101, 0), 0);
    EXPECT_EQ(send(102, 10), 0);
}

TEST_F(Multiplexer, UpdatesTheProgramMapWhenAStreamIsAdded) {
    multiplexer.addProgramStream(201, video, 640, 480);
    // Consumes the tables without the second stream, so that the next call returns the updated
    // ones.
    tables(201);
    multiplexer.addProgramStream(299, metadata, 0, 0);
    const auto packets = tables(201);
    ASSERT_EQ(packets.size(), 2);
    const std::uint8_t* map = packets.at(200).at(0).data();
    EXPECT_EQ(hex(map, 5), "47 40 C8 12 00 ");
    EXPECT_EQ(hex(map + 5, 49),
              "02 B0 2D 03 EA C5 00 00 E0 C9 F0 00 1B 00 C9 F0 00 15 01 2B F0 16 "
              "26 09 01 02 FF 4B 4C 56 41 00 0F 27 09 C0 01 E0 C0 00 10 C0 00 00 34 11 63 B9 FF ");
}

TEST_F(Multiplexer, IncrementsTheTableVersionWhenAProgramIsAdded) {
    multiplexer.addProgramStream(99, metadata, 0, 0);
    EXPECT_EQ(hex(tables(99).at(0).at(0).data() + 5, 12), "00 B0 0D 10 04 C1 00 00 03 E8 FF FE ");
    multiplexer.addProgramStream(401, video, 640, 480);
    // The version is stored above the lowest bit, so one step turns C1 into C3. Sending the same
    // table again, as below, must keep C3.
    EXPECT_EQ(hex(tables(99).at(0).at(0).data() + 5, 21),
              "00 B0 11 10 04 C3 00 00 03 E8 FF FE 03 EC E1 90 10 E7 EF 1C FF ");
    EXPECT_EQ(hex(tables(99).at(0).at(0).data() + 3, 8), "13 00 00 B0 11 10 04 C3 ");
}

/// A table never shares its PID with a stream, or with another table.
TEST_F(Multiplexer, AssignsAUniquePidToEachTable) {
    const auto pids = [this] {
        std::vector<int> found;
        for (const auto& table : tables(99))
            found.push_back(table.first);
        return found;
    };
    multiplexer.addProgramStream(99, metadata, 0, 0);
    multiplexer.addProgramStream(301, video, 640, 480);
    // Program 0 can't use PID 0, which is the association table's, so its map gets the highest
    // valid PID.
    EXPECT_EQ(pids(), std::vector<int>({0, 300, 8190}));
    multiplexer.addProgramStream(300, video, 640, 480);
    // Stream 300 needs the PID of its own program's map, which moves to the next free one below
    // 8190.
    EXPECT_EQ(pids(), std::vector<int>({0, 8189, 8190}));
    multiplexer.addProgramStream(8190, metadata, 0, 0);
    // Stream 8190 displaces another map and adds program 81 with its map at 8100.
    EXPECT_EQ(pids(), std::vector<int>({0, 8100, 8188, 8189}));
}

TEST_F(Multiplexer, SplitsLongTablesIntoSeveralPackets) {
    for (int id = 101; id < 140; ++id)
        multiplexer.addProgramStream(id, id < 120 ? metadata : video, 640, 480);
    const auto packets = tables(130);
    const std::vector<ByteArray>& map = packets.at(100);
    ByteArray section;
    for (const ByteArray& packet : map) {
        // The first packet has one more byte before the section, the pointer field.
        const int head = section.empty() ? 5 : 4;
        EXPECT_EQ(packet[1], section.empty() ? 0x40 : 0);
        section.append(packet.data() + head, 188 - head);
    }
    const int length = (section[1] & 0x0F) << 8 | section[2];
    // 13 fixed bytes, 5 for each of the 39 streams and 22 more for each of the 19 metadata streams
    // make 626. With the 3 bytes before the length, 629 bytes don't fit into three packets with
    // 183 + 2 * 184 = 551.
    EXPECT_EQ(length, 13 + 39 * 5 + 19 * 22);
    EXPECT_EQ(map.size(), 4);
    // A checksum over a section that includes its own checksum is 0. The padding after it must be
    // left out.
    EXPECT_EQ(sectionCrc(section.data(), 3 + length), 0);
}
