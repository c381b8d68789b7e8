/*
 * Checks that the normalize filter stretches the gray values between two limits to the full range
 * of the bit depth. frameOf builds a frame of one row, and normalized runs the filter on it with
 * the limits Min and Max and returns the resulting bytes. Fixed cases cover the limits, and random
 * frames are compared with a calculation in floating point.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

// Depths other than 8 take two bytes for each value, hence the doubled row size.
FrameHandle frameOf(unsigned depth, const std::vector<std::uint16_t>& values) {
    const auto width = static_cast<unsigned>(values.size());
    return depth == 8 ? testFrame(VideoFormat::Monochrome, 8, width, width, 1, {values.begin(), values.end()})
                      : testFrame(VideoFormat::Monochrome, depth, width, 2 * width, 1, words(values));
}

Pixels normalized(int minimum, int maximum, const FrameHandle& frame) {
    return pixelsOf(convertedBy("normalize", {{"Min", minimum}, {"Max", maximum}}, frame));
}

TEST(Normalize, StretchesValuesWithinTheLimitsToFullRange) {
    std::vector<std::uint16_t> all(256), stretched(256);
    for (unsigned value = 0; value < 256; ++value) {
        all[value] = static_cast<std::uint16_t>(value);
        // The range counts both ends, 100 - 50 + 1 = 51 values, so the highest value within the
        // limits becomes 50 * 256 / 51 = 250 and not 255. Values above the limits do become 255.
        stretched[value] = static_cast<std::uint16_t>(value < 50    ? 0
                                                      : value > 100 ? 255
                                                                    : int((value - 50) * (256.0 / 51)));
    }
    // The scale comes from the lowest and highest values found within the limits, not from the
    // limits themselves: with a minimum of 150, the values 150 to 199 give 4096 / 50, and 199
    // becomes 49 * 81.92 = 4014.
    const struct {
        unsigned depth;
        int minimum, maximum;
        std::vector<std::uint16_t> values, results;
    } cases[] = {
        {8, 0, 65535, {10, 15, 20}, {0, 116, 232}},
        {8, 0, 65535, all, all},
        {8, 50, 100, all, stretched},
        {12, 0, 65535, {100, 150, 199}, {0, 2048, 4055}},
        {12, 150, 65535, {100, 150, 199}, {0, 0, 4014}},
        {12, 0, 65535, {4000, 4095, 5000}, {0, 4053, 4095}}, // one value has too many bits and is limited
        {16, 0, 65535, {7}, {0}},
        {8, 10, 65535, {0, 9, 3}, {0, 0, 0}}, // a dark picture must not stop a recording
        {12, 300, 400, {200, 4095}, {0, 4095}},
    };
    onEveryTarget([&] {
        for (const auto& [depth, minimum, maximum, values, results] : cases)
            EXPECT_EQ(normalized(minimum, maximum, frameOf(depth, values)),
                      pixelsOf(frameOf(depth, results)));
    });
}

TEST(Normalize, IsExactForEveryRangeAndWidth) {
    onEveryTarget([&] {
        for (const unsigned width : testWidths)
            for (const unsigned depth : {12u, 16u}) {
                std::vector<std::uint16_t> values(width), results(width);
                const Pixels random = noise(2 * width);
                std::memcpy(values.data(), random.data(), random.size());
                // Noise fills all 16 bits, so the shift brings the values into the range of the
                // depth.
                for (std::uint16_t& value : values)
                    value >>= 16 - depth;
                const auto [lowest, highest] = std::ranges::minmax(values);
                // Adding 1 keeps the highest result below 2^depth and avoids a division by zero if
                // all values are equal, as in a frame of one pixel.
                const double scale = double(1 << depth) / (highest - lowest + 1);
                // The capture makes a variable of lowest, because not all compilers let a lambda
                // capture a structured binding directly.
                std::ranges::transform(values, results.begin(), [&, lowest = lowest](unsigned value) {
                    return static_cast<std::uint16_t>((value - lowest) * scale);
                });
                EXPECT_EQ(normalized(0, 65535, frameOf(depth, values)), words(results));
            }
    });
}

TEST(Normalize, RejectsLimitsThatContainNoValues) {
    // The limits 5000 to 6000 lie above 4095, the largest 12-bit value. Limits that merely fall
    // between the values present are accepted, as the case with 300 to 400 above shows.
    const auto message = [](int minimum, int maximum) {
        return raisedText([&] { normalized(minimum, maximum, frameOf(12, {200, 4095})); });
    };
    EXPECT_EQ(message(5000, 6000), "No pixel values lie with the specified range (5000-6000).");
    EXPECT_EQ(message(2, 1), "Invalid settings (Max < Min).");
}

} // namespace
