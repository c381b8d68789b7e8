/*
 * Checks the conversion of Bayer frames to RGB against a slow reference that computes one sample
 * at a time. Noise frames of many sizes and depths go through the low and high quality processors
 * on each instruction set, as a single band, and must match the Reference exactly. Further tests
 * call the public conversion, through convert(), with hand-computed pixels, a frame tall enough to
 * look for seams, explicit Bayer orders and color frames. The last test fixes the error texts for
 * unsupported input.
 */
#include "common/video_processor/bayer_to_rgb.h"

#include "common/video_processor/bayer_processor.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>

namespace Common::VideoProcessor {
namespace {

/// A second, simple implementation of the rules, for a single sample at a time.
class Reference {
public:
    // Formats 1 to 4 select the layout, which lists the colors of a 2 x 2 cell row by row. The
    // samples are held by reference, so they must outlive this object.
    Reference(const Pixels& samples, int depth, int width, int stride, int height, int format)
        : m_samples(samples),
          m_depth(depth),
          m_width(width),
          m_stride(stride),
          m_height(height),
          m_layout(std::array{"GRBG", "GBRG", "RGGB", "BGGR"}[format - 1]) {}

    /// Returns the channels of the image, processed as a single band, with the given depth.
    std::vector<int> demosaic(bool highQuality, int channelDepth) {
        m_result.assign(3 * m_width * m_height, -1);
        if (!highQuality) {
            cells(0, 0, m_width, m_height);
        } else {
            // The interpolation reaches two pixels in each direction, so a border of that width is
            // filled from cells instead. The lower limit of 2 keeps the bottom strip from
            // overlapping the top one: with three rows it is just row 2, and with two rows it is
            // empty.
            const int right = std::max(m_width - 2, 2), bottom = std::max(m_height - 2, 2);
            cells(0, 0, m_width, 2);
            cells(0, bottom, m_width, m_height - bottom);
            cells(0, 2, 2, bottom - 2);
            // In an image three pixels wide, this strip starts at column 1 and overlaps the left
            // one. It must come second, because its values for the shared column are the ones
            // expected.
            cells(std::min(right, m_width - 2), 2, 2, bottom - 2);
            for (int y = 2; y < m_height - 2; ++y)
                for (int x = 2; x < m_width - 2; ++x)
                    for (int channel = 0; channel < 3; ++channel)
                        at(x, y, channel) = interpolated(x, y, "RGB"[channel]);
        }
        // Samples are shifted, not scaled: 12 bits lose their lowest 4 on the way to 8 bits, and
        // gain 4 zero bits on the way to 16.
        for (int& value : m_result)
            value = channelDepth < m_depth ? value >> (m_depth - channelDepth)
                                           : value << (channelDepth - m_depth);
        return m_result;
    }

private:
    int sample(int x, int y) const {
        // The stride is in bytes, also for samples of two bytes, which are stored with the low
        // byte first.
        const std::uint8_t* row = &m_samples[y * m_stride];
        return m_depth == 8 ? row[x] : row[2 * x] | row[2 * x + 1] << 8;
    }
    // In GRBG, for example, the pixel at (1, 0) has index 1 and is red, and the one at (0, 1) has
    // index 2 and is blue.
    char colour(int x, int y) const { return m_layout[y % 2 * 2 + x % 2]; }
    int& at(int x, int y, int channel) { return m_result[3 * (y * m_width + x) + channel]; }

    // Gives each pixel the red and blue of its 2 x 2 cell without any averaging. Cells are counted
    // from the corner of the given area, not of the image, so an odd area shifts only its own last
    // cells.
    void cells(int left, int top, int width, int height) {
        for (int y = top; y < top + height; ++y)
            for (int x = left; x < left + width; ++x) {
                // If the number of columns or rows is odd, the last one uses the samples of the cells before
                // it. This includes the row above.
                const int cellX = width % 2 && x == left + width - 1 ? x - 1 : x - (x - left) % 2;
                // With three rows from 0, rows 1 and 2 both use the cell that starts at row 1, and
                // only row 0 uses the first cell. An area of one row takes the row above it as the
                // start of its cell, so that row must exist.
                const int cellY = height % 2 && y >= top + height - 2 ? top + height - 2 : y - (y - top) % 2;
                for (int i = 0; i < 4; ++i) {
                    const int fromX = cellX + i % 2, fromY = cellY + i / 2;
                    const char found = colour(fromX, fromY);
                    // A cell has two green samples, one in each row. Only the one in the pixel's
                    // own row counts, or the second would overwrite the first.
                    if (found != 'G' || fromY == y)
                        at(x, y, found == 'R' ? 0 : found == 'G' ? 1 : 2) = sample(fromX, fromY);
                }
            }
    }

