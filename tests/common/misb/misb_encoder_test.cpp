/*
 * Checks what an encoder of video and metadata streams puts on the network. Each test sends
 * pictures or payloads to a receiver on this computer, joins the packets of one PID to a PES
 * packet, and inspects its header, decodes it or lets FFmpeg open the recorded stream as a player
 * would. Streams are added by ID, which is also their PID, and nothing is sent until the encoder
 * is open. A result of 0 from sending means that nothing was sent.
 */
#include "common/misb/misb_encoder.h"
#include "common/misb/nal_units.h"
#include "common/misb/transport_stream.h"
#include "tests/common/misb/loopback_receiver.h"
#include "tests/log_lines.h"

#include <gmock/gmock.h>

#include <QTemporaryFile>

#include <random>
#include <thread>

using Common::ByteArray;

namespace {

constexpr int video = 0x1B;
constexpr std::uint64_t someTime = 133722783456789012;

class MisbEncoder : public testing::Test {
protected:
    // This isn't done in a constructor, because some tests need an encoder that is still closed.
    void open() { encoder.open("127.0.0.1", 0, "127.0.0.1", receiver.port()); }

    int send(int id, const std::vector<std::uint8_t>& picture, bool colour = false, bool intraOnly = false,
             int bitRate = 5000, double frameRate = 29.97) {
        return encoder.sendFrame(id, colour, picture.data(), int(picture.size()), someTime, 23, frameRate,
                                 intraOnly, bitRate);
    }

    /// Returns the PES packet received from a stream, or nothing.
    static ByteArray received(LoopbackReceiver& receiver, int id) {
        // Reading takes everything that has arrived, so packets of other PIDs are lost. Call it
        // once after each picture, or the packets of several pictures are joined. It works for the
        // PID of a table, too.
        ByteArray pes;
        for (const LoopbackReceiver::Packet& packet : receiver.packets())
            if (packet.pid == id)
                pes.append(packet.content);
        return pes;
    }

    LoopbackReceiver receiver;
    MISBEncoder encoder;
};

} // namespace

TEST_F(MisbEncoder, SendsPicturesThatAStandardDecoderCanDecode) {
    open();
    // Grey keeps its value as luma. Red 200 becomes 67 in the limited range of BT.601: 16 + 200 *
    // 65.5 / 255. With BT.709 it would be about 53.
    const struct {
        int id, width, height;
        bool colour;
        int red, luma;
    } cases[] = {
        {101, 640, 480, false, 250, 250}, {312, 1000, 600, true, 200, 67}, {205, 641, 481, true, 200, 67}};
    for (const auto& [id, width, height, colour, red, luma] : cases) {
        SCOPED_TRACE(id);
        std::vector<std::uint8_t> picture(std::size_t(width) * height * (colour ? 3 : 1));
        // The condition covers both operands of the "or": each byte of a grey picture gets the
        // value, but only the first of three in a colour picture.
        for (std::size_t i = 0; i < picture.size(); ++i)
            picture[i] = std::uint8_t(!colour || i % 3 == 0 ? red : 0);
        EXPECT_TRUE(encoder.addStream(id, video, true, width, height));
        EXPECT_GT(send(id, picture, colour), 0);

        const ByteArray pes = received(receiver, id);
        ASSERT_GT(pes.size(), 36);
        // The PES header has 36 bytes, and the last 16 of them are the private data. The H.264
        // stream follows.
        const PesPrivateData data = PesPrivateData::read(pes.data() + 20);
        EXPECT_EQ(data.timestamp, someTime);
        EXPECT_EQ(data.index, id % 100);
        EXPECT_EQ(data.colour, colour);
        // Clearing the lowest bit rounds down to an even number, 641 to 640, as each colour sample
        // covers 2 x 2 pixels.
        EXPECT_EQ(data.width, width & ~1);
        EXPECT_EQ(data.height, height & ~1);
        Common::H264Decoder decoder(1);
        const AVFrame* const shown = decoder.decode(pes.data() + 36, pes.size() - 36);
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->width, data.width);
        EXPECT_EQ(shown->height, data.height);
        EXPECT_EQ(shown->color_range, colour ? AVCOL_RANGE_MPEG : AVCOL_RANGE_JPEG);
        // This is the last pixel of the last row. Rows can be padded, so they are linesize bytes
        // apart and not width.
        EXPECT_NEAR(shown->data[0][shown->linesize[0] * (shown->height - 1) + shown->width - 1], luma, 3);
    }
}

