/*
 * Checks what the webcam driver makes of the pictures from a `SimulatedWebcam`: pixel types,
 * sizes, order, timestamps and recovery from faults. A test usually sets the webcam's modes,
 * pictures and faults first, then opens a device, prepares it and compares the recorded frames. If
 * `isOnDemand` is set, pictures come from explicit `send` calls, which makes the expected number
 * of frames exact. Texts for the user are collected in `messages`, and several tests expect
 * exactly one.
 */
#include "tests/clip_number.h"
#include "tests/supplementary/devicedrivers/dshowcam/webcam_test.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <random>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

using namespace testing;

namespace {

using Bytes = SimulatedWebcam::Bytes;

class WebcamFramesTest : public WebcamTest {
protected:
    /// Makes the webcam send pictures that repeat `pixels`.
    void send(std::uint32_t pixelFormat, const Bytes& pixels) {
        webcam->modes = {{pixelFormat, 64, 48, 100}};
        // Captures a copy of `pixels`, because the webcam calls this after `send` has returned.
        webcam->picture = [pixels](const SimulatedWebcam::Mode& mode, std::uint64_t) {
            Bytes picture;
            // Two bytes per pixel, 6144 in total, are enough for the largest format used here.
            // Formats with one byte per pixel get more than they need.
            while (picture.size() < std::size_t(2) * mode.width * mode.height)
                picture.insert(picture.end(), pixels.begin(), pixels.end());
            return picture;
        };
    }
    static Bytes firstBytes(const Common::FrameHandle& frame, std::size_t count) {
        // An empty result makes the comparison fail, where a null frame would crash. Otherwise,
        // the frame must have at least `count` bytes.
        if (!frame)
            return {};
        const std::uint8_t* const bytes = frame->getBuffer()->getData();
        return {bytes, bytes + count};
    }
};

TEST_F(WebcamFramesTest, ConvertsFramesToEachPixelType) {
    // In YUYV order these are two pixels with the luma values 16 and 235, which stand for black
    // and white in video, and neutral chroma.
    const Bytes blackAndWhite{0x10, 0x80, 0xEB, 0x80};
    // Luma 81 with the chroma values 90 and 240 is pure red in BT.601.
    const Bytes red{81, 90, 81, 240};
    // A row of red and green pixels, followed by a row of green and blue ones
    Bytes orange(2 * 64, 100);
    // Everything starts as green with 100. Even pixels of the first row become red with 200, and
    // odd pixels of the second row blue with 40. Hence the expected BGR pixel is 40, 100, 200.
    for (int x = 0; x < 64; x += 2) {
        orange[x] = 200;
        orange[64 + x + 1] = 40;
    }
    const struct {
        int pixelType;
        const char* description;
        // The size is that of 3072 pixels without padding: 9216 bytes at three bytes per pixel,
        // 12288 at four, 6144 at two and 3072 at one.
        std::uint32_t videoFormat, frameSize;
        std::uint32_t source;
        // Just the start of the frame is compared. In the 12-bit case, the bytes 0x34, 0xF2 are
        // the little-endian number 0xF234. Its upper four bits carry no image data and must be
        // cleared, which leaves 0x34, 0x02.
        Bytes sent, received;
    } cases[] = {
        {0, "BGR24 64x48", 6, 9216, V4L2_PIX_FMT_YUYV, red, {0, 0, 254, 0, 0, 254}},
        {1, "RGB32 64x48", 7, 12288, V4L2_PIX_FMT_YUYV, red, {254, 0, 0}},
        {0,
         "BGR24 64x48",
         6,
         9216,
         V4L2_PIX_FMT_GREY,
         {0, 100, 255},
         {0, 0, 0, 100, 100, 100, 255, 255, 255}},
        {4,
         "CbYCr 4:2:2 [BT.601] 8-bit 64x48",
         10,
         6144,
         V4L2_PIX_FMT_YUYV,
         blackAndWhite,
         {0x80, 0x10, 0x80, 0xEB}},
        {4, "CbYCr 4:2:2 [BT.601] 8-bit 64x48", 10, 6144, V4L2_PIX_FMT_UYVY, blackAndWhite, blackAndWhite},
        {0, "BGR24 64x48", 6, 9216, V4L2_PIX_FMT_SRGGB8, orange, {40, 100, 200, 40, 100, 200}},
        {5, "Monochrome 8-bit 64x48", 0, 3072, V4L2_PIX_FMT_YUYV, blackAndWhite, {0, 255, 0, 255}},
        {5, "Monochrome 8-bit 64x48", 0, 3072, V4L2_PIX_FMT_GREY, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {7, "Monochrome 12-bit 64x48", 0, 6144, V4L2_PIX_FMT_Y12, {0x34, 0xF2}, {0x34, 0x02}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(Message() << each.pixelType << " of " << each.source);
        send(each.source, each.sent);
        const DeviceHandle device = open({.pixelType = each.pixelType});
        EXPECT_EQ(device->dataType()->toString().c_str(), std::string(each.description));
        EXPECT_EQ(device->info().videoFormat, each.videoFormat);
        EXPECT_EQ(device->info().frameSize, each.frameSize);
        ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
        // Colors are rounded during the conversion.
        EXPECT_THAT(firstBytes(device->recordFrame(true), each.received.size()),
                    Pointwise(Truly([](const std::tuple<int, int>& pair) {
                                  // The values are compared as `int`, so the difference can be
                                  // negative before `abs`. 254 passes for 255, while a difference
                                  // of 4 fails. `Pointwise` also requires equal lengths, so an
                                  // empty frame fails.
                                  return std::abs(std::get<0>(pair) - std::get<1>(pair)) < 4;
                              }),
                              each.received));
    }
}

/// The width can be any number. Also, some devices send more rows than announced.
TEST_F(WebcamFramesTest, SupportsAnyFrameSize) {
    constexpr std::pair<int, int> sizes[] = {{800, 600},   {848, 480},   {720, 576}, {352, 288},
                                             {2592, 1944}, {1920, 1080}, {333, 250}, {64, 3}};
    for (const auto& [width, height] : sizes) {
        for (const int pixelType : {0, 4}) {
            SCOPED_TRACE(Message() << width << 'x' << height << ' ' << pixelType);
            webcam->modes = {{V4L2_PIX_FMT_MJPEG, std::uint32_t(width), std::uint32_t(height), 100}};
            webcam->picture = [](const SimulatedWebcam::Mode& mode, std::uint64_t number) {
                // Rounds the height up to a multiple of 16, as JPEG encoders often do: 1080
                // becomes 1088, 250 becomes 256 and 3 becomes 16. The driver has to drop the
                // surplus rows.
                return clipPicture(mode.pixelFormat, mode.width, (mode.height + 15) / 16 * 16, number);
            };
            const DeviceHandle device = open({.timeout = 60'000, .pixelType = pixelType});
            ASSERT_TRUE(device->prepareRecord(true));
            const Common::FrameHandle frame = device->recordFrame(true);
            ASSERT_TRUE(frame);
            // Pixel type 4 takes two bytes per pixel and type 0 takes three, with no padding at
            // the end of a row. For 333x250 that is 166500 and 249750 bytes.
            EXPECT_EQ(frame->getBuffer()->getSize(), (pixelType ? 2u : 3u) * width * height);
        }
    }
}

/// Frame grabbers send two fields, one after the other. Other devices send a smaller picture than announced,
/// or include a thumbnail.
TEST_F(WebcamFramesTest, DeliversTheAnnouncedSizeForUnusualJpegs) {
    const auto jpeg = [](int width, int height, std::uint64_t number) {
        return clipPicture(V4L2_PIX_FMT_MJPEG, width, height, number);
    };
    const std::function<Bytes(std::uint64_t)> compressions[] = {
        [&](std::uint64_t number) {
            // Two JPEGs of 640x240 in one buffer stand for the two fields of a 640x480 picture.
            Bytes picture = jpeg(640, 240, number);
            const Bytes field = picture;
            picture.insert(picture.end(), field.begin(), field.end());
            return picture;
        },
        [&](std::uint64_t number) { return jpeg(320, 240, number); },
        [&](std::uint64_t number) { return jpeg(640, 400, number); },
        [&](std::uint64_t number) {
            Bytes picture = jpeg(320, 240, number), thumbnail = jpeg(32, 24, number);
            // The length field of a JPEG segment counts its own two bytes, but not the marker in
            // front of it. The high byte comes first.
            const auto length = thumbnail.size() + 2;
            const std::uint8_t header[] = {0xff, 0xe1, std::uint8_t(length >> 8), std::uint8_t(length)};
            thumbnail.insert(thumbnail.begin(), std::begin(header), std::end(header));
            // A JPEG starts with a two-byte marker that must stay in front, so the segment goes
            // behind it. A decoder that looks for the next start marker would find the thumbnail
            // instead of the picture.
            picture.insert(picture.begin() + 2, thumbnail.begin(), thumbnail.end());
            return picture;
        },
    };
    for (const auto& compressed : compressions) {
        SCOPED_TRACE(&compressed - compressions);
        const auto other = std::make_shared<SimulatedWebcam>();
        other->modes = {{V4L2_PIX_FMT_MJPEG, 640, 480, 100}};
        other->isOnDemand = true;
        other->picture = [&](const auto&, std::uint64_t number) { return compressed(number); };
        plug(0, other);
        const DeviceHandle device = open({});
        ASSERT_TRUE(device->prepareRecord(false));
        other->send(6);
        // The driver skips the first picture, number 0, so six pictures give the frames 1 to 5.
        // The number is read from the image itself, so a badly decoded picture fails as well.
        for (int number = 1; number < 6; ++number) {
            const Common::FrameHandle frame = device->recordFrame(false);
            ASSERT_TRUE(frame);
            EXPECT_EQ(clipNumber(*frame), number);
        }
    }
}

TEST_F(WebcamFramesTest, ContinuesAfterAFailedTransfer) {
    webcam->isOnDemand = true;
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(false));
    // One picture is skipped at the start, so two are needed for one frame.
    webcam->send(2);
    ASSERT_TRUE(device->recordFrame(false));
    webcam->fail();
    EXPECT_FALSE(device->recordFrame(false));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("A transfer from the device has failed.")));
    // A single picture is enough now. The recording continues without another `prepareRecord`, and
    // nothing is skipped this time.
    webcam->send(1);
    EXPECT_TRUE(device->recordFrame(false));
}

/// FFmpeg reads beyond the end of a picture, where the device's buffer may end.
TEST_F(WebcamFramesTest, DoesNotReadPastTheEndOfDeviceBuffers) {
    const struct {
        int pixelType;
        SimulatedWebcam::Mode mode;
    } cases[] = {{0, {V4L2_PIX_FMT_YUYV, 1224, 1024, 100}},
                 {0, {V4L2_PIX_FMT_SRGGB8, 333, 251, 100}},
                 {4, {V4L2_PIX_FMT_BGR24, 640, 480, 100}},
                 {5, {V4L2_PIX_FMT_BGR24, 640, 480, 100}}};
    for (const auto& [pixelType, mode] : cases) {
        webcam->modes = {mode};
        // The picture has 3,760,128 bytes, more than any mode in the table needs, so that the data
        // can reach up to the end of the device's buffer.
        webcam->picture = [](const auto&, auto) { return Bytes(3 * 1224 * 1024, 90); };
        const DeviceHandle device = open({.pixelType = pixelType});
        ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
        EXPECT_TRUE(device->recordFrame(true));
    }
}

/// The device doesn't report this fault, because it had no free buffer to return as faulty.
TEST_F(WebcamFramesTest, RecoversFromAFailedTransferWithoutFreeBuffers) {
    webcam->isOnDemand = true;
    const DeviceHandle device = open({.timeout = 4000});
    ASSERT_TRUE(device->prepareRecord(false));
    // Occupies all eight buffers of the device, so the failure that follows finds none free. The
    // first picture is skipped, which leaves the seven frames fetched below.
    webcam->send(8);
    webcam->fail();
    for (int i = 0; i < 7; ++i)
        ASSERT_TRUE(device->recordFrame(false));
    // The frames received before the failure come first, then one empty result together with the
    // message.
    EXPECT_FALSE(device->recordFrame(false));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("A transfer from the device has failed.")));
    // The driver has to get the device going again by itself: there is no further `prepareRecord`
    // before these frames.
    for (int i = 0; i < 8; ++i)
        ASSERT_TRUE(device->recordFrame(false));

