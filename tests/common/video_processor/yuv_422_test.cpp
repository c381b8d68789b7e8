/*
 * Checks the conversions of 4:2:2 frames to RGB and monochrome, the swap of their byte order and
 * the stretching of video range. For 8-bit RGB, random rows go through the conversion and then
 * through `expectColors`, which computes each pixel in floating point and lets `expectColor` judge
 * it with a small tolerance. Deeper samples are compared with the 8-bit result or with literal
 * values. Most frames have padding after each row or an odd width, where mistakes in strides and
 * shared chroma would show.
 */
#include "common/video_processor/yuv_422.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

#include <cmath>

using namespace Common;
using namespace Common::VideoProcessor;

namespace {

// Describes how the expected colors are computed. With Cb and Cr as their bytes minus 128, gray is
// scale x (luma - offset), red adds redCr x Cr, blue adds blueCb x Cb, and green subtracts both of
// its products. `chromaFirst` also serves as the index of the first luma byte.
struct Yuv {
    VideoFormat format;
    bool chromaFirst;
    double scale, offset, redCr, greenCr, greenCb, blueCb;
};
// Formats with the same matrix come in pairs that differ only in their byte order. An offset of 0
// also tells `expectColor` that the result of the matrix is stretched afterwards, so it isn't just
// a number in the formula.
constexpr Yuv formats[] = {
    {VideoFormat::YCbCr422Bt601, false, 1.164, 16, 1.596, 0.813, 0.392, 2.017},
    {VideoFormat::CbYCr422Bt601, true, 1.164, 16, 1.596, 0.813, 0.392, 2.017},
    {VideoFormat::YCbCr422Bt709, false, 1, 0, 1.540, 0.459, 0.183, 1.816},
    {VideoFormat::CbYCr422Bt709, true, 1, 0, 1.540, 0.459, 0.183, 1.816},
    {VideoFormat::Yuv422, false, 1, 0, 1.140, 0.581, 0.394, 2.032},
    {VideoFormat::Uyv422, true, 1, 0, 1.140, 0.581, 0.394, 2.032},
};

// Maps 16..235 to 0..255 and rounds to the nearest value; anything outside is clamped. So 17 gives
// 1.16 and becomes 1, and 125 gives 126.9 and becomes 127.
int expanded(int value) {
    return value < 16 ? 0 : value > 234 ? 255 : int((value - 16) * 255 / 219.0 + 0.5);
}

/// The result of the matrix may be off by one. Except for BT.601, it is then stretched.
void expectColor(const Yuv& yuv, double value, std::uint8_t actual) {
    const int rounded = std::clamp(int(std::lround(value)), 0, 255);
    // The tolerance has to be applied before the stretching, which can widen it. As `expanded`
    // never decreases, the stretched limits enclose all permitted results: for 125, the limits 124
    // and 126 become 126 and 128.
    const int minValue = std::max(rounded - 1, 0), maxValue = std::min(rounded + 1, 255);
    EXPECT_GE(actual, yuv.offset ? minValue : expanded(minValue));
    EXPECT_LE(actual, yuv.offset ? maxValue : expanded(maxValue));
}

void expectColors(const Yuv& yuv, const Pixels& row, unsigned width, const std::uint8_t* rgb) {
    for (unsigned x = 0; x < width; ++x) {
        // If the width is odd, the last pixel uses its neighbor's chroma.
        const unsigned pair = 4 * (x / 2 - (x % 2 == 0 && x + 1 == width && x > 0 ? 1 : 0));
        // Two pixels share four bytes with one Cb and one Cr. At a width of 3, the third pixel has
        // only half of such a group, so it goes back to the group at byte 0.
        const double luma = row[2 * x + yuv.chromaFirst];
        const double cb = width == 1 ? 0 : row[pair + !yuv.chromaFirst] - 128;
        // A single pixel has a row of two bytes, so a Cr at index 2 or 3 would be beyond its end.
        // Its color is then plain gray.
        const double cr = width == 1 ? 0 : row[pair + !yuv.chromaFirst + 2] - 128;
        const double gray = yuv.scale * (luma - yuv.offset);
        SCOPED_TRACE(testing::Message() << "pixel " << x << " of " << width);
        expectColor(yuv, gray + yuv.redCr * cr, rgb[3 * x]);
        expectColor(yuv, gray - yuv.greenCr * cr - yuv.greenCb * cb, rgb[3 * x + 1]);
        expectColor(yuv, gray + yuv.blueCb * cb, rgb[3 * x + 2]);
    }
}

} // namespace

