/*
 * Exercises a video stream decoder over real UDP sockets. The tests start it on a free port, send
 * it pictures or raw payloads from an encoder, from external programs or through a relay that
 * damages packets, and fetch the results by stream ID. Reception runs alongside the tests, so they
 * send and fetch inside waitFor() until a frame turns up. A stream yields frames only after
 * start() and then setDecoding() for its ID. Decoder calls that fail return false and leave the
 * reason in errorText().
 */
#include "common/misb/misb_decoder.h"
#include "common/misb/misb_encoder.h"
#include "tests/common/misb/loopback_receiver.h"
#include "tests/common/misb/program_data.h"
#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QProcess>

#include <future>
#include <random>

#include <sched.h>

using namespace std::chrono_literals;

namespace {

constexpr int video = 0x1B;
constexpr std::uint64_t someTime = 133722783456789012;

// Decoded pictures have three bytes per pixel even if they are grey, so only colourCode tells the
// kinds apart: 1 for grey, 2 for colour. Without decoding, bytes holds the payload as it was sent
// and width is 0.
struct Picture {
    int width = 0, height = 0, colourCode = 0;
    std::vector<std::uint8_t> bytes{};
    std::uint64_t timestamp = 0;

    /// The color in the middle.
    int red() const { return bytes[bytes.size() / 2 / 3 * 3]; }
    // Dividing by 3 and multiplying again rounds down to the start of a pixel: of 15 bytes, 7
    // becomes 6, so red is byte 6 and blue is byte 8. The picture needs at least one whole pixel.
    int blue() const { return bytes[bytes.size() / 2 / 3 * 3 + 2]; }
};

class MisbDecoder : public testing::Test {
protected:
    bool start(bool decodes = true) { return decoder.start("127.0.0.1", port, "127.0.0.1", 0, decodes); }
    std::string error() { return decoder.errorText().c_str(); }

    /// Returns the oldest picture available.
    std::optional<Picture> take(int id) {
        // Peeking comes first because it tells the size that getFrame() insists on. Frames that
        // arrive in between can't push the peeked one out, so the second call must succeed.
        Picture picture;
        int size = 0;
        bool isFirst = false;
        if (!decoder.peekFrame(id, picture.width, picture.height, picture.colourCode, size, picture.timestamp,
                               isFirst))
            return {};
        picture.bytes.resize(size);
        EXPECT_TRUE(decoder.getFrame(id, picture.width, picture.height, picture.colourCode,
                                     picture.bytes.data(), size, picture.timestamp, isFirst));
        EXPECT_TRUE(isFirst);
        return picture;
    }

    // The settings that start() reads. It is declared before the decoder, so it is set up earlier
    // and outlives it.
    ProgramData data;
    // The temporary receiver lets the system choose a port and closes its socket at the end of
    // this statement. If it stayed open, start() would fail with "Address already in use".
    const int port = LoopbackReceiver().port(); // the port is free again
    MISBDecoder decoder;
};

// Repeats the bytes of one pixel over the whole picture: {5} gives grey, {200, 30, 40} gives
// colour. An empty pixel gives an empty picture, so the remainder is never taken by zero.
std::vector<std::uint8_t> plain(int width, int height, std::vector<std::uint8_t> pixel) {
    std::vector<std::uint8_t> picture(std::size_t(width) * height * pixel.size());
    for (std::size_t i = 0; i < picture.size(); ++i)
        picture[i] = pixel[i % pixel.size()];
    return picture;
}

} // namespace

