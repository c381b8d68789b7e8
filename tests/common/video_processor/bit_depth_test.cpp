/*
 * Checks the functions that change the number of bits per sample or the order of the color
 * channels. Shifting works in place and returns the same frame, while the conversions to 8 or 16
 * bits and the swap of red and blue deliver new frames. Expected pixels are written out by hand,
 * computed with a formula, or built from two simpler functions that are tested on their own. Rows
 * have padding in many cases, to show that it is neither converted nor copied into packed results.
 * Conversions with vectorized variants are repeated on each instruction set.
 */
#include "common/video_processor/bit_depth.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

using namespace Common;
using namespace Common::VideoProcessor;

namespace {

/// Returns the values from 0 to 65535, with a byte of padding after every 256th.
Pixels everyWord() {
    // Each group of 256 values takes 512 bytes plus the padding, so the result fits a frame of 256
    // x 256 with a stride of 513. The low byte comes first.
    Pixels pixels;
    for (unsigned value = 0; value < 65536; ++value) {
        pixels.push_back(static_cast<std::uint8_t>(value));
        pixels.push_back(static_cast<std::uint8_t>(value >> 8));
        if (value % 256 == 255)
            pixels.push_back(99);
    }
    return pixels;
}

} // namespace

TEST(BitDepth, ShiftsTheSamplesOfEachFormatInPlace) {
    // Positive counts shift right and negative ones left. Bits that leave the sample are lost, as
    // when 0x86 becomes 12 in RGB24, and a shift by -100 leaves zeros. The 24-bit Monochrome
    // samples occupy four bytes and keep their sign: 0x80000000 becomes 0xFF800000. RGB24 with a
    // depth of 16 matches no layout and stays as it is.
    const struct {
        VideoFormat format;
        unsigned depth, width;
        int bits;
        Pixels before, after;
    } cases[] = {
        {VideoFormat::Monochrome, 16, 1, 4, {0xFF, 0x0F}, {0xFF, 0x00}},
        {VideoFormat::Monochrome, 12, 1, -4, {0xFF, 0x0F}, {0xF0, 0xFF}},
        {VideoFormat::Monochrome, 12, 1, 0, {0xFF, 0x0F}, {0xFF, 0x0F}},
        {VideoFormat::Monochrome, 16, 1, -100, {0xFF, 0x0F}, {0, 0}},
        {VideoFormat::BayerGrbg, 8, 3, 1, {0x81, 0xFF, 2}, {0x40, 0x7F, 1}},
        {VideoFormat::Monochrome, 24, 1, 8, {0, 0, 0, 0x80}, {0, 0, 0x80, 0xFF}},
        {VideoFormat::Rgb24, 24, 2, -1, {1, 2, 3, 4, 5, 0x86}, {2, 4, 6, 8, 10, 12}},
        {VideoFormat::Bgr32, 32, 1, 1, {2, 4, 6, 8}, {1, 2, 3, 4}},
        {VideoFormat::Rgb48, 48, 1, 8, {1, 2, 3, 4, 5, 6}, {2, 0, 4, 0, 6, 0}},
        {VideoFormat::Yuv422, 10, 1, -6, {0xFF, 3, 1, 0}, {0xC0, 0xFF, 0x40, 0}},
        {VideoFormat::Rgb24, 16, 1, 1, {2, 2, 2}, {2, 2, 2}},
    };
    for (const auto& [format, depth, width, bits, before, after] : cases) {
        SCOPED_TRACE(testing::Message() << "format " << int(format) << ", shift " << bits);
        const auto stride = static_cast<unsigned>(before.size());
        const FrameHandle frame = testFrame(format, depth, width, stride, 1, before);
        // The handle itself is compared, because the shift must not create another frame.
        EXPECT_EQ(shiftSamples(frame, bits), frame);
        EXPECT_EQ(pixelsOf(frame), after);
    }
}

TEST(BitDepth, Scales16BitSamplesTo8Bits) {
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 16, 256, 513, 256, everyWord());
    onEveryTarget([&] {
        const Pixels result = pixelsOf(convertTo8Bit(frame));
        ASSERT_EQ(result.size(), 65536u);
        // Subtracting value / 256 keeps the rounded result within a byte: 65535 gives 65408 >> 8 =
        // 255, while adding 128 alone would give 256. At the low end, 127 becomes 0 and 128
        // becomes 1.
        for (unsigned value = 0; value < 65536; ++value)
            ASSERT_EQ(result[value], (value - value / 256 + 128) >> 8) << value;
    });
}

