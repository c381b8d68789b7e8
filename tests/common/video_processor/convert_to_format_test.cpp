/*
 * Checks that convertToFormat reorders channels in the given frame itself, but writes a new depth,
 * color model or plane layout to a new frame and leaves the source as it was. The tests build
 * small frames with testFrame, often with padding after the rows. They compare the whole result
 * buffer from pixelsOf, or calculate the expected values again in floating point and allow a small
 * difference. Failed conversions are compared by their error text.
 */
#include "common/video_processor/convert_to_format.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace Common;
using namespace Common::VideoProcessor;

namespace {

// Uses the frame's own stride, so padding is skipped. The product is calculated in 64 bits and
// can't wrap around.
const std::uint8_t* row(const FrameHandle& frame, unsigned y) {
    return frame->getBuffer()->getData(std::uint64_t(y) * getStride(frame->getDataType()));
}

// Limits the expected value to the range of a byte before comparing. The tolerance of 1.5 accepts
// rounding as well as truncation, plus a small error in the weights.
void expectNear(double value, std::uint8_t actual) {
    EXPECT_NEAR(std::clamp(value, 0.0, 255.0), actual, 1.5);
}

} // namespace

TEST(ConvertToFormat, ReturnsTheSameFrameIfTheFormatMatches) {
    // One pixel of 48 bits fills the 6 bytes of the row. The comparison is between handles, so a
    // copy with equal pixels would fail.
    const FrameHandle frame = testFrame(VideoFormat::Rgb48, 48, 1, 6, 1, Pixels(6));
    EXPECT_EQ(convertToFormat(frame, VideoFormat::Rgb48), frame);
}

TEST(ConvertToFormat, ReordersChannelsInPlace) {
    // The 7 at the end of the first two cases is padding and must stay in its place. Samples of 12
    // bits take two bytes, so the last case swaps pairs of bytes: 1, 2, 3, 4 becomes 3, 4, 1, 2.
    const struct {
        VideoFormat from, to;
        unsigned depth, width;
        Pixels before, after;
    } cases[] = {
        {VideoFormat::Rgb24, VideoFormat::Bgr24, 24, 2, {1, 2, 3, 4, 5, 6, 7}, {3, 2, 1, 6, 5, 4, 7}},
        {VideoFormat::YCbCr422Bt601,
         VideoFormat::CbYCr422Bt601,
         8,
         3,
         {1, 2, 3, 4, 5, 6, 7},
         {2, 1, 4, 3, 6, 5, 7}},
        {VideoFormat::YCbCr422Bt601, VideoFormat::CbYCr422Bt601, 12, 1, {1, 2, 3, 4}, {3, 4, 1, 2}},
    };
    for (const auto& [from, to, depth, width, before, after] : cases) {
        const FrameHandle frame =
            testFrame(from, depth, width, static_cast<unsigned>(before.size()), 1, before);
        // The handle stays the same while the data type and the pixels behind it change. The way
        // back therefore starts from the same frame and must restore the bytes, including those of
        // a row with an odd width.
        EXPECT_EQ(convertToFormat(frame, to), frame);
        EXPECT_EQ(getVideoFormat(frame->getDataType()), to);
        EXPECT_EQ(pixelsOf(frame), after);
        convertToFormat(frame, from);
        EXPECT_EQ(pixelsOf(frame), before);
    }
}

TEST(ConvertToFormat, Converts12BitGrayToColorInANewFrame) {
    // Each row has one sample and a padding word of 0xFFFF. The upper 8 of the 12 bits are kept,
    // so 0x0ABC becomes 0xAB in all three channels and 0x0FFF becomes 0xFF.
    const Pixels pixels = words({0x0ABC, 0xFFFF, 0x0FFF, 0xFFFF});
    for (const VideoFormat target : {VideoFormat::Rgb24, VideoFormat::Bgr24}) {
        const FrameHandle frame = testFrame(VideoFormat::Monochrome, 12, 1, 4, 2, pixels);
        const FrameHandle result = convertToFormat(frame, target);
        EXPECT_EQ(pixelsOf(result), (Pixels{0xAB, 0xAB, 0xAB, 0xFF, 0xFF, 0xFF}));
        // The new frame has no padding: one pixel of three bytes gives a stride of 3.
        EXPECT_TRUE(result->getDataType()->equals(VideoDataType::create(24, 1, 3, 2, target)));
        EXPECT_EQ(pixelsOf(frame), pixels);
    }
}

