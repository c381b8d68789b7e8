#include "common/common_qt/frame_to_image.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

using namespace Common;
using namespace CommonQt;

namespace {

const QRgb color = qRgb(0x20, 0x80, 0xE0);

Pixels bytesOf(std::uint32_t value) {
    return {std::uint8_t(value), std::uint8_t(value >> 8), std::uint8_t(value >> 16),
            std::uint8_t(value >> 24)};
}

TEST(FrameToImage, ConvertsColorsWithoutCopyingPixels) {
    const struct {
        VideoFormat format;
        unsigned depth;
        Pixels pixel;
        QRgb expected;
    } cases[] = {
        {VideoFormat::Monochrome, 8, {0x80}, qRgb(0x80, 0x80, 0x80)},
        {VideoFormat::Rgb24, 24, {0x20, 0x80, 0xE0}, color},
        {VideoFormat::Bgr24, 24, {0xE0, 0x80, 0x20}, color},
        {VideoFormat::Rgb32, 32, {0x20, 0x80, 0xE0, 0}, color},
        {VideoFormat::Rgb30, 32, bytesOf(0x20 << 2 | 0x80 << 12 | 0xE0u << 22), color},
    };
    for (const auto& [format, depth, pixel, expected] : cases) {
        SCOPED_TRACE(videoFormatToString(format).c_str());
        // One pixel in each of two rows, followed by padding.
        Pixels pixels(16, 0xFF);
        std::copy(pixel.begin(), pixel.end(), pixels.begin());
        std::copy(pixel.begin(), pixel.end(), pixels.begin() + 8);
        FrameHandle frame = testFrame(format, depth, 1, 8, 2, pixels);

        EXPECT_EQ(convertForDisplay(frame), frame);
        const boost::shared_ptr<QImage> image = frameToImage(frame);
        ASSERT_TRUE(image);
        EXPECT_EQ(image->size(), QSize(1, 2));
        EXPECT_EQ(image->constBits(), frame->getBuffer()->getData());
        frame.reset();
        EXPECT_EQ(image->pixel(0, 1) | 0xFF000000, expected) << "the image keeps the frame";
    }
    EXPECT_FALSE(frameToImage({}));
}

TEST(FrameToImage, ReducesDeepSamplesWithoutChangingTheFrame) {
    for (const VideoFormat format : {VideoFormat::Monochrome, VideoFormat::BayerRggb}) {
        const Pixels pixels = words({2048, 2048});
        const FrameHandle frame = testFrame(format, 12, 2, 4, 1, pixels);
        EXPECT_EQ(frameToImage(frame)->pixel(1, 0), qRgb(128, 128, 128));
        EXPECT_EQ(pixelsOf(frame), pixels);
    }
}

TEST(FrameToImage, UnpacksPackedFrames) {
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 12, 2, 3, 1, {0x00, 0xF8, 0x7F});
    frame->getDataType()->getMutableAttribute(DataType::Attribute::PackType) =
        static_cast<std::uint32_t>(PackType::BitwiseLsb);
    for (const FrameHandle& shown : {frame, convertForDisplay(frame)}) {
        const auto image = frameToImage(shown);
        EXPECT_EQ(qGray(image->pixel(0, 0)), 0x80);
        EXPECT_EQ(qGray(image->pixel(1, 0)), 0x7F);
    }
}

TEST(ConvertForDisplay, ConvertsYuvRgb48AndBayerFrames) {
    const struct {
        VideoFormat format;
        unsigned depth;
        Pixels pixel; // two pixels
        QRgb expected;
    } cases[] = {
        {VideoFormat::Yuv422, 8, {235, 128, 235, 128}, qRgb(255, 255, 255)},
        {VideoFormat::CbYCr422Bt709, 8, {128, 16, 128, 16}, qRgb(0, 0, 0)},
        {VideoFormat::Rgb48, 48, words({0x2020, 0x8080, 0xE0E0, 0x2020, 0x8080, 0xE0E0}), color},
    };
    for (const auto& [format, depth, pixels, expected] : cases) {
        SCOPED_TRACE(videoFormatToString(format).c_str());
        const auto stride = static_cast<unsigned>(pixels.size());
        const FrameHandle frame = testFrame(format, depth, 2, stride, 1, pixels);
        EXPECT_EQ(frameToImage(convertForDisplay(frame))->pixel(1, 0), expected);
        EXPECT_EQ(pixelsOf(frame), pixels);
        EXPECT_THROW(frameToImage(frame), GeneralException);
    }

    // Only red samples are bright.
    Pixels mosaic(16 * 16);
    for (unsigned i = 0; i < mosaic.size(); ++i)
        mosaic[i] = i % 2 == 0 && i / 16 % 2 == 0 ? 200 : 0;
    const FrameHandle bayer = testFrame(VideoFormat::BayerRggb, 8, 16, 16, 16, mosaic);
    EXPECT_EQ(frameToImage(convertForDisplay(bayer))->pixel(8, 8), qRgb(200, 0, 0));
    EXPECT_EQ(frameToImage(bayer)->pixel(8, 8), qRgb(200, 200, 200)) << "the mosaic itself";
}

TEST(FrameToImage, ReportsUnsupportedFormats) {
    const auto frame = [](VideoFormat format, unsigned depth) {
        return testFrame(format, depth, 2, 16, 2, Pixels(64));
    };
    EXPECT_EQ(raisedText([] { convertForDisplay({}); }), "No Video Available");
    EXPECT_EQ(raisedText([&] { convertForDisplay(frame(VideoFormat::Bgr32, 32)); }),
              "\"BGR32 32-bit\" Not Supported");
    EXPECT_EQ(raisedText([&] { convertForDisplay(frame(VideoFormat::Argb, 0)); }), "\"ARGB\" Not Supported");
    EXPECT_EQ(raisedText([&] { frameToImage(frame(VideoFormat::Monochrome, 17)); }),
              "Video format \"Monochrome 17-bit\" is not supported.");
    EXPECT_EQ(raisedText([&] { frameToImage(frame(VideoFormat::Bgr32, 32)); }),
              "Video format \"BGR32\" is not supported.");
}

} // namespace