    // Estimates a missing color from the pixel's own sample and its neighbours, up to two pixels
    // away. The weights are in eighths and add up to 8 in each case, for example 4 + 2 * 4 - 4 for
    // green, so an even area keeps its value. The caller must stay two pixels away from the edges.
    int interpolated(int x, int y, char wanted) const {
        const auto s = [&](int dx, int dy) { return sample(x + dx, y + dy); };
        const int centre = s(0, 0);
        if (colour(x, y) == wanted)
            return centre;
        const int beside = s(-1, 0) + s(1, 0), vertical = s(0, -1) + s(0, 1);
        const int besideFar = s(-2, 0) + s(2, 0), verticalFar = s(0, -2) + s(0, 2);
        const int diagonal = s(-1, -1) + s(1, -1) + s(-1, 1) + s(1, 1);
        int sum;
        if (wanted == 'G')
            sum = 4 * centre + 2 * (beside + vertical) - besideFar - verticalFar;
        else if (colour(x, y) != 'G')
            sum = 6 * centre + 2 * diagonal - ((3 * (besideFar + verticalFar)) >> 1);
        else if (colour(x + 1, y) == wanted)
            sum = 5 * centre + 4 * beside - diagonal - besideFar + (verticalFar >> 1);
        else
            sum = 5 * centre + 4 * vertical - diagonal - verticalFar + (besideFar >> 1);
        // Sharp edges can push the sum below zero or above the largest sample, so it is limited to
        // the range of the depth. A sample returned directly as the wanted color is not limited.
        return std::clamp(sum >> 3, 0, (1 << m_depth) - 1);
    }