TEST(ConvertToFormat, WeightsEachColorCorrectlyWhenConvertingToGray) {
    // The last two columns are the byte offsets of red and blue within a pixel. Green is at offset
    // 1 in all four formats.
    const struct {
        VideoFormat format;
        unsigned pixelBytes, red, blue;
    } cases[] = {{VideoFormat::Rgb24, 3, 0, 2},
                 {VideoFormat::Bgr24, 3, 2, 0},
                 {VideoFormat::Rgb32, 4, 0, 2},
                 {VideoFormat::Bgr32, 4, 2, 0}};
    onEveryTarget([&] {
        for (const auto& [format, bytes, red, blue] : cases)
            for (const unsigned width : testWidths) {
                // One byte of padding shifts the second row, so code that ignores the stride would
                // read the wrong channels there.
                const unsigned stride = bytes * width + 1;
                const Pixels pixels = noise(2 * stride);
                const FrameHandle gray = convertToFormat(
                    testFrame(format, 8 * bytes, width, stride, 2, pixels), VideoFormat::Monochrome);
                // Stops before the loop could read past the end of a result that is too small. It
                // leaves just the lambda, not the whole test.
                ASSERT_EQ(pixelsOf(gray).size(), 2 * width);
                for (unsigned i = 0; i < 2 * width; ++i) {
                    // The result is packed but the source is not, so the index is split into row
                    // and column. With a width of 3, 3 bytes per pixel and a stride of 10, i = 4
                    // is row 1, column 1, and starts at byte 13.
                    const std::uint8_t* pixel = &pixels[i / width * stride + i % width * bytes];
                    expectNear(0.299 * pixel[red] + 0.587 * pixel[1] + 0.114 * pixel[blue],
                               pixelsOf(gray)[i]);
                }
            }
    });
}

TEST(ConvertToFormat, ConvertsRedToTheExpectedYuv420Values) {
    const Pixels red = {255, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0};
    // Four luma bytes are followed by one U and one V for the whole 2 x 2 block. Luma is 16 +
    // 0.257 * 255 = 81.5, rounded to 82. U lies below the neutral 128 and V far above it, as
    // expected for red.
    const FrameHandle frame = testFrame(VideoFormat::Rgb24, 24, 2, 6, 2, red);
    EXPECT_EQ(pixelsOf(convertToFormat(frame, VideoFormat::Yuv420SemiPlanar)),
              (Pixels{82, 82, 82, 82, 90, 240}));
    EXPECT_EQ(pixelsOf(frame), red);
}

// Uses padding, odd sizes and both directions. All pixels must be in the right position.
TEST(ConvertToFormat, PreservesColorsWhenConvertingToYuv420AndBack) {
    onEveryTarget([] {
        for (const unsigned width : testWidths)
            for (const unsigned height : {1u, 2u, 5u})
                for (const VideoFormat format : {VideoFormat::Rgb24, VideoFormat::Bgr24}) {
                    SCOPED_TRACE(testing::Message()
                                 << width << " x " << height << ", format " << int(format));
                    // Blue is at offset 2 - red, so the same formula works for both channel
                    // orders.
                    const unsigned stride = 3 * width + 2, red = format == VideoFormat::Rgb24 ? 0 : 2;
                    Pixels pixels = noise(stride * height);
                    // Each 2 x 2 block has one color. If the size is odd, the last column and row have the
                    // color of their neighbors.
                    const auto cell = [&](unsigned i, unsigned size) {
                        // For a size of 5, index 4 gives min(2, 1) * 2 = 2, the start of the last
                        // whole block. The inner max keeps a size of 1 from wrapping around below
                        // zero and gives index 0.
                        return std::min(i / 2, std::max(size / 2, 1u) - 1) * 2;
                    };
                    // The top left pixel of a block maps to itself and keeps its noise. The order
                    // in which the other pixels are overwritten therefore doesn't matter.
                    for (unsigned y = 0; y < height; ++y)
                        for (unsigned x = 0; x < width; ++x)
                            std::copy_n(&pixels[cell(y, height) * stride + 3 * cell(x, width)], 3,
                                        &pixels[y * stride + 3 * x]);
                    const FrameHandle frame = testFrame(format, 24, width, stride, height, pixels);
                    const FrameHandle yuv420 = convertToFormat(frame, VideoFormat::Yuv420SemiPlanar);
                    const FrameHandle rgb = convertToFormat(yuv420, format);
                    // The stride covers luma and chroma together, rounded down: a width of 5 gives
                    // 7. It is not the distance between two luma rows, which are packed.
                    EXPECT_EQ(getStride(yuv420->getDataType()), width * 3 / 2);
                    // Chroma has half the width and half the height, rounded down. If either size
                    // is 1, no chroma sample is left and the way back can only give gray.
                    const bool colored = width > 1 && height > 1;
                    for (unsigned y = 0; y < height; ++y)
                        for (unsigned x = 0; x < width; ++x)
                            for (unsigned channel = 0; channel < 3; ++channel) {
                                const std::uint8_t* pixel = &pixels[y * stride + 3 * x];
                                // This is the luma without its offset of 16, stretched back to the
                                // full range. The offset is left out because the way back
                                // subtracts it again.
                                const double gray =
                                    1.164 * (0.257 * pixel[red] + 0.504 * pixel[1] + 0.098 * pixel[2 - red]);
                                ASSERT_NEAR(row(rgb, y)[3 * x + channel], colored ? pixel[channel] : gray, 5)
                                    << x << ", " << y << ", channel " << channel;
                            }
                }
    });
}