/// This must work for all stream IDs, so the tables must find other PIDs.
TEST_F(MisbEncoder, SendsATransportStreamThatPlayersCanOpen) {
    open();
    const std::vector<std::uint8_t> picture(320 * 240, 100);
    std::vector<std::uint8_t> metadata(40, 7);
    constexpr std::uint8_t key[] = {0x06, 0x0E, 0x2B, 0x34};
    std::ranges::copy(key, metadata.begin());
    // Tables would otherwise use PIDs 300 and 8190, so these two streams force them to move.
    for (const int id : {17, 101, 300, 8190})
        encoder.addStream(id, video, true, 320, 240);
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    for (int round = 0; round < 40; ++round) {
        for (const int id : {17, 101, 300, 8190})
            send(id, picture, false, true);
        // Stream 99 was not added above. The encoder creates metadata streams along with video
        // streams.
        send(99, metadata);
        for (const ByteArray& datagram : receiver.datagrams())
            file.write(reinterpret_cast<const char*>(datagram.data()), qint64(datagram.size()));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    file.close();

    AVFormatContext* opened = nullptr;
    ASSERT_EQ(avformat_open_input(&opened, qPrintable(file.fileName()), nullptr, nullptr), 0);
    // Takes ownership, so the player is also closed if a later ASSERT leaves the test.
    const Common::AvPointer<AVFormatContext> player(opened);
    ASSERT_GE(avformat_find_stream_info(player.get(), nullptr), 0);
    std::map<int, AVCodecID> found;
    for (unsigned n = 0; n < player->nb_streams; ++n) {
        const AVStream& stream = *player->streams[n];
        found[stream.id] = stream.codecpar->codec_id;
        if (stream.codecpar->codec_id == AV_CODEC_ID_H264) {
            EXPECT_EQ(stream.codecpar->width, 320);
        }
    }
    EXPECT_THAT(found, testing::ElementsAre(
                           testing::Pair(17, AV_CODEC_ID_H264), testing::Pair(99, AV_CODEC_ID_SMPTE_KLV),
                           testing::Pair(101, AV_CODEC_ID_H264), testing::Pair(300, AV_CODEC_ID_H264),
                           testing::Pair(8190, AV_CODEC_ID_H264)));
    const Common::AvPointer<AVPacket> packet(av_packet_alloc());
    // Each packet must be released before the next is read. At the end of the file, the ASSERT
    // fails, so a missing metadata stream can't cause an endless loop.
    do {
        av_packet_unref(packet.get());
        ASSERT_EQ(av_read_frame(player.get(), packet.get()), 0);
    } while (player->streams[packet->stream_index]->id != 99);
    EXPECT_EQ(std::vector(packet->data, packet->data + packet->size), metadata);
}

/// Players use the streams in the first tables and don't look for others.
TEST_F(MisbEncoder, ListsStreamsInItsTablesBeforeTheirFirstPicture) {
    open();
    for (const int id : {101, 102})
        encoder.addStream(id, video, false, 320, 240);
    // Only stream 101 sends something, but the program map on PID 100 must already list 102.
    send(101, {7});
    const ByteArray table = received(receiver, 100);
    const std::uint8_t second[] = {video, 0, 102};
    EXPECT_NE(std::search(table.data(), table.data() + table.size(), std::begin(second), std::end(second)),
              table.data() + table.size());
}

TEST_F(MisbEncoder, SendsAKeyFrameEveryTwoSeconds) {
    open();
    encoder.addStream(101, video, true, 320, 240);
    std::string keyFrames;
    for (int n = 0; n < 9; ++n) {
        // At two pictures a second, two seconds are four pictures, so pictures 0, 4 and 8 are key
        // frames. They are recognised by the sequence parameter set that comes with them.
        send(101, std::vector<std::uint8_t>(320 * 240, 100), false, false, 5000, 2);
        const ByteArray pes = received(receiver, 101);
        keyFrames += nalUnit(pes.data(), pes.size(), SequenceParameterSet).empty() ? '-' : 'K';
    }
    EXPECT_EQ(keyFrames, "K---K---K");
}

/// If the multiplexer rejected a large key frame, all pictures up to the next one would be lost.
TEST_F(MisbEncoder, LimitsKeyFramesToTheSizeTheMultiplexerAccepts) {
    open();
    encoder.addStream(101, video, true, 1920, 1080);
    encoder.addStream(102, video, true, 1920, 1080);
    std::mt19937 random(1);
    std::vector<std::uint8_t> noise(1920 * 1080);
    // Noise hardly compresses. Each picture has 2'073'600 bytes, but the multiplexer takes at most
    // 200'000.
    std::generate(noise.begin(), noise.end(), [&] { return std::uint8_t(random()); });
    for (int n = 0; n < 6; ++n) {
        EXPECT_GT(send(101, noise, false, true, 10'000), 0) << n;
        // Stream 102 also switches between key frames only and normal coding with each picture,
        // and its low frame rate leaves more bits for each one.
        EXPECT_GT(send(102, noise, false, n % 2 == 0, 10'000, 1), 0) << n << ", one a second";
        std::rotate(noise.begin(), noise.begin() + 12'345, noise.end());
    }
}

TEST_F(MisbEncoder, AcceptsOnlyValidPidsAsStreamIds) {
    // PIDs have 13 bits. 0 belongs to the association table and 8191 to null packets. 8293 would
    // turn into 101 if the higher bits were just cut off.
    const struct {
        int id;
        bool isTaken;
    } cases[] = {{-1, false}, {0, false}, {1, true}, {8190, true}, {8191, false}, {8293, false}};
    for (const auto& [id, isTaken] : cases)
        EXPECT_EQ(encoder.addStream(id, video, false, 640, 480), isTaken) << id;
    EXPECT_EQ(encoder.makeStreamId(7, 5), 705);
    // IDs have 16 bits, so 70'000 wraps to 70'000 - 65'536 = 4464.
    EXPECT_EQ(encoder.makeStreamId(700, 0), 4464);
}

TEST_F(MisbEncoder, CreatesAMetadataStreamForEachVideoStream) {
    open();
    const std::vector<std::uint8_t> metadata(40, 7);
    encoder.addStream(212, video, false, 640, 480);
    // Adding 212 has also created 188. The fourth byte of a PES packet is its stream ID, which
    // differs for metadata and video.
    for (const auto& [id, streamId] : {std::pair(188, 0xFC), std::pair(212, 0xE0)}) {
        EXPECT_EQ(send(id, metadata), 188);
        EXPECT_EQ(received(receiver, id)[3], streamId);
    }
    EXPECT_EQ(send(99, metadata), 0);
    EXPECT_FALSE(encoder.isHardwareStream(212));
}

TEST_F(MisbEncoder, SendsOnlyToTheDestinationItWasLastOpenedFor) {
    const std::vector<std::uint8_t> payload(40, 7);
    // Streams can be added before opening, and they survive closing and reopening.
    encoder.addStream(101, video, false, 640, 480);
    EXPECT_EQ(send(101, payload), 0);
    open();
    EXPECT_GT(send(101, payload), 0);
    EXPECT_FALSE(received(receiver, 101).empty());
    EXPECT_THROW(open(), boost::system::system_error);

    encoder.close();
    EXPECT_EQ(send(101, payload), 0);
    // A failed attempt must leave the encoder closed, or opening it for the other receiver would
    // throw.
    EXPECT_THROW(encoder.open("127.0.0.1", 0, "nowhere", 8001), boost::system::system_error);
    EXPECT_THROW(encoder.open("::1", 0, "239.1.1.1", 8001), std::bad_cast);
    LoopbackReceiver other;
    encoder.open("127.0.0.1", 0, "127.0.0.1", other.port());
    EXPECT_GT(send(101, payload), 0);
    EXPECT_FALSE(received(other, 101).empty());
    EXPECT_TRUE(received(receiver, 101).empty());
}

TEST_F(MisbEncoder, LogsPicturesAndPayloadsWithInvalidSizes) {
    LogLines log;
    open();
    encoder.addStream(101, video, true, 640, 480);
    encoder.addStream(102, video, false, 640, 480);
    EXPECT_GT(send(101, std::vector<std::uint8_t>(640 * 480)), 0);
    // Drops whatever was logged for the valid picture, so that only the two errors are compared.
    log.take();
    EXPECT_EQ(send(101, std::vector<std::uint8_t>(640 * 480 - 1)), 0);
    EXPECT_EQ(send(102, std::vector<std::uint8_t>(200'001)), 0);
    EXPECT_THAT(log.take(),
                testing::ElementsAre("ERR A picture to be sent has 307199 bytes, but needs 307200.",
                                     "WRN Stream 102 can't send 200001 bytes at once, only 200000."));
}