    // A device that is waiting for a trigger isn't restarted, because that would lose a picture.
    messages.clear();
    // After this picture the device has nothing to send. The silence must be reported as a
    // timeout, not mistaken for another failure.
    webcam->send(1);
    ASSERT_TRUE(device->recordFrame(false));
    EXPECT_FALSE(device->recordFrame(false));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Timeout waiting for a frame")));
}

/// The transfer fails while earlier frames are still being decoded.
TEST_F(WebcamFramesTest, ReportsAFailedTransferWhileDecodingFrames) {
    webcam->modes = {{V4L2_PIX_FMT_MJPEG, 64, 48, 30}};
    webcam->isOnDemand = true;
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(false));
    webcam->send(8);
    ASSERT_TRUE(device->recordFrame(false));
    webcam->fetchError = EIO;
    // How many frames arrive before the error isn't fixed, because some may already be decoded.
    // The loop ends at the first empty frame, or after eight calls.
    for (int i = 0; i < 8 && device->recordFrame(false); ++i) {
    }
    EXPECT_THAT(messages, ElementsAre(HasSubstr("A transfer from the device has failed.")));
    // The error was reported with one empty frame, and the next call has to deliver again.
    EXPECT_TRUE(device->recordFrame(false));
}

TEST_F(WebcamFramesTest, ReportsFramesDroppedDuringARecording) {
    webcam->isOnDemand = true;
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(false));
    // The device has eight buffers.
    webcam->send(12);
    // Of the twelve pictures, eight find a buffer and four are lost. The first is skipped, so
    // seven arrive, and nothing shows the loss yet.
    for (int i = 0; i < 7; ++i)
        ASSERT_TRUE(device->recordFrame(false));
    EXPECT_THAT(messages, IsEmpty());
    // The gap becomes visible with the first picture after it, so the warning is expected only
    // now. The final message gives the total: 12 - 8 = 4.
    webcam->send(1);
    ASSERT_TRUE(device->recordFrame(false));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("At least one frame was dropped")));
    device->endRecord();
    EXPECT_THAT(messages.back(), HasSubstr("Dropped 4 frames."));
}