TEST_F(MisbDecoder, DecodesPicturesSentByTheEncoder) {
    // The last case has odd sizes. The encoder drops the last column and row, so 641 x 481 is
    // shown as 640 x 480.
    const struct {
        int id, width, height;
        std::vector<std::uint8_t> pixel;
        int shownWidth, shownHeight;
    } cases[] = {{101, 640, 480, {5}, 640, 480},
                 {102, 640, 480, {250}, 640, 480},
                 {203, 1000, 600, {200, 30, 40}, 1000, 600},
                 {304, 641, 481, {200, 30, 40}, 640, 480}};
    ASSERT_TRUE(start()) << error();
    MISBEncoder encoder;
    encoder.open("127.0.0.1", 0, "127.0.0.1", port);
    for (const auto& [id, width, height, pixel, shownWidth, shownHeight] : cases) {
        SCOPED_TRACE(id);
        const bool isColour = pixel.size() == 3;
        decoder.setDecoding(id, true);
        encoder.addStream(id, video, true, width, height);
        const std::vector<std::uint8_t> sent = plain(width, height, pixel);
        std::optional<Picture> shown;
        // Sending is part of the condition, so each attempt sends another picture. The assignment
        // keeps the one that ended the wait for the checks below.
        ASSERT_TRUE(waitFor([&] {
            encoder.sendFrame(id, isColour, sent.data(), int(sent.size()), someTime, 23, 30, true, 5000);
            return (shown = take(id)).has_value();
        }));
        EXPECT_EQ(shown->width, shownWidth);
        EXPECT_EQ(shown->height, shownHeight);
        EXPECT_EQ(shown->colourCode, isColour ? 2 : 1);
        EXPECT_EQ(shown->timestamp, someTime);
        EXPECT_EQ(shown->bytes.size(), std::size_t(shownWidth) * shownHeight * 3);
        // Converting colours to YUV and back costs some accuracy, but grey must stay within 1.
        // This also shows that the full brightness range survives: if it were mistaken for the
        // limited range, 5 would become 0 and 250 would become 255.
        EXPECT_NEAR(shown->red(), pixel.front(), isColour ? 4 : 1);
        EXPECT_NEAR(shown->blue(), pixel.back(), isColour ? 4 : 1);
    }
    EXPECT_FALSE(decoder.isHardwareDecoding());
}

/// This includes pictures that arrive in another order than they are shown in.
TEST_F(MisbDecoder, DecodesStreamsSentByOtherPrograms) {
    // The colour 0xC81E28 is red 200, green 30 and blue 40, which the loop below checks. A key
    // frame every 12 pictures lets the decoder join within about half a second. The line is later
    // split at spaces, so no argument may contain one.
    const QString ffmpeg =
        "ffmpeg -loglevel error -re -f lavfi -i color=c=0xC81E28:s=%1x%2:r=25 -pix_fmt yuv420p "
        "-colorspace smpte170m -c:v libx264 -g 12 -bf %3 -f mpegts -mpegts_start_pid 285 "
        "udp://127.0.0.1:%4?pkt_size=1316";
    const QString gstreamer =
        "gst-launch-1.0 -q videotestsrc is-live=true pattern=solid-color "
        "foreground-color=0xFFC81E28 ! video/x-raw,format=I420,colorimetry=bt601,"
        "width=%1,height=%2,framerate=25/1 ! x264enc key-int-max=12 bframes=%3 ! h264parse "
        "! mpegtsmux alignment=7 ! udpsink host=127.0.0.1 port=%4";
    // H.264 codes blocks of 16 x 16 pixels. 1280 x 720 fits them exactly, whereas 1000 x 600 is
    // coded as 1008 x 608 and must be cropped. With two B pictures, the decoding order differs
    // from the display order.
    const struct {
        const QString& command;
        int id, width, height, bPictures;
    } cases[] = {{ffmpeg, 285, 1280, 720, 0},
                 {ffmpeg, 285, 1000, 600, 2},
                 {gstreamer, 65, 1280, 720, 0},
                 {gstreamer, 65, 1000, 600, 2}};
    for (const auto& [command, id, width, height, bPictures] : cases) {
        const QString line = command.arg(width).arg(height).arg(bPictures).arg(port);
        SCOPED_TRACE(line.toStdString());
        ASSERT_TRUE(start()) << error();
        decoder.setDecoding(id, true);
        QProcess sender;
        sender.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        QStringList words = line.split(' ');
        sender.start(words.takeFirst(), words);
        std::uint64_t previous = 0;
        for (int n = 0; n < 15; ++n) {
            std::optional<Picture> shown;
            ASSERT_TRUE(waitFor([&] { return (shown = take(id)).has_value(); })) << n << ": " << error();
            EXPECT_EQ(shown->width, width);
            EXPECT_EQ(shown->height, height);
            EXPECT_EQ(shown->colourCode, 2);
            EXPECT_NEAR(shown->red(), 200, 5);
            EXPECT_NEAR(shown->blue(), 40, 5);
            // Timestamps count units of 100 ns, so a picture at 25 per second lasts 400'000.
            // Skipped pictures give 2 or 3, which is fine, but a wrong order gives a negative
            // number. Converting before subtracting matters, because an unsigned difference would
            // wrap to a huge value and pass.
            if (previous) { // a whole number of pictures later
                const double pictures = (double(shown->timestamp) - double(previous)) / 400'000;
                EXPECT_GT(pictures, 0.9);
                EXPECT_NEAR(pictures, std::round(pictures), 0.001);
            }
            previous = shown->timestamp;
        }
        // The sender must be gone before the next case, which uses the same port.
        sender.kill();
        sender.waitForFinished();
        EXPECT_TRUE(decoder.stop());
    }
}