TEST(BitDepth, ReducesLikeShiftingAndScalingButInANewFrame) {
    onEveryTarget([&] {
        for (const unsigned width : testWidths)
            for (const unsigned depth : {9u, 12u, 16u}) {
                SCOPED_TRACE(testing::Message() << width << " pixels of " << depth << " bits");
                // The stride is odd, so the second row starts at an odd offset and its 16-bit
                // samples are not aligned.
                const Pixels pixels = noise(3 * (2 * width + 1));
                const FrameHandle frame =
                    testFrame(VideoFormat::BayerRggb, depth, width, 2 * width + 1, 3, pixels);
                const FrameHandle result = reduceTo8Bit(frame);
                EXPECT_EQ(pixelsOf(frame), pixels);

                // Shifting changes its frame, so it gets a copy. A depth of 12 gives a shift of
                // -4, which moves the samples up to fill 16 bits before they are scaled.
                const FrameHandle copy = frame->clone(defaultAllocator);
                const FrameHandle expected = convertTo8Bit(shiftSamples(copy, int(depth) - 16));
                EXPECT_EQ(pixelsOf(result), pixelsOf(expected));
                // The new rows are packed: the stride equals the width, without the padding of the
                // source.
                EXPECT_TRUE(result->getDataType()->equals(
                    VideoDataType::create(8, width, width, 3, VideoFormat::BayerRggb)));
                EXPECT_EQ(result->getFrameNumber(), 56u);
            }
    });
}

TEST(BitDepth, ScalesSigned32BitSamplesTo8Bits) {
    const FrameHandle frame =
        testFrame(VideoFormat::Monochrome, 24, 3, 12, 1, {0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0x7F, 0, 0, 0, 0x80});
    EXPECT_EQ(pixelsOf(convertTo8Bit(frame)), (Pixels{128, 255, 0}));
}

TEST(BitDepth, RejectsUnsupportedFrames) {
    // Color frames of 24 and 32 bits already have 8 bits per channel, but get another message than
    // Monochrome does. In the last case, two samples of two bytes need 4 bytes and the row has 3.
    const struct {
        VideoFormat format;
        unsigned depth, stride;
        const char* message;
    } cases[] = {
        {VideoFormat::Monochrome, 8, 8, "Frame is already 8-bit."},
        {VideoFormat::Rgb24, 24, 8,
         "Attempted to call function \"ippiScale_8u8u_C3R\" which is not intended to be called."},
        {VideoFormat::Bgr32, 32, 8,
         "Attempted to call function \"ippiScale_8u8u_C4R\" which is not intended to be called."},
        {VideoFormat::Monochrome, 7, 8, "Can't convert Monochrome 7-bit 2x1 to 8 bits."},
        {VideoFormat::Monochrome, 16, 3, "The frame's rows are too short: 3 bytes for 2 pixels of 2."},
    };
    for (const auto& [format, depth, stride, message] : cases)
        EXPECT_EQ(raisedText([&] { convertTo8Bit(testFrame(format, depth, 2, stride, 1, Pixels(8))); }),
                  message);
    EXPECT_EQ(raisedText([] { convertTo8Bit({}); }), "Can't process empty frame.");
    EXPECT_EQ(raisedText([] { shiftSamples({}, 1); }), "Can't process empty frame.");
}

TEST(BitDepth, Converts8BitSamplesTo16Bits) {
    const struct {
        VideoFormat before, after;
        unsigned depth, depthAfter, samples;
    } cases[] = {{VideoFormat::BayerRggb, VideoFormat::BayerRggb, 8, 16, 1},
                 {VideoFormat::Yuv422, VideoFormat::Yuv422, 8, 16, 2},
                 {VideoFormat::Rgb24, VideoFormat::Rgb48, 24, 48, 3},
                 {VideoFormat::Bgr24, VideoFormat::Bgr48, 24, 48, 3}};
    onEveryTarget([&] {
        for (const auto& [before, after, depth, depthAfter, samples] : cases)
            for (const unsigned width : testWidths) {
                SCOPED_TRACE(testing::Message() << width << " pixels of " << videoFormatToString(before));
                const unsigned rowSamples = width * samples, stride = rowSamples + 1;
                const Pixels pixels = noise(2 * stride);
                // By default a sample keeps its value, so 200 stays 200. With FullRange it is
                // multiplied by 257, which maps 255 to 65535 and 0 to 0.
                std::vector<std::uint16_t> kept, stretched;
                for (unsigned i = 0; i < 2 * stride; ++i)
                    if (i % stride != rowSamples)
                        kept.push_back(pixels[i]), stretched.push_back(pixels[i] * 257);
                const FrameHandle frame = testFrame(before, depth, width, stride, 2, pixels);
                const FrameHandle result = convertTo16Bit(frame);
                EXPECT_EQ(pixelsOf(result), words(kept));
                EXPECT_TRUE(result->getDataType()->equals(
                    VideoDataType::create(depthAfter, width, 2 * rowSamples, 2, after)));
                EXPECT_EQ(result->getFrameNumber(), 56u);
                EXPECT_EQ(pixelsOf(convertTo16Bit(frame, Widening::FullRange)), words(stretched));
            }
    });

    const struct {
        VideoFormat format;
        unsigned depth;
        const char* message;
    } unsupported[] = {
        {VideoFormat::Monochrome, 12, "Frame is already 16-bit."},
        {VideoFormat::Monochrome, 32,
         "Attempted to call function \"ippiScale_32s16u_C1R\" which is not intended to be called."},
        {VideoFormat::Rgb48, 48,
         "Attempted to call function \"ippiScale_16u16u_C3R\" which is not intended to be called."},
        {VideoFormat::Rgb32, 32, "Can't convert RGB32 1x1 to 16 bits."},
        {VideoFormat::Monochrome, 7, "Can't convert Monochrome 7-bit 1x1 to 16 bits."},
    };
    for (const auto& [format, depth, message] : unsupported)
        EXPECT_EQ(raisedText([&] { convertTo16Bit(testFrame(format, depth, 1, 8, 1, Pixels(8))); }), message);
    EXPECT_EQ(raisedText([] { convertTo16Bit({}); }), "Can't process empty frame.");
}

