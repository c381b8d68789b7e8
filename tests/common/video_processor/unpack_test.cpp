/*
 * Checks how packed samples are turned into samples of whole bytes, in two ways. A table of short
 * rows with literal results fixes the layout of each pack type, while random rows of many widths
 * are compared with `plainSample`, which picks each sample out on its own. Both run on every set
 * of vector instructions that `onEveryTarget` finds. The remaining tests cover frames that need no
 * unpacking and the texts of the errors.
 */
#include "common/video_processor/unpack.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

using namespace Common;
using namespace Common::VideoProcessor;

namespace {

// Sets the pack type afterwards, as `testFrame` has no parameter for it. It is a plain number, so
// that a test can also pass one that `unpack` rejects, such as 6.
FrameHandle packedFrame(unsigned packType, VideoFormat format, unsigned depth, unsigned width,
                        unsigned stride, unsigned height, const Pixels& pixels) {
    const FrameHandle frame = testFrame(format, depth, width, stride, height, pixels);
    frame->getDataType()->getMutableAttribute(DataType::Attribute::PackType) = packType;
    return frame;
}

/// Returns a sample of the row that begins at `start`. Bytes beyond the end count as 0.
unsigned plainSample(const Pixels& pixels, std::size_t start, unsigned packType, unsigned depth,
                     unsigned index) {
    const auto byte = [&](std::size_t i) { return start + i < pixels.size() ? pixels[start + i] : 0u; };
    // Two samples share three bytes here. The outer bytes hold the upper 8 bits of each, and the
    // middle byte holds the rest, that of the first sample in its lower half. So at 12 bits, 0x12
    // 0x34 0x56 gives 0x124 and 0x563. Pack type 5 uses only two bits of each half: 0x12 0x31 0x56
    // gives 0x49 and 0x15B.
    if (packType == 5 || (packType == 4 && depth == 12)) {
        const std::size_t pair = index / 2 * 3;
        const unsigned low = index % 2 == 0 ? byte(pair + 1) : byte(pair + 1) >> 4;
        const unsigned high = index % 2 == 0 ? byte(pair) : byte(pair + 2);
        return packType == 5 ? high * 4 + (low & 3) : high * 16 + (low & 15);
    }
    unsigned value = 0;
    for (unsigned i = 0; i < depth; ++i) {
        // Samples follow each other without gaps. Pack type 1 counts the bits of a byte from the
        // lowest and starts with the lowest bit of the sample, otherwise both start at the
        // highest. So from the bytes 1 and 2, the first 10-bit sample is 0x201 in pack type 1, but
        // 4 in pack type 4.
        const unsigned bit = depth * index + i;
        if (packType == 1)
            value |= (byte(bit / 8) >> bit % 8 & 1) << i;
        else
            value = value << 1 | (byte(bit / 8) >> (7 - bit % 8) & 1);
    }
    return value;
}

} // namespace

TEST(Unpack, UnpacksEveryPackType) {
    // Pack types 2 and 3 contain bytes to drop: the fourth of each RGB pixel, or the second half
    // of each container, which has two bytes for 8-bit samples and four for 12-bit ones.
    const struct {
        unsigned packType;
        VideoFormat format;
        unsigned depth, width;
        Pixels packed, plain;
    } cases[] = {
        {1, VideoFormat::Monochrome, 10, 4, {1, 2, 3, 4, 5}, words({0x201, 0xC0, 0x40, 0x14})},
        {1, VideoFormat::Monochrome, 12, 2, {0x12, 0x34, 0x56}, words({0x412, 0x563})},
        {4, VideoFormat::Monochrome, 12, 2, {0x12, 0x34, 0x56}, words({0x124, 0x563})},
        {4, VideoFormat::BayerGrbg, 10, 4, {0x00, 0x7F, 0xE0, 0x10, 0x01}, words({1, 0x3FE, 4, 1})},
        {5, VideoFormat::Monochrome, 10, 2, {0x12, 0x31, 0x56}, words({0x49, 0x15B})},
        {2, VideoFormat::Rgb24, 24, 2, {1, 2, 3, 0, 4, 5, 6, 0}, {1, 2, 3, 4, 5, 6}},
        {3, VideoFormat::Monochrome, 8, 3, {1, 0, 2, 0, 3, 0, 0, 0}, {1, 2, 3}},
        {3, VideoFormat::Monochrome, 12, 3, {1, 2, 0, 0, 3, 4, 0, 0, 5, 6, 0, 0}, {1, 2, 3, 4, 5, 6}},
    };
    for (const auto& [packType, format, depth, width, packed, plain] : cases)
        onEveryTarget([&] {
            SCOPED_TRACE(testing::Message() << "pack type " << packType << ", " << depth << " bits");
            const auto stride = static_cast<unsigned>(packed.size());
            const FrameHandle frame = packedFrame(packType, format, depth, width, stride, 1, packed);
            const FrameHandle result = unpack(frame);
            EXPECT_EQ(pixelsOf(result), plain);
            EXPECT_TRUE(result->getDataType()->equals(unpackedDataType(frame->getDataType())));
            EXPECT_EQ(getPackType(result->getDataType()), PackType::None);
            EXPECT_EQ(getStride(result->getDataType()), plain.size());
            // The source must keep its pixels and its pack type, so unpacking in place would fail
            // here.
            EXPECT_EQ(pixelsOf(frame), packed);
            EXPECT_EQ(getPackType(frame->getDataType()), PackType(packType));
        });
}