TEST_F(WebcamFramesTest, UsesCompressionIfTheUsbBandwidthIsTooLow) {
    webcam->modes = {{V4L2_PIX_FMT_YUYV, 64, 48, 30}, {V4L2_PIX_FMT_MJPEG, 64, 48, 30}};
    // Fails just for the uncompressed mode, so the same `prepareRecord` has to go on to MJPEG.
    webcam->startError = [](const SimulatedWebcam::Mode& mode) {
        return mode.pixelFormat == V4L2_PIX_FMT_YUYV ? ENOSPC : 0;
    };
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    EXPECT_TRUE(device->recordFrame(true));
    // Now no mode can start, and the user must learn the reason from the error text.
    webcam->startError = [](auto&) { return ENOSPC; };
    EXPECT_FALSE(device->prepareRecord(true));
    EXPECT_THAT(device->errorString().toStdString(), HasSubstr("The USB bus has no room"));
}

TEST_F(WebcamFramesTest, UsesTheHostsTimeIfTheDeviceUsesAnotherClock) {
    // One device counts from zero, the other uses the time of day. Neither matches the monotonic
    // clock that V4L2 devices usually stamp their buffers with.
    for (const long seconds : {0l, long(time(nullptr))}) {
        webcam->alterBuffer = [seconds](v4l2_buffer& buffer) { buffer.timestamp = {seconds, 0}; };
        const DeviceHandle device = open({});
        ASSERT_TRUE(device->prepareRecord(true));
        const Common::FrameHandle frame = device->recordFrame(true);
        ASSERT_TRUE(frame);
        // Timestamps count 10,000,000 ticks per second, so the limit is ten seconds. Either wrong
        // clock would be off by far more.
        EXPECT_LT(std::abs(Common::Timestamp::now() - frame->getTimestamp()), 100'000'000);
    }
}