TEST(ConvertToFormat, ConvertsPlanarYuv420ToColorAndYuv422) {
    // Two blocks side by side, and an odd column and row.
    const Pixels planes = {100, 101, 102, 103, 104, 110, 111, 112, 113, 114,
                           120, 121, 122, 123, 124, 90,  160, 150, 70};
    Pixels pixels = planes;
    // The planes take 19 bytes, but a stride of 7 and 3 rows need 21. The last two bytes are not
    // part of the picture.
    pixels.resize(7 * 3);
    const FrameHandle frame = testFrame(VideoFormat::Yuv420Planar, 8, 5, 7, 3, pixels);
    // Pixels take turns in carrying U and V. The fifth pixel of a row has no partner and carries U
    // only, so each row ends with 160.
    const FrameHandle packed = convertToFormat(frame, VideoFormat::Yuv422);
    EXPECT_EQ(pixelsOf(packed),
              (Pixels{100, 90,  101, 150, 102, 160, 103, 70,  104, 160, 110, 90,  111, 150, 112,
                      160, 113, 70,  114, 160, 120, 90,  121, 150, 122, 160, 123, 70,  124, 160}));
    EXPECT_TRUE(packed->getDataType()->equals(VideoDataType::create(8, 5, 10, 3, VideoFormat::Yuv422)));

    const FrameHandle bgr = convertToFormat(frame, VideoFormat::Bgr24);
    for (unsigned i = 0; i < 15; ++i) {
        // Unlike the luma made from RGB above, this luma is used without an offset or scale. The
        // first pixel has u = -38 and v = 22, so blue is 100 - 77.2 = 22.8 and red is 100 + 25.1 =
        // 125.1.
        const double u = i % 5 < 2 ? 90 - 128 : 160 - 128, v = i % 5 < 2 ? 150 - 128 : 70 - 128;
        expectNear(planes[i] + 2.032 * u, pixelsOf(bgr)[3 * i]);
        expectNear(planes[i] - 0.394 * u - 0.581 * v, pixelsOf(bgr)[3 * i + 1]);
        expectNear(planes[i] + 1.140 * v, pixelsOf(bgr)[3 * i + 2]);
    }
}