TEST(Yuv422, ConvertsToFullRangeRgbWithTheMatrixOfEachFormat) {
    onEveryTarget([] {
        for (const Yuv& yuv : formats)
            for (const unsigned width : testWidths) {
                SCOPED_TRACE(testing::Message() << "format " << int(yuv.format));
                // Each row is followed by three bytes of padding. The result must have none, hence
                // its size of exactly 3 bytes per pixel below.
                const Pixels pixels = noise(2 * (2 * width + 3));
                const FrameHandle frame = testFrame(yuv.format, 8, width, 2 * width + 3, 2, pixels);
                const FrameHandle rgb = convertYuvToRgb(frame);
                ASSERT_EQ(pixelsOf(rgb).size(), 2 * 3 * width);
                for (unsigned y = 0; y < 2; ++y)
                    expectColors(
                        yuv, Pixels(&pixels[y * (2 * width + 3)], &pixels[y * (2 * width + 3)] + 2 * width),
                        width, rgb->getBuffer()->getData(y * 3 * width));
                EXPECT_EQ(pixelsOf(frame), pixels);
                EXPECT_EQ(getVideoFormat(rgb->getDataType()), VideoFormat::Rgb24);
                EXPECT_EQ(rgb->getFrameNumber(), 56u);
            }
    });
}

TEST(Yuv422, ConvertsGrayLevelsExactly) {
    // Chroma of 128 is neutral, so only the luma counts: 126 gives 1.164 x 110 = 128.04, and 0
    // gives a negative value that must be clamped. Unlike in `expectColor`, no deviation is
    // accepted.
    const FrameHandle frame =
        testFrame(VideoFormat::YCbCr422Bt601, 8, 4, 8, 1, {16, 128, 235, 128, 126, 128, 0, 128});
    EXPECT_EQ(pixelsOf(convertYuvToRgb(frame)), (Pixels{0, 0, 0, 255, 255, 255, 128, 128, 128, 0, 0, 0}));
}

TEST(Yuv422, ConvertsDeepSamplesByTheirUpper8Bits) {
    for (const Yuv& yuv : formats) {
        const Pixels shallow = noise(2 * 2 * 33);
        std::vector<std::uint16_t> deep(shallow.begin(), shallow.end());
        // Fills the lower 4 bits with a copy of the upper ones, so 0xAB becomes 0xABA. If the
        // conversion rounded to 8 bits instead of cutting the rest off, this sample would count as
        // 0xAC and the results would differ.
        for (std::uint16_t& sample : deep)
            sample = static_cast<std::uint16_t>(sample << 4 | sample >> 4);
        const FrameHandle frame8 = testFrame(yuv.format, 8, 33, 66, 2, shallow);
        const FrameHandle frame12 = testFrame(yuv.format, 12, 33, 132, 2, words(deep));
        EXPECT_EQ(pixelsOf(convertYuvToRgb(frame12)), pixelsOf(convertYuvToRgb(frame8)));
        EXPECT_EQ(pixelsOf(convertYuvToMonochrome(frame12)), pixelsOf(convertYuvToMonochrome(frame8)));
    }
}

TEST(Yuv422, KeepsThePrecisionOfDeepSamplesInRgb48) {
    // Fractions are dropped. In the first case, Cb is 100 and Cr is -98, which gives 849.08,
    // 1026.68 and 1181.6. From 10 to 16 bits, this happens before the shift: 1.164 x 876 = 1019.66
    // becomes 1019, and x 64 that is 65216. The last case shows that samples deeper than
    // `targetBits` aren't reduced.
    const struct {
        VideoFormat format;
        unsigned depth, targetBits;
        std::vector<std::uint16_t> pixels, colors;
    } cases[] = {
        {VideoFormat::YCbCr422Bt709, 12, 12, {1000, 2148, 1000, 1950}, {849, 1026, 1181, 849, 1026, 1181}},
        {VideoFormat::CbYCr422Bt709, 12, 12, {2148, 1000, 1950, 1000}, {849, 1026, 1181, 849, 1026, 1181}},
        {VideoFormat::YCbCr422Bt601, 10, 10, {64, 512, 940, 512}, {0, 0, 0, 1019, 1019, 1019}},
        {VideoFormat::YCbCr422Bt601, 10, 16, {64, 512, 940, 512}, {0, 0, 0, 65216, 65216, 65216}},
        // 1.164 x (1256 - 256), x 16.
        {VideoFormat::YCbCr422Bt601, 12, 16, {1256, 2048, 0, 2048}, {18624, 18624, 18624, 0, 0, 0}},
        // x 16, from 4096..60160 to 0..65535.
        {VideoFormat::YCbCr422Bt709, 12, 16, {1256, 2048, 0, 2048}, {18703, 18703, 18703, 0, 0, 0}},
        // If the width is odd, the last pixel uses its neighbor's chroma. A single pixel has none.
        {VideoFormat::Yuv422,
         12,
         12,
         {900, 2148, 900, 1948, 1000, 0},
         {786, 918, 1103, 786, 918, 1103, 886, 1018, 1203}},
        {VideoFormat::Uyv422, 12, 12, {0, 1000}, {1000, 1000, 1000}},
        {VideoFormat::Yuv422, 16, 12, {40000, 32768}, {40000, 40000, 40000}},
    };
    for (const auto& [format, depth, targetBits, pixels, colors] : cases) {
        SCOPED_TRACE(testing::Message() << videoFormatToString(format) << " to " << targetBits << " bits");
        const unsigned width = pixels.size() / 2;
        const FrameHandle frame = testFrame(format, depth, width, 4 * width, 1, words(pixels));
        const FrameHandle result = convertYuvToRgb48(frame, targetBits);
        EXPECT_EQ(pixelsOf(result), words(colors));
        EXPECT_TRUE(result->getDataType()->equals(
            VideoDataType::create(48, width, 6 * width, 1, VideoFormat::Rgb48)));
    }

    // Samples of 8 bits are stretched even if the target has 8 bits, so 235 becomes 255. With 16
    // bits, white must reach 65535, which 255 x 256 = 65280 would miss.
    const FrameHandle white = testFrame(VideoFormat::Yuv422, 8, 1, 2, 1, {235, 128});
    EXPECT_EQ(pixelsOf(convertYuvToRgb48(white, 8)), words({255, 255, 255}));
    EXPECT_EQ(pixelsOf(convertYuvToRgb48(white, 16)), words({65535, 65535, 65535}));
    // The text differs slightly from that of `convertYuvToRgb`, which has no "is".
    EXPECT_EQ(raisedText([] {
                  convertYuvToRgb48(testFrame(VideoFormat::Monochrome, 12, 1, 2, 1, {0, 0}), 16);
              }),
              "Frame is not in YUV format.");
}