    const Pixels& m_samples;
    int m_depth, m_width, m_stride, m_height;
    std::string m_layout;
    std::vector<int> m_result;
};

/// Returns the channels of a frame's pixels. The fourth channel must be 255, and is omitted.
std::vector<int> channelsOf(const FrameHandle& frame, int bits) {
    const Pixels bytes = pixelsOf(frame);
    std::vector<int> channels;
    if (bits == 48)
        for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
            channels.push_back(bytes[i] | bytes[i + 1] << 8);
    else
        for (std::size_t i = 0; i < bytes.size(); ++i)
            if (bits == 24 || i % 4 != 3)
                channels.push_back(bytes[i]);
            else
                EXPECT_EQ(bytes[i], 255);
    return channels;
}

FrameHandle convert(int bits, FrameHandle frame, bool highQuality, bool keepBitDepth = false,
                    const std::int32_t* format = nullptr) {
    return convertBayerToRgb(bits, frame, highQuality, keepBitDepth, format, defaultAllocator);
}

/// Uses noise in all bits of the samples, including those above their depth.
void compareWithReference(int format, int depth, int width, int height) {
    // Adds 0, 2 or 4 bytes of padding, depending on the width: 5 samples of 8 bits take 9 bytes.
    const int stride = width * (depth == 8 ? 1 : 2) + (width % 3) * 2;
    const Pixels samples = noise(stride * height);
    const FrameHandle frame =
        testFrame(static_cast<VideoFormat>(format), depth, width, stride, height, samples);
    for (const int bits : {24, 32, 48})
        for (const bool keepBitDepth : {false, true})
            for (const bool highQuality : {false, true}) {
                // Output of 48 bits is not supported for 8-bit samples, and keeping the bit depth
                // is only tested for 48 bits, where it changes the channel depth.
                if (bits == 48 ? depth == 8 : keepBitDepth)
                    continue;
                const FrameHandle output = frame->createWithDataType(
                    bayerOutputDataType(bits, frame->getDataType(), nullptr), 0, defaultAllocator);
                boost::shared_ptr<Processor> processor;
                if (highQuality)
                    processor = boost::make_shared<HighBayerProcessor>(frame, output, nullptr, keepBitDepth);
                else
                    processor = boost::make_shared<LowBayerProcessor>(frame, output, nullptr, keepBitDepth);
                // The whole image is processed in one piece, which is the single band that the
                // Reference assumes.
                runProcessor(processor, {0, 0, std::uint32_t(width), std::uint32_t(height)}, 1);

                const int channelDepth = bits != 48 ? 8 : keepBitDepth ? depth : 16;
                std::vector<int> expected = Reference(samples, depth, width, stride, height, format)
                                                .demosaic(highQuality, channelDepth);
                // Noise above the sample depth can leave bits that don't fit the channel. A 12-bit
                // sample stored as 0xF123 becomes 0xF12 after the shift, and its channel of 8 bits
                // holds 0x12.
                for (int& value : expected)
                    value &= bits == 48 ? 0xFFFF : 0xFF;
                ASSERT_EQ(channelsOf(output, bits), expected)
                    << "format " << format << ", " << depth << " bits, " << width << " x " << height << " to "
                    << bits << " bits, " << (highQuality ? "high" : "low") << " quality";
            }
}

} // namespace

TEST(BayerToRgb, MatchesTheReferenceOnEveryInstructionSet) {
    onEveryTarget([] {
        for (int format = 1; format <= 4; ++format)
            for (const int depth : {8, 9, 12, 16}) {
                // Seven rows leave three in the interior at high quality, and their odd number
                // exercises the shifted last cell. Widths 2 to 4 have no interior at all.
                for (const int width : {2, 3, 4, 5, 6, 9, 21, 36, 67, 68, 133, 150})
                    compareWithReference(format, depth, width, 7);
                for (const int height : {2, 3, 4, 5, 6})
                    compareWithReference(format, depth, 39, height);
            }
    });
}

TEST(BayerToRgb, ProducesTheExpectedColorsForKnownPixels) {
    // The third column has no partner, so it takes red from the column before it: its upper pixel
    // is 20, 11, 31.
    const FrameHandle small = testFrame(VideoFormat::BayerGrbg, 8, 3, 3, 2, {10, 20, 11, 30, 40, 31});
    EXPECT_EQ(pixelsOf(convert(24, small, false)),
              (Pixels{20, 10, 30, 20, 10, 30, 20, 11, 31, 20, 40, 30, 20, 40, 30, 20, 40, 31}));

    Pixels samples(100);
    // Sample 44 is the red one at (4, 4). Its own green is 4 * 255 / 8 = 127 and its blue 6 * 255
    // / 8 = 191. The pixels beside and below it get 4/8 of its red, and the diagonal one gets 2/8,
    // which is 63.
    samples[44] = 255;
    const FrameHandle dot = testFrame(VideoFormat::BayerRggb, 8, 10, 10, 10, samples);
    const Pixels colours = pixelsOf(convert(24, dot, true));
    const auto pixel = [&](int x, int y) {
        const std::uint8_t* first = &colours[3 * (10 * y + x)];
        return Pixels(first, first + 3);
    };
    EXPECT_EQ(pixel(4, 4), (Pixels{255, 127, 191}));
    EXPECT_EQ(pixel(3, 4), (Pixels{127, 0, 0}));
    EXPECT_EQ(pixel(4, 5), (Pixels{127, 0, 0}));
    EXPECT_EQ(pixel(5, 5), (Pixels{63, 0, 0}));
}

TEST(BayerToRgb, ProducesNoSeamsBetweenBands) {
    // The pixels in the interior don't depend on the bands. The source doesn't change.
    const int width = 70, height = 101;
    const Pixels samples = noise(width * height);
    const FrameHandle frame = testFrame(VideoFormat::BayerBggr, 8, width, width, height, samples);
    const std::vector<int> expected = Reference(samples, 8, width, width, height, 4).demosaic(true, 8);
    const FrameHandle result = convert(24, frame, true);
    const std::vector<int> channels = channelsOf(result, 24);
    // The two outer rows and columns are skipped, since only the interior is sure to be the same
    // however the image is divided.
    for (int y = 2; y < height - 2; ++y)
        for (int i = 3 * (y * width + 2); i < 3 * (y * width + width - 2); ++i)
            ASSERT_EQ(channels[i], expected[i]) << "row " << y;
    EXPECT_EQ(pixelsOf(frame), samples);
    EXPECT_EQ(getVideoFormat(result->getDataType()), VideoFormat::Rgb24);
    EXPECT_EQ(result->getFrameNumber(), frame->getFrameNumber());
}

TEST(BayerToRgb, AcceptsAnExplicitBayerOrderAndCopiesColorFrames) {
    const Pixels samples = {10, 20, 30, 40};
    // The explicit order takes precedence over the Monochrome format of the frame, which would be
    // rejected without it.
    const std::int32_t rggb = 3;
    const FrameHandle plain = testFrame(VideoFormat::Monochrome, 8, 2, 2, 2, samples);
    EXPECT_EQ(pixelsOf(convert(24, plain, true, false, &rggb)),
              (Pixels{10, 20, 40, 10, 20, 40, 10, 30, 40, 10, 30, 40}));

    const FrameHandle colours = testFrame(VideoFormat::Rgb24, 24, 2, 6, 1, {1, 2, 3, 4, 5, 6});
    // The requested 17 bits play no part for a frame that is already in color: it is copied with
    // its own data type, but into a new buffer.
    const FrameHandle copy = convert(17, colours, true);
    EXPECT_NE(copy->getBuffer(), colours->getBuffer());
    EXPECT_EQ(pixelsOf(copy), pixelsOf(colours));
    EXPECT_TRUE(copy->getDataType()->equals(colours->getDataType()));
}

TEST(BayerToRgb, RejectsUnsupportedFrames) {
    const auto frame = [](VideoFormat format, unsigned depth, unsigned width, unsigned stride,
                          unsigned height) {
        return testFrame(format, depth, width, stride, height, Pixels(stride * height));
    };
    // The Bayer orders are 1 to 4, so this is the first value after them.
    const std::int32_t noBayerOrder = 5;
    const struct {
        FrameHandle frame;
        int bits;
        const std::int32_t* format;
        const char* text;
    } cases[] = {
        {frame(VideoFormat::Yuv422, 8, 4, 8, 4), 24, nullptr, "The specified frame is not in a Bayer format"},
        {frame(VideoFormat::BayerGrbg, 8, 1, 1, 4), 24, nullptr,
         "Image width (1) too small for Bayer-to-RGB conversion. Minimum width is 2"},
        {frame(VideoFormat::BayerGrbg, 8, 4, 4, 1), 24, nullptr,
         "Image height (1) too small for Bayer-to-RGB conversion. Minimum height is 2"},
        {frame(VideoFormat::BayerGrbg, 8, 4, 4, 4), 16, nullptr,
         "Unsupported output bit depth (16) for Bayer-to-RGB conversion"},
        {frame(VideoFormat::BayerGrbg, 8, 4, 4, 4), 48, nullptr,
         "Unsupported input and/or output bit depths"},
        {frame(VideoFormat::BayerGrbg, 17, 4, 12, 4), 24, nullptr,
         "Unsupported input and/or output bit depths"},
        {frame(VideoFormat::Monochrome, 8, 4, 4, 4), 24, nullptr, "invalid format"},
        {frame(VideoFormat::BayerGrbg, 8, 4, 4, 4), 24, &noBayerOrder, "invalid format"},
        {frame(VideoFormat::BayerGrbg, 12, 4, 7, 4), 24, nullptr,
         "The frame's rows are too short: 7 bytes for 4 pixels of 2."},
    };
    // Both qualities must raise the same text. In the last case, four samples of two bytes need 8
    // bytes per row, and 7 are given.
    for (const auto& [frame, bits, format, text] : cases)
        for (const bool highQuality : {false, true})
            EXPECT_EQ(raisedText([&] { convert(bits, frame, highQuality, false, format); }), text);
}

} // namespace Common::VideoProcessor