TEST(BitDepth, ConvertsRgb48AndBgr48ToRgb24) {
    // Two rows of one pixel, with two bytes of padding.
    const Pixels pixels = words({0, 32768, 65535, 7, 65535, 0, 128, 7});
    const struct {
        VideoFormat format;
        Pixels result;
    } cases[] = {{VideoFormat::Rgb48, {0, 128, 255, 255, 0, 1}},
                 {VideoFormat::Bgr48, {255, 128, 0, 1, 0, 255}}};
    // Either channel order ends up as RGB24, so the BGR pixels come out reversed. The rounding is
    // the same as for single samples: 128 becomes 1.
    for (const auto& [format, expected] : cases) {
        const FrameHandle frame = testFrame(format, 48, 1, 8, 2, pixels);
        const FrameHandle result = convertRgb48ToRgb24(frame);
        EXPECT_EQ(pixelsOf(result), expected);
        EXPECT_EQ(getVideoFormat(result->getDataType()), VideoFormat::Rgb24);
        EXPECT_EQ(getStride(result->getDataType()), 3u);
    }
    // The general conversion keeps the channel order instead, so the same words give BGR24.
    const FrameHandle bgr = convertTo8Bit(testFrame(VideoFormat::Bgr48, 48, 1, 8, 2, pixels));
    EXPECT_EQ(pixelsOf(bgr), (Pixels{0, 128, 255, 255, 0, 1}));
    EXPECT_EQ(getVideoFormat(bgr->getDataType()), VideoFormat::Bgr24);
}

TEST(BitDepth, SwapsRedAndBlueInANewFrame) {
    const FrameHandle bgr24 = testFrame(VideoFormat::Bgr24, 24, 1, 4, 2, {10, 20, 30, 0, 1, 2, 3, 0});
    const FrameHandle rgb24 = swapRedBlue(bgr24);
    // The result keeps the stride of 4, so its second row starts at byte 4. Reading the rows
    // separately leaves the padding out of the comparison.
    const std::uint8_t* pixels = rgb24->getBuffer()->getData();
    EXPECT_EQ(Pixels(pixels, pixels + 3), (Pixels{30, 20, 10}));
    EXPECT_EQ(Pixels(pixels + 4, pixels + 7), (Pixels{3, 2, 1}));
    EXPECT_EQ(getVideoFormat(rgb24->getDataType()), VideoFormat::Rgb24);
    // The conversions above deliver frame number 56, but the swapped frame has number 0.
    EXPECT_EQ(rgb24->getFrameNumber(), 0u);
    EXPECT_EQ(pixelsOf(bgr24), (Pixels{10, 20, 30, 0, 1, 2, 3, 0}));

    // The fourth byte is not a color and keeps its place and value.
    const FrameHandle rgb32 = swapRedBlue(testFrame(VideoFormat::Bgr32, 32, 1, 4, 1, {10, 20, 30, 40}));
    EXPECT_EQ(pixelsOf(rgb32), (Pixels{30, 20, 10, 40}));
    EXPECT_EQ(getVideoFormat(rgb32->getDataType()), VideoFormat::Rgb32);
    // The swap only goes from BGR to RGB, so its own result is not accepted as input.
    EXPECT_EQ(raisedText([&] { swapRedBlue(rgb24); }), "Video format \"RGB24\" is not supported.");
}
