/*
 * Compares countValues with a simple loop that counts the samples one by one. The expected table
 * has one section per channel, each with an entry for every value of the given depth, and the
 * sections follow each other. Rows end with 5 bytes of padding, which must not be counted.
 */
#include "common/video_processor/count_values.h"

#include "tests/common/video_processor/test_frames.h"

using namespace Common;

TEST(CountValues, CountsEverySampleOnce) {
    const struct {
        VideoFormat format;
        unsigned samples, depth;
    } cases[] = {{VideoFormat::Monochrome, 1, 8},  {VideoFormat::Monochrome, 1, 12},
                 {VideoFormat::Monochrome, 1, 16}, {VideoFormat::Rgb24, 3, 8},
                 {VideoFormat::Rgb32, 4, 8},       {VideoFormat::Rgb48, 3, 16}};
    for (const auto& [format, samples, depth] : cases)
        for (const unsigned width : {1u, 67u, 2000u}) { // the last one is processed in several bands
            SCOPED_TRACE(testing::Message() << samples << " samples of " << depth << " bits, " << width);
            const unsigned height = width == 2000 ? 1000 : 3, sampleBytes = depth > 8 ? 2 : 1;
            const unsigned rowBytes = width * samples * sampleBytes, stride = rowBytes + 5;
            // The noise includes bits above the depth. These must not lead to positions outside the table.
            Pixels pixels = noise(std::size_t(stride) * height);
            // At most three channels are counted, so the fourth sample of Rgb32 has no section.
            // With 8 bits, the value 7 in channel 1 is counted at 256 + 7 = 263.
            std::vector<std::uint32_t> expected(std::size_t(std::min(samples, 3u)) << depth);
            for (unsigned y = 0; y < height; ++y)
                for (unsigned sample = 0; sample < width * samples; ++sample) {
                    // Starts at zero because 8-bit samples fill just the low byte.
                    std::uint16_t value = 0;
                    std::memcpy(&value, &pixels[std::size_t(y) * stride + sample * sampleBytes], sampleBytes);
                    if (sample % samples < 3)
                        ++expected[(sample % samples << depth) + (value & ((1u << depth) - 1))];
                }
            const FrameHandle frame =
                testFrame(format, samples == 1 ? depth : samples * depth, width, stride, height, pixels);
            EXPECT_TRUE(VideoProcessor::countValues(frame, samples, depth) == expected);
        }
}