TEST_F(WebcamFramesTest, FlipsFramesOnlyIfConfigured) {
    webcam->modes = {{V4L2_PIX_FMT_GREY, 64, 48, 100}};
    // Makes the rows in the device's buffer longer than their 64 pixels. If the driver took them
    // as contiguous, the row numbers would drift.
    webcam->rowPadding = 7;
    webcam->picture = [](const auto&, auto) {
        Bytes picture(64 * 48);
        for (std::size_t i = 0; i < picture.size(); ++i)
            picture[i] = std::uint8_t(i / 64);
        return picture;
    };
    // Each pixel holds the number of its row, so the first and last byte show the orientation: 0
    // and 47 normally, 47 and 0 when flipped.
    for (const auto& [mode, firstRow] :
         {std::pair(DirectShow::FlipMode::Automatic, 0), std::pair(DirectShow::FlipMode::Never, 0),
          std::pair(DirectShow::FlipMode::Always, 47)}) {
        const DeviceHandle device = open({.flipMode = mode, .pixelType = 5});
        ASSERT_TRUE(device->prepareRecord(true));
        const Bytes frame = firstBytes(device->recordFrame(true), 64 * 48);
        // Stops here if no frame arrived, because `front` and `back` need at least one byte.
        ASSERT_EQ(frame.size(), 64u * 48);
        EXPECT_EQ(frame.front(), firstRow);
        EXPECT_EQ(frame.back(), 47 - firstRow);
    }
}