// Both decoders bind the same port, which works for a multicast group but not for a unicast
// address. They don't decode, so the payload {7, 8} comes back unchanged.
TEST_F(MisbDecoder, ReceivesMulticastStreamsAlongsideOtherDecoders) {
    ASSERT_TRUE(decoder.start("127.0.0.1", port, "239.255.7.9", 0, false)) << error();
    MISBDecoder another;
    ASSERT_TRUE(another.start("127.0.0.1", port, "239.255.7.9", 0, false)) << another.errorText();
    decoder.setDecoding(101, true);
    MISBEncoder encoder;
    encoder.open("127.0.0.1", 0, "239.255.7.9", port);
    encoder.addStream(101, video, false, 0, 0);
    const auto send = [&] {
        const std::uint8_t payload[] = {7, 8};
        encoder.sendFrame(101, false, payload, sizeof payload, someTime, 0, 0, false, 0);
    };
    std::optional<Picture> received;
    ASSERT_TRUE(waitFor([&] {
        send();
        return (received = take(101)).has_value();
    }));
    EXPECT_EQ(received->bytes, std::vector<std::uint8_t>({7, 8}));
    EXPECT_EQ(received->width, 0);
    EXPECT_EQ(received->colourCode, 1);
    EXPECT_EQ(received->timestamp, someTime);

    another.setDecoding(101, true);
    int width, height, colourCode, size = 0;
    std::uint64_t timestamp;
    bool isFirst;
    ASSERT_TRUE(waitFor([&] {
        send();
        return another.peekFrame(101, width, height, colourCode, size, timestamp, isFirst);
    }));
    EXPECT_EQ(size, 2);
    // The buffer size must match the frame exactly. A wrong one is refused, and size is set to the
    // 2 bytes that are needed.
    std::uint8_t bytes[3] = {};
    size = 3;
    EXPECT_FALSE(another.getFrame(101, width, height, colourCode, bytes, size, timestamp, isFirst));
    EXPECT_EQ(another.errorText(), "Unexpected decoded frame size.");
    EXPECT_EQ(size, 2);
}