// Cameras round the stride of packed rows down. So in odd rows, the last sample ends in the first byte of the
// next row, and that of the last row ends after the buffer.
TEST(Unpack, UnpacksRowsOfAnyWidth) {
    const struct {
        unsigned packType, depth, bits;
        VideoFormat format;
    } cases[] = {{1, 10, 10, VideoFormat::BayerGbrg},
                 {1, 12, 12, VideoFormat::YCbCr422Bt601},
                 {4, 10, 10, VideoFormat::Monochrome},
                 {4, 12, 12, VideoFormat::Monochrome},
                 {5, 10, 12, VideoFormat::Monochrome}};
    onEveryTarget([&] {
        for (const auto& [packType, depth, bits, format] : cases)
            for (const unsigned width : testWidths) {
                const unsigned samples = isYuv422Format(format) ? 2 * width : width;
                // `bits` is the space that a sample takes, which for pack type 5 is 12 although
                // its depth is 10. Three 10-bit samples take 30 bits, so the stride is 3 bytes,
                // and the last 6 bits of the third sample are in byte 3, where the next row
                // begins.
                const unsigned stride = samples * bits / 8, height = 3;
                const Pixels packed = noise(height * stride);
                const FrameHandle result =
                    unpack(packedFrame(packType, format, depth, width, stride, height, packed));
                std::vector<std::uint16_t> expected;
                for (unsigned y = 0; y < height; ++y)
                    for (unsigned i = 0; i < samples; ++i)
                        expected.push_back(
                            static_cast<std::uint16_t>(plainSample(packed, y * stride, packType, depth, i)));
                ASSERT_EQ(pixelsOf(result), words(expected))
                    << "pack type " << packType << ", " << depth << " bits, width " << width;
            }
    });
}

TEST(Unpack, ReturnsUnpackedFramesUnchanged) {
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 12, 2, 4, 1, Pixels(4));
    // This compares the handles, so the same frame must come back and not an equal copy.
    EXPECT_EQ(unpack(frame), frame);
    EXPECT_TRUE(unpackedDataType(frame->getDataType())->equals(frame->getDataType()));
}

TEST(Unpack, RejectsUnsupportedPackTypesAndFormats) {
    // The frames have 8x2 pixels in 64 bytes. At 12 bits, a row takes 12 bytes, so a stride of 11
    // is too short. With a stride of 33, two rows would take 66 bytes, more than the buffer has.
    const struct {
        unsigned packType;
        VideoFormat format;
        unsigned depth, stride;
        const char* message;
    } cases[] = {
        {6, VideoFormat::Monochrome, 12, 12, "Can't unpack. Unsupported pack type (6)."},
        {1, VideoFormat::Monochrome, 14, 14, "Can't unpack. Unsupported bit depth (14)."},
        {5, VideoFormat::Monochrome, 8, 12, "Can't unpack. Unsupported video format (Monochrome 8-bit 8x2)."},
        {2, VideoFormat::Rgb32, 32, 32, "Can't unpack. Unsupported video format (RGB32 8x2)."},
        {4, VideoFormat::Monochrome, 12, 11, "Can't unpack. Invalid pack type for current image resolution."},
        {1, VideoFormat::Monochrome, 10, 33, "Can't unpack. Invalid pack type for current image resolution."},
    };
    for (const auto& [packType, format, depth, stride, message] : cases)
        EXPECT_EQ(raisedText([&] { unpack(packedFrame(packType, format, depth, 8, stride, 2, Pixels(64))); }),
                  message);
}