TEST_F(WebcamFramesTest, KeepsFramesUntilTheHostRequestsThem) {
    for (const std::uint32_t pixelFormat : {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG}) {
        SCOPED_TRACE(pixelFormat);
        const auto onDemand = std::make_shared<SimulatedWebcam>();
        onDemand->isOnDemand = true;
        onDemand->modes = {{pixelFormat, 640, 480, 30}};
        plug(0, onDemand);
        const DeviceHandle device = open({});
        ASSERT_TRUE(device->prepareRecord(false));
        Common::FrameHandle previous;
        int next = 0;
        // At 30 pictures per second, a host that is busy for 200 ms has to fetch six of them afterwards.
        for (const int pictures : {7, 1, 8, 2}) {
            // No batch exceeds the eight buffers of the device, so nothing may be dropped.
            onDemand->send(pictures);
            // The very first picture is skipped.
            for (int i = next == 0; i < pictures; ++i) {
                const Common::FrameHandle frame = device->recordFrame(false);
                ASSERT_TRUE(frame) << PrintToString(messages);
                // The batches give the numbers 1 to 6, then 7, then 8 to 15, then 16 and 17.
                // `next` holds how many pictures were sent before the current batch.
                EXPECT_EQ(clipNumber(*frame), next + i);
                if (previous) {
                    // At 30 pictures per second the distance is 333,333 ticks, with a tolerance of
                    // one millisecond. As `previous` is kept between batches, the time must be
                    // that of the picture, not that of the request.
                    EXPECT_NEAR(frame->getTimestamp() - previous->getTimestamp(), 333'333, 10'000);
                }
                previous = frame;
            }
            next += pictures;
        }
        EXPECT_LT(std::abs(Common::Timestamp::now() - previous->getTimestamp()), 100'000'000);
        // The two formats use different values for black and white, but the frames must not.
        const Common::Buffer& pixels = *previous->getBuffer();
        const auto [darkest, brightest] =
            std::minmax_element(pixels.getData(), pixels.getData() + pixels.getSize());
        EXPECT_LT(*darkest, 3);
        EXPECT_GT(*brightest, 252);
    }
}

TEST_F(WebcamFramesTest, SkipsFramesThatAreMostlyZero) {
    // The picture has 3072 pixels, and 80 percent of them are 2457.6. The pair checks both sides
    // of the limit: 2456 zeros still arrive, 2457 don't.
    for (const auto& [zeros, arrives] : {std::pair(2456, true), std::pair(2457, false)}) {
        Bytes picture(64 * 48, 1);
        std::fill_n(picture.begin(), zeros, 0);
        send(V4L2_PIX_FMT_GREY, picture);
        // The short timeout matters for the second picture, where the call waits in vain. That
        // case also causes the one message expected at the end.
        const DeviceHandle device = open({.timeout = 200, .pixelType = 5, .discardsZeros = 1});
        ASSERT_TRUE(device->prepareRecord(true));
        EXPECT_EQ(device->recordFrame(true) != nullptr, arrives);
    }
    EXPECT_THAT(messages, ElementsAre("Camera: Timeout waiting for a frame to be acquired."));
}

TEST_F(WebcamFramesTest, RestartsTheDeviceForEachFrameIfConfigured) {
    const DeviceHandle device = open({.restarts = 1});
    ASSERT_TRUE(device->prepareRecord(true));
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(clipNumber(*device->recordFrame(true)), i == 0);
}