TEST_F(MisbDecoder, ResumesOnceTheNetworkAdapterIsAvailableAgain) {
    // This thread has its own network, and so have the threads that it starts.
    std::async(std::launch::async, [&] {
        // The command runs in a child process, which inherits the network of this thread.
        const auto run = [](const char* command) { return std::system(command) == 0; };
        // A veth pair has a link only while both ends are up. Deleting ve0 removes ve1 too, so the
        // same command can create both again.
        const auto plugIn = [&] {
            return run("ip link add ve0 type veth peer name ve1 && ip address add 10.78.0.1/24 dev ve0 && "
                       "ip link set ve0 up && ip link set ve1 up");
        };
        // Skipping, like a failed ASSERT, only returns from this lambda. That ends the test,
        // because nothing follows it.
        if (unshare(CLONE_NEWNET) != 0)
            GTEST_SKIP() << "Only root can make a network.";
        ASSERT_TRUE(plugIn());
        ASSERT_TRUE(decoder.start("10.78.0.1", port, "239.255.7.9", 0, false)) << error();
        decoder.setDecoding(101, true);
        MISBEncoder encoder;
        encoder.open("10.78.0.1", 0, "239.255.7.9", port);
        encoder.addStream(101, video, false, 0, 0);
        std::uint8_t payload = 0;
        // Each call sends a new value, so a frame left over from before the adapter was deleted
        // doesn't count as an arrival.
        const auto arrives = [&] {
            ++payload;
            return waitFor([&] {
                encoder.sendFrame(101, false, &payload, 1, someTime, 0, 0, false, 0);
                const std::optional<Picture> received = take(101);
                return received && received->bytes[0] == payload;
            });
        };
        EXPECT_TRUE(arrives());
        ASSERT_TRUE(run("ip link delete ve0"));
        EXPECT_THROW(encoder.sendFrame(101, false, &payload, 1, someTime, 0, 0, false, 0),
                     boost::system::system_error);
        ASSERT_TRUE(plugIn());
        // Neither the decoder was restarted nor the encoder reopened, so both must recover by
        // themselves.
        EXPECT_TRUE(arrives());
    }).get();
}

/// These are the latest three, including the one that a caller has already looked at.
TEST_F(MisbDecoder, KeepsTheLatestFramesAndAnyPeekedFrame) {
    MISBDecodeStream stream("127.0.0.1", port, "127.0.0.1", false);
    // Without peeking, 3, 4 and 5 remain of five frames. Peeking at 1 protects it, so 2 and 3 are
    // dropped instead. The first round takes everything, so the second starts empty.
    for (const bool isTaken : {false, true}) {
        for (std::uint64_t timestamp = 1; timestamp <= 5; ++timestamp) {
            stream.pushFrame(101, {.timestamp = timestamp});
            if (isTaken) {
                EXPECT_EQ(stream.peekFrame(101).timestamp, 1);
            }
        }
        std::vector<std::uint64_t> kept;
        for (int n = 0; n < 3; ++n)
            kept.push_back(stream.takeFrame(101).timestamp);
        EXPECT_EQ(kept, std::vector<std::uint64_t>({isTaken ? 1u : 3u, 4, 5}));
        EXPECT_THROW(stream.peekFrame(101), std::runtime_error);
    }
}

TEST_F(MisbDecoder, ReportsWhyItCannotStart) {
    // Occupies its port during the whole test, for the first case.
    const LoopbackReceiver other;
    // An address that this computer doesn't have fails at different steps: when binding for a
    // unicast destination, but when joining the group for a multicast one.
    const struct {
        const char *bindAddress, *group;
        int port;
        const char* error;
    } cases[] = {
        {"127.0.0.1", "127.0.0.1", other.port(), "Socket not opened. bind: Address already in use"},
        {"192.0.2.1", "127.0.0.1", port, "Socket not opened. bind: Cannot assign requested address"},
        {"192.0.2.1", "239.1.1.1", port, "Socket not opened. set_option: No such device"},
        {"nowhere", "127.0.0.1", port, "Socket not opened. Invalid argument"},
        {"127.0.0.1", "", port, "Socket not opened. Invalid argument"},
        {"127.0.0.1", "127.0.0.1", 65536, "Socket not opened. There is no port 65536."},
    };
    for (const auto& [bindAddress, group, triedPort, text] : cases) {
        EXPECT_FALSE(decoder.start(bindAddress, triedPort, group, 0, 1));
        EXPECT_EQ(error(), text);
    }
    EXPECT_FALSE(decoder.setDecoding(101, true));
    EXPECT_EQ(error(), "Decoder not started.");
    EXPECT_FALSE(take(101));
    EXPECT_EQ(error(), "Decoder not started.");

    // The settings are read at each start, so the same decoder sees the new value. A bad value
    // must leave it stopped, or the next start would fail.
    data.write("[Decoder]\nBitStreamSize=large\n");
    EXPECT_FALSE(start());
    EXPECT_NE(error().find("\"large\" for \"BitStreamSize\""), std::string::npos) << error();
    data.write("[Decoder]\nBitStreamSize=1000\n");
    EXPECT_TRUE(start()) << error();
    EXPECT_FALSE(start());
    EXPECT_EQ(error(), "Decoder already started.");
    EXPECT_FALSE(take(101));
    EXPECT_EQ(error(), "Decoding not enabled for ID \"101\".");
    EXPECT_TRUE(decoder.stop());
    EXPECT_TRUE(decoder.stop());
}

