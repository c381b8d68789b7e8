#include "common/video_processor/yuv_422.h"
#include "tests/clip_number.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/virtcam/virtual_camera_test.h"

#include <QImage>

using namespace testing;
using Common::VideoFormat;

namespace {

class VirtualCameraFramesTest : public VirtualCameraTest {
    int m_argc = 0;
    QCoreApplication m_application{m_argc, nullptr};
};

/// Returns some bytes of the frame as hexadecimal numbers.
std::string hex(const Common::FrameHandle& frame, std::size_t offset, int size) {
    if (!frame)
        return "no frame";
    const auto* data = reinterpret_cast<const char*>(frame->getBuffer()->getData(offset));
    return QByteArray(data, size).toHex(' ').toStdString();
}

/// Returns the first byte of each frame, or "-" for a missing frame.
std::string firstBytesOf(StreamingDevice& device, int count) {
    std::string bytes;
    for (int i = 0; i < count; ++i) {
        const Common::FrameHandle frame = device.recordFrame(false);
        bytes += frame ? char(*frame->getBuffer()->getData()) : '-';
    }
    return bytes;
}

TEST_F(VirtualCameraFramesTest, SupportsEveryPixelFormat) {
    AviFile file;
    file.addPicture(QByteArray("\x1E\x14\x0A"));
    const std::string clip = write(file.bytes());
    const struct {
        VideoFormat format;
        unsigned bitDepth, bytesPerPixel;
        const char* pixels;
    } cases[] = {
        {VideoFormat::Monochrome, 8, 1, "14 14"},
        {VideoFormat::Monochrome, 16, 2, "00 14 00 14"},
        {VideoFormat::Bgr24, 24, 3, "1e 14 0a 1e 14 0a"},
        {VideoFormat::Rgb24, 24, 3, "0a 14 1e 0a 14 1e"},
        {VideoFormat::Bgr32, 32, 4, "1e 14 0a 00 1e 14 0a 00"},
        {VideoFormat::Rgb32, 32, 4, "0a 14 1e 00 0a 14 1e 00"},
        {VideoFormat::Monochrome, 0, 2, "43 04 43 04"},
        {VideoFormat::Monochrome, 0, 2, "a3 08 a3 08"},
        {VideoFormat::BayerGbrg, 8, 1, "14 1e"},
        {VideoFormat::Yuv422, 8, 2, "20 85 20 7a"},
        {VideoFormat::Bgr30, 32, 4, "78 40 81 02 78 40 81 02"},
        {VideoFormat::Bgr48, 48, 6, "00 1e 00 14 00 0a 00 1e 00 14 00 0a"},
        {VideoFormat::Monochrome, 0, 8, "00 1e 00 14 00 0a 00 00 00 1e 00 14 00 0a 00 00"},
        {VideoFormat::Monochrome, 64, 8, "00 00 00 00 00 00 00 14 00 00 00 00 00 00 00 14"},
    };
    for (int i = 0; i < int(std::size(cases)); ++i) {
        SCOPED_TRACE(i);
        const auto& [format, bitDepth, bytesPerPixel, pixels] = cases[i];
        CameraConfig config = configFor(clip, i);
        config.bytesPerPixel = 8;
        config.redBits = config.greenBits = config.blueBits = 16;
        config.redStart = 32;
        config.greenStart = 16;
        config.grayBits = 64;
        const DeviceHandle device = open(config);
        EXPECT_EQ(getVideoFormat(device->dataType()), format);
        EXPECT_EQ(getBitDepth(device->dataType()), bitDepth);
        EXPECT_EQ(getStride(device->dataType()), 4 * bytesPerPixel);
        ASSERT_TRUE(device->prepareRecord(false));
        EXPECT_EQ(hex(nextFrame(*device), 0, 2 * bytesPerPixel), pixels);
    }
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(VirtualCameraFramesTest, OmitsChannelsWithZeroBits) {
    AviFile file;
    file.addPicture(QByteArray("\x1E\x14\xFF"));
    CameraConfig config = configFor(write(file.bytes()), 12);
    config.bytesPerPixel = 24;
    config.redBits = config.greenBits = 0;
    config.redStart = 192;
    config.blueBits = 8;
    const DeviceHandle device = open(config);
    ASSERT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(hex(nextFrame(*device), 0, 25), "1e" + QByteArray(" 00").repeated(23).toStdString() + " 1e");
}

TEST_F(VirtualCameraFramesTest, LoopsTheClipWithoutSkippingFrames) {
    const DeviceHandle gray = open(configFor(foxClip(), 0)), color = open(configFor(foxClip()));
    ASSERT_TRUE(gray->prepareRecord(false) && color->prepareRecord(false));
    for (int i = 0; i < 310; ++i) {
        ASSERT_EQ(clipNumber(*nextFrame(*color)), i % 300);
        if (i % 2) {
            ASSERT_EQ(clipNumber(*nextFrame(*gray)), i / 2 % 300);
        }
    }
}

TEST_F(VirtualCameraFramesTest, PreservesTheColorsOfTheClip) {
    QFile file(QString::fromStdString(foxClip()));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray bytes = file.readAll();
    const QImage expected = QImage::fromData(bytes.mid(bytes.indexOf("movi") + 12));
    ASSERT_EQ(expected.size(), QSize(640, 480));
    const DeviceHandle device = open(configFor(foxClip()));
    ASSERT_TRUE(device->prepareRecord(false));
    const Common::FrameHandle frame = nextFrame(*device);
    double difference = 0;
    for (int y = 0; y < 480; ++y) {
        for (int x = 0; x < 640; ++x) {
            const std::uint8_t* pixel = frame->getBuffer()->getData(3 * (640 * y + x));
            const QRgb color = expected.pixel(x, y);
            difference += std::abs(pixel[0] - qBlue(color)) + std::abs(pixel[1] - qGreen(color)) +
                          std::abs(pixel[2] - qRed(color));
        }
    }
    EXPECT_LT(difference / (3 * 640 * 480), 2);
}

TEST_F(VirtualCameraFramesTest, PreservesColorsInYuvFrames) {
    for (const char* color : {"\x01\x01\x01", "\x0C\x0C\x0C", "\x80\x80\x80", "\xF5\xF5\xF5", "\xFF\xFF\xFF",
                              "\x20\x40\xC0", "\xF0\x80\x10", "\x10\xE0\x30"}) {
        AviFile file;
        file.addPicture(color);
        const DeviceHandle device = open(configFor(write(file.bytes()), 9));
        ASSERT_TRUE(device->prepareRecord(false));
        const Common::FrameHandle rgb = Common::VideoProcessor::convertYuvToRgb(nextFrame(*device));
        for (int channel = 0; channel < 3; ++channel)
            EXPECT_NEAR(*rgb->getBuffer()->getData(2 - channel), std::uint8_t(color[channel]), 2)
                << hex(rgb, 0, 3);
    }
}

TEST_F(VirtualCameraFramesTest, DeliversUprightFramesWithoutRowPadding) {
    AviFile file{.width = 321, .height = 2, .pictures = {}};
    ASSERT_EQ(file.stride(), 964);
    file.pictures = {QByteArray(964, 'b') + QByteArray(964, 't')};
    const DeviceHandle device = open(configFor(write(file.bytes())));
    ASSERT_TRUE(device->prepareRecord(false));
    const Common::FrameHandle frame = nextFrame(*device);
    EXPECT_EQ(frame->getBuffer()->getSize(), 2u * 963);
    EXPECT_EQ(hex(frame, 961, 4), "74 74 62 62");
}

TEST_F(VirtualCameraFramesTest, ConvertsIndexedColors) {
    AviFile file{.bitsPerPixel = 8, .pictures = {}};
    file.addPicture(QByteArray("\x02"));
    const std::string grays = write(file.bytes(), "grays.avi");
    file.palette = QByteArray(8, '\x07') + QByteArray("\x1E\x14\x0A\0", 4) + QByteArray(1012, '\0');
    const std::string colors = write(file.bytes(), "colors.avi");
    const struct {
        const std::string& clip;
        int pixelFormat;
        const char* pixels;
    } cases[] = {
        {colors, 0, "14 14 14 14"}, {colors, 1, "00 14 00 14"}, {colors, 2, "1e 14 0a 1e"},
        {colors, 7, "a3 08 a3 08"}, {colors, 8, "14 14 14 14"}, {colors, 9, "20 85 20 7a"},
        {grays, 0, "02 02 02 02"},  {grays, 3, "02 02 02 02"},
    };
    for (const auto& [clip, pixelFormat, pixels] : cases) {
        SCOPED_TRACE(clip + ' ' + std::to_string(pixelFormat));
        const DeviceHandle device = open(configFor(clip, pixelFormat));
        ASSERT_TRUE(device->prepareRecord(false));
        EXPECT_EQ(hex(nextFrame(*device), 0, 4), pixels);
    }
}

TEST_F(VirtualCameraFramesTest, ReportsDamagedFramesAsMissing) {
    AviFile file;
    for (const char* pixel : {"aaa", "bbb", "ccc"})
        file.addPicture(pixel);
    file.pictures[1].chop(4);
    const DeviceHandle device = open(configFor(write(file.bytes())));
    ASSERT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(firstBytesOf(*device, 7), "a-ca-ca");
}

/// When recording programs lose pictures, they leave empty entries in the file.
TEST_F(VirtualCameraFramesTest, RepeatsThePreviousFrameInPlaceOfEmptyOnes) {
    AviFile file;
    for (const char* pixel : {"aaa", "bbb", "ccc"})
        file.addPicture(pixel);
    file.pictures.insert(file.pictures.begin() + 1, {{}, {}});
    const DeviceHandle device = open(configFor(write(file.bytes())));
    ASSERT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(firstBytesOf(*device, 8), "aaabcaaa");
}

} // namespace