TEST_F(WebcamFramesTest, SurvivesInvalidDataFromTheDevice) {
    // With `--gtest_shuffle`, the damage is different each time.
    std::mt19937 random(UnitTest::GetInstance()->random_seed());
    // Half of the numbers can be anything, the other half stay below 4096 and so look like
    // plausible sizes, which get past simple checks.
    const auto anyNumber = [&random] { return random() % 2 ? random() : random() % 4096; };
    int received = 0;
    for (int round = 0; round < 60; ++round) {
        const std::uint32_t formats[] = {V4L2_PIX_FMT_MJPEG, V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_GREY};
        webcam->modes = {{formats[round % 3], 640, 480, 500}};
        webcam->picture = [&](const SimulatedWebcam::Mode& mode, std::uint64_t number) {
            Bytes picture = clipPicture(mode.pixelFormat, 640, 480, number);
            // Changes up to three bytes, so some pictures stay intact and others are damaged just
            // slightly.
            for (int i = random() % 4; i > 0; --i)
                picture[random() % picture.size()] = std::uint8_t(random());
            if (random() % 3 == 0)
                picture.resize(random() % picture.size());
            return picture;
        };
        webcam->alterFormat = [&](v4l2_format& format) {
            if (random() % 3 == 0)
                format.fmt.pix.bytesperline = anyNumber();
            if (random() % 8 == 0)
                format.fmt.pix.height = anyNumber();
        };
        webcam->alterBuffer = [&](v4l2_buffer& buffer) {
            if (random() % 3 == 0)
                buffer.bytesused = anyNumber();
            if (random() % 8 == 0)
                buffer.flags |= V4L2_BUF_FLAG_ERROR;
        };
        dialogs.onUnexpected(QMessageBox::Ignore);
        // Three formats and six pixel types advance together, so 60 rounds cover six combinations,
        // ten times each, not all eighteen.
        const DeviceHandle device = open({.timeout = 20, .pixelType = round % 6});
        // Refusing a damaged format is a valid answer, so such a round just ends.
        if (!device->prepareRecord(false))
            continue;
        for (int i = 0; i < 4; ++i)
            received += device->recordFrame(false) != nullptr;
    }
    // Up to 240 frames are possible. The minimum makes sure that the driver doesn't pass by
    // rejecting everything.
    EXPECT_GT(received, 30);
}

TEST_F(WebcamFramesTest, SendsATextToTheSerialPortBeforeARecording) {
    // A pseudoterminal replaces the serial port: the driver opens the name from `ptsname`, and the
    // test reads the other end. That name can't be opened before `grantpt` and `unlockpt`.
    const int terminal = posix_openpt(O_RDWR | O_NOCTTY);
    ASSERT_TRUE(terminal >= 0 && grantpt(terminal) == 0 && unlockpt(terminal) == 0);
    const auto received = [terminal] {
        std::string text;
        pollfd wait{terminal, POLLIN, 0};
        char bytes[100];
        // Ends after 50 ms of silence. `poll` also returns at once when the other end is closed,
        // so the check for `POLLIN` prevents an endless loop. A failed read counts as zero bytes.
        while (poll(&wait, 1, 50) > 0 && (wait.revents & POLLIN))
            text.append(bytes, std::max<ssize_t>(read(terminal, bytes, sizeof bytes), 0));
        return text;
    };
    DirectShowConfig config{.sendsText = 1};
    std::strcpy(config.text, "trigger");
    std::strcpy(config.port, ptsname(terminal));
    DeviceHandle device = open(config);
    EXPECT_TRUE(device->hasFlag()) << "The host goes on without preparing the camera for the recording.";
    ASSERT_TRUE(device->prepareRecord(true));
    // No text may be sent here, as the argument `true` doesn't start a recording. Reading also
    // empties the terminal, so each later check sees just the new text.
    EXPECT_EQ(received(), "");
    ASSERT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(received(), "trigger\r\n");
    // After a format change, the host prepares the camera twice.
    webcam->changeSignal({V4L2_PIX_FMT_YUYV, 320, 240, 30});
    // The first call fails because the signal has changed, the second succeeds. Together they may
    // send the text just once, or the external device would be triggered twice.
    EXPECT_FALSE(device->prepareRecord(false));
    EXPECT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(received(), "trigger\r\n");
    unplug(0);
    EXPECT_FALSE(device->prepareRecord(false));
    EXPECT_EQ(received(), "trigger\r\n") << "The text is sent even without the camera.";
    plug(0, webcam);
    close(terminal);
    device.reset();

    // If the port is one of the user's files, it stays unchanged, and the recording starts regardless.
    char file[] = "/tmp/ostrel_portXXXXXX";
    // `mkstemp` creates the file and writes its name over the X characters, so `file` must be a
    // modifiable array. The descriptor isn't needed.
    close(mkstemp(file));
    std::strcpy(config.port, file);
    EXPECT_TRUE(open(config)->prepareRecord(false));
    EXPECT_TRUE(std::any_of(messages.begin(), messages.end(), [&](const std::string& message) {
        return message.find(std::string("Unable to open ") + file) != std::string::npos;
    })) << "The user waits for a device that has heard nothing.";
    std::string content(10, '\0');
    const int descriptor = ::open(file, O_RDONLY);
    // A result of 0 means the end of the file, so nothing was written. A file that can't be opened
    // gives -1 and fails as well.
    EXPECT_EQ(read(descriptor, content.data(), content.size()), 0);
    close(descriptor);
    unlink(file);
}

} // namespace