/// The network loses, duplicates, swaps and changes packets, and other programs use it, too. If the test is
/// repeated, the damage is different.
TEST_F(MisbDecoder, RecoversFromLostAndDamagedPackets) {
    // Being static, the generator continues where it was when the test is repeated in one process.
    static std::mt19937 random(1);
    ASSERT_TRUE(start()) << error();
    LoopbackReceiver relay;
    DatagramSender forwarder;
    forwarder.open("127.0.0.1", "127.0.0.1", port);
    MISBEncoder encoder;
    encoder.open("127.0.0.1", 0, "127.0.0.1", relay.port());
    std::vector<std::uint8_t> picture(std::size_t(320) * 240 * 3);
    for (const int id : {101, 205}) {
        encoder.addStream(id, video, true, 320, 240);
        decoder.setDecoding(id, true);
    }

    // Of 30 equally likely numbers, 25 leave the datagram as it is. The others empty it, send it
    // an extra time, overwrite three bytes near the start where the headers are, flip one bit, or
    // replace it with up to 1999 random bytes. It must not be empty at first, because its size is
    // used as a divisor.
    const auto damage = [&](Common::ByteArray& datagram) {
        switch (random() % 30) {
        case 0:
            datagram.clear();
            break;
        case 1:
            forwarder.send(datagram);
            break;
        case 2:
            for (int n = 0; n < 3; ++n)
                datagram[random() % std::min<std::size_t>(datagram.size(), 60)] = std::uint8_t(random());
            break;
        case 3:
            datagram[random() % datagram.size()] ^= 1 << random() % 8;
            break;
        case 4:
            datagram.resize(random() % 2000);
            std::generate(datagram.data(), datagram.data() + datagram.size(), std::ref(random));
            break;
        }
    };
    const auto pass = [&](std::uint64_t timestamp, bool isDamaged) {
        std::generate_n(picture.begin(), 20'000, std::ref(random));
        for (const int id : {101, 205})
            encoder.sendFrame(id, id == 101, picture.data(), int(picture.size()), timestamp, 23, 30, false,
                              5000);
        std::vector<Common::ByteArray> pieces;
        // Cutting at seven transport packets, 1316 bytes, makes each damage hit only a part of a
        // large datagram.
        constexpr std::size_t pieceSize = 7 * 188;
        for (const Common::ByteArray& datagram : relay.datagrams())
            for (std::size_t at = 0; at < datagram.size(); at += pieceSize)
                pieces.emplace_back(datagram.data() + at, std::min(pieceSize, datagram.size() - at));
        if (isDamaged && pieces.size() > 1 && random() % 10 == 0)
            std::swap(pieces[0], pieces[random() % pieces.size()]);
        for (Common::ByteArray& piece : pieces) {
            if (isDamaged)
                damage(piece);
            forwarder.send(piece);
        }
    };
    const auto end = std::chrono::steady_clock::now() + 2s;
    while (std::chrono::steady_clock::now() < end) {
        // The results are ignored, because any of these pictures may be lost. Only timestamp 2
        // below proves that a picture was sent after the damage ended.
        pass(1, true);
        take(101);
        take(205);
    }
    for (const int id : {101, 205})
        EXPECT_TRUE(waitFor([&] {
            // Several passes may be needed: older pictures can still be waiting, and the next key
            // frame can be some 60 pictures away.
            pass(2, false);
            const std::optional<Picture> shown = take(id);
            return shown && shown->timestamp == 2;
        }));

    // Nothing is sent any more, so stopping must not depend on another packet arriving.
    const auto stopped = std::chrono::steady_clock::now();
    decoder.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, 1s);
}
