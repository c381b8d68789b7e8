#include "common/misb/misb_decoder.h"
#include "common/misb/misb_encoder.h"
#include "tests/common/misb/loopback_receiver.h"
#include "tests/common/misb/program_data.h"
#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QProcess>

#include <random>

using namespace std::chrono_literals;

namespace {

constexpr int video = 0x1B;
constexpr std::uint64_t someTime = 133722783456789012;

struct Picture {
    int width = 0, height = 0, colourCode = 0;
    std::vector<std::uint8_t> bytes{};
    std::uint64_t timestamp = 0;

    /// In the middle.
    int red() const { return bytes[bytes.size() / 2 / 3 * 3]; }
    int blue() const { return bytes[bytes.size() / 2 / 3 * 3 + 2]; }
};

class MisbDecoder : public testing::Test {
protected:
    bool start(bool decodes = true) { return decoder.start("127.0.0.1", port, "127.0.0.1", 0, decodes); }
    std::string error() { return decoder.errorText().c_str(); }

    /// The oldest one that waits.
    std::optional<Picture> take(int id) {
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

    ProgramData data;
    const int port = LoopbackReceiver().port(); // free again
    MISBDecoder decoder;
};

std::vector<std::uint8_t> plain(int width, int height, std::vector<std::uint8_t> pixel) {
    std::vector<std::uint8_t> picture(std::size_t(width) * height * pixel.size());
    for (std::size_t i = 0; i < picture.size(); ++i)
        picture[i] = pixel[i % pixel.size()];
    return picture;
}

} // namespace

TEST_F(MisbDecoder, ShowsWhatIsSent) {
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
        ASSERT_TRUE(waitFor([&] {
            encoder.sendFrame(id, isColour, sent.data(), int(sent.size()), someTime, 23, 30, true, 5000);
            return (shown = take(id)).has_value();
        }));
        EXPECT_EQ(shown->width, shownWidth);
        EXPECT_EQ(shown->height, shownHeight);
        EXPECT_EQ(shown->colourCode, isColour ? 2 : 1);
        EXPECT_EQ(shown->timestamp, someTime);
        EXPECT_EQ(shown->bytes.size(), std::size_t(shownWidth) * shownHeight * 3);
        EXPECT_NEAR(shown->red(), pixel.front(), isColour ? 4 : 1);
        EXPECT_NEAR(shown->blue(), pixel.back(), isColour ? 4 : 1);
    }
    EXPECT_FALSE(decoder.isHardwareDecoding());
}

/// Pictures that come in another order than they are shown in, too.
TEST_F(MisbDecoder, ShowsOtherSendersPictures) {
    const QString ffmpeg =
        "ffmpeg -loglevel error -re -f lavfi -i color=c=0xC81E28:s=%1x%2:r=25 -pix_fmt yuv420p "
        "-colorspace smpte170m -c:v libx264 -g 12 -bf %3 -f mpegts "
        "udp://127.0.0.1:%4?pkt_size=1316";
    const QString gstreamer =
        "gst-launch-1.0 -q videotestsrc is-live=true pattern=solid-color "
        "foreground-color=0xFFC81E28 ! video/x-raw,format=I420,colorimetry=bt601,"
        "width=%1,height=%2,framerate=25/1 ! x264enc key-int-max=12 bframes=%3 ! h264parse "
        "! mpegtsmux alignment=7 ! udpsink host=127.0.0.1 port=%4";
    const struct {
        const QString& command;
        int id, width, height, bPictures;
    } cases[] = {{ffmpeg, 256, 1280, 720, 0},
                 {ffmpeg, 256, 1000, 600, 2},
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
            if (previous) { // whole pictures later
                const double pictures = (double(shown->timestamp) - double(previous)) / 400'000;
                EXPECT_GT(pictures, 0.9);
                EXPECT_NEAR(pictures, std::round(pictures), 0.001);
            }
            previous = shown->timestamp;
        }
        sender.kill();
        sender.waitForFinished();
        EXPECT_TRUE(decoder.stop());
    }
}