TEST(ConvertToFormat, ConvertsGrayToYuv420AndBack) {
    // The 10-bit samples are stored with the low byte first: 0xFF, 3 is 1023 and becomes 255,
    // while 0, 2 is 512 and becomes 128. The zeros after them are padding.
    const struct {
        unsigned depth, width, stride;
        Pixels pixels, gray;
    } cases[] = {
        {8, 2, 3, {1, 2, 0, 3, 4, 0}, {1, 2, 3, 4}},
        {10, 1, 4, {0xFF, 3, 0, 0, 0, 2, 0, 0}, {255, 128}},
        {8, 3, 3, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
    };
    for (const VideoFormat target : {VideoFormat::Yuv420SemiPlanar, VideoFormat::Yuv420Planar})
        for (const auto& [depth, width, stride, pixels, gray] : cases) {
            const FrameHandle frame = testFrame(VideoFormat::Monochrome, depth, width, stride, 2, pixels);
            const FrameHandle yuv420 = convertToFormat(frame, target);
            EXPECT_TRUE(
                yuv420->getDataType()->equals(VideoDataType::create(8, width, width * 3 / 2, 2, target)));
            Pixels planes = gray;
            // The bytes after the luma must be 128, which means no color. A width of 3 gives 2
            // rows of 4 bytes, so two of them follow the 6 luma bytes. A width of 1 leaves no room
            // for chroma.
            planes.resize(yuv420->getBuffer()->getSize(), 128);
            EXPECT_EQ(pixelsOf(yuv420), planes);

            EXPECT_EQ(pixelsOf(convertToFormat(yuv420, VideoFormat::Monochrome)), gray);
            EXPECT_EQ(pixelsOf(yuv420), planes);
            EXPECT_EQ(pixelsOf(frame), pixels);
        }
}

TEST(ConvertToFormat, KeepsTheBayerMosaicWhenConvertingToMonochrome) {
    // 8-bit mosaics already have one byte per pixel, so the same frame comes back.
    const FrameHandle flat = testFrame(VideoFormat::BayerRggb, 8, 2, 2, 2, {1, 2, 3, 4});
    EXPECT_EQ(convertToFormat(flat, VideoFormat::Monochrome), flat);

    const Pixels pixels = words({0x0ABC, 0, 0, 0x0FFF});
    const FrameHandle deep = testFrame(VideoFormat::BayerRggb, 12, 2, 4, 2, pixels);
    const FrameHandle result = convertToFormat(deep, VideoFormat::Monochrome);
    EXPECT_EQ(pixelsOf(result), (Pixels{0xAB, 0, 0, 0xFF}));
    // The samples shrink to 8 bits, but the format stays Bayer although monochrome was requested.
    // The result can thus still be converted to color later.
    EXPECT_EQ(getVideoFormat(result->getDataType()), VideoFormat::BayerRggb);
    EXPECT_EQ(pixelsOf(deep), pixels);
}

TEST(ConvertToFormat, ConvertsBayerFramesToRgbAndBgr) {
    // Only red is set, so every pixel must be red, in the position that the target format requires.
    const FrameHandle frame = testFrame(VideoFormat::BayerRggb, 8, 4, 4, 4,
                                        {200, 0, 200, 0, 0, 0, 0, 0, 200, 0, 200, 0, 0, 0, 0, 0});
    // The first pixel is a red one in the mosaic, so its value must arrive unchanged. Both
    // conversions start from the same frame and need it to stay a Bayer frame.
    EXPECT_EQ(row(convertToFormat(frame, VideoFormat::Rgb24), 0)[0], 200);
    EXPECT_EQ(row(convertToFormat(frame, VideoFormat::Bgr24), 0)[2], 200);
}

TEST(ConvertToFormat, ErrorsNameTheSourceAndTargetFormats) {
    // A missing frame has an empty format name. The 4 x 4 YUV frame needs 4 * 4 * 3 / 2 = 24
    // bytes, and a row of four RGB24 pixels needs 12. Both sizes must be checked before any pixel
    // is read.
    const struct {
        FrameHandle frame;
        VideoFormat target;
        const char* message;
    } cases[] = {
        {testFrame(VideoFormat::YCbCr422Bt709, 8, 2, 4, 1, Pixels(4)), VideoFormat::Rgb24,
         "Cannot convert from \"YCbCr 4:2:2 [BT.709]\" to \"RGB24\". Conversion not supported."},
        {{}, VideoFormat::Rgb24, "Cannot convert from \"\" to \"RGB24\". Can't process empty frame."},
        {testFrame(VideoFormat::Monochrome, 24, 1, 4, 1, Pixels(4)), VideoFormat::Rgb24,
         "Cannot convert from \"Monochrome\" to \"RGB24\". Conversion not supported."},
        {testFrame(VideoFormat::Yuv420SemiPlanar, 8, 4, 4, 4, Pixels(16)), VideoFormat::Monochrome,
         "Cannot convert from \"YUV 4:2:0 [YV12]\" to \"Monochrome\". The frame has 16 bytes, but its planes "
         "take 24."},
        {testFrame(VideoFormat::Rgb24, 24, 4, 11, 1, Pixels(12)), VideoFormat::Monochrome,
         "Cannot convert from \"RGB24\" to \"Monochrome\". The frame's rows are too short: 11 bytes for 4 "
         "pixels of 3."},
    };
    for (const auto& [frame, target, message] : cases)
        EXPECT_EQ(raisedText([&] { convertToFormat(frame, target); }), message);
    // Both names are empty here, since 99 is a format without a name. Which of the two problems is
    // reported after them is left open.
    EXPECT_THAT(raisedText([] { convertToFormat({}, VideoFormat(99)); }),
                testing::StartsWith("Cannot convert from \"\" to \"\". "));
}