TEST(Yuv422, UsesOnlyTheLumaForMonochrome) {
    onEveryTarget([] {
        for (const Yuv& yuv : formats)
            for (const unsigned width : testWidths) {
                const Pixels pixels = noise(2 * width + 1);
                const FrameHandle gray =
                    convertYuvToMonochrome(testFrame(yuv.format, 8, width, 2 * width + 1, 1, pixels));
                // The luma is copied as it is. Even the formats that are stretched in RGB keep
                // their range here.
                Pixels expected;
                for (unsigned x = 0; x < width; ++x)
                    expected.push_back(pixels[2 * x + yuv.chromaFirst]);
                EXPECT_EQ(pixelsOf(gray), expected) << "format " << int(yuv.format);
                EXPECT_TRUE(gray->getDataType()->equals(
                    VideoDataType::create(8, width, width, 1, VideoFormat::Monochrome)));
            }
    });
}

TEST(Yuv422, SwapsLumaAndChromaInANewFrame) {
    const FrameHandle frame =
        testFrame(VideoFormat::YCbCr422Bt601, 8, 2, 5, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    // The fifth byte of each row is padding and stays in its place. The data type stays the same
    // too, so it doesn't reflect the new order.
    const FrameHandle result = swapYuv422Order(frame);
    EXPECT_EQ(pixelsOf(result), (Pixels{2, 1, 4, 3, 5, 7, 6, 9, 8, 10}));
    EXPECT_TRUE(result->getDataType()->equals(frame->getDataType()));
}

TEST(Yuv422, ExpandsVideoRangeToFullRange) {
    const FrameHandle frame =
        testFrame(VideoFormat::Rgb24, 24, 3, 10, 1, {0, 15, 16, 17, 125, 234, 235, 254, 255, 17});
    // This works in place. The 17 at the end is padding and must stay, while the 17 within the row
    // becomes 1.
    expandVideoRange(frame);
    EXPECT_EQ(pixelsOf(frame), (Pixels{0, 0, 0, 1, 127, 254, 255, 255, 255, 17}));
}

TEST(Yuv422, RejectsOtherFormatsAndShortRows) {
    const FrameHandle yuv420 = testFrame(VideoFormat::Yuv420SemiPlanar, 8, 2, 3, 2, Pixels(6));
    EXPECT_EQ(raisedText([&] { convertYuvToRgb(yuv420); }), "Frame not in YUV format.");
    EXPECT_EQ(raisedText([&] { convertYuvToMonochrome(yuv420); }), "Frame not in YUV format.");
    EXPECT_EQ(raisedText([&] { convertYuvToRgb({}); }), "Can't process empty frame.");
    EXPECT_EQ(raisedText([&] { rgb24DataType({}); }), "Can't process frame with empty data type.");
    // Four pixels take 8 bytes, but the stride is only 4. Any error will do, as its text isn't
    // compared.
    const FrameHandle packed = testFrame(VideoFormat::Yuv422, 8, 4, 4, 2, Pixels(8));
    EXPECT_NE(raisedText([&] { convertYuvToRgb(packed); }), "");
}
