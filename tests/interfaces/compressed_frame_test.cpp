/*
 * Checks the binary format of compressed video frames: write() must produce the expected bytes,
 * and read() must return the same frame but reject records whose lengths don't fit the buffer. The
 * tests share one record of 33 + 1200 + 37 + 9 = 1279 bytes, in a buffer of 2000.
 */
#include "interfaces/compressed_frame.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using Bytes = std::vector<std::uint8_t>;

/// Returns an H.264 key frame with its parameter sets, in a larger buffer.
Bytes keyFrame() {
    // Different lengths and contents reveal parts that have been swapped.
    const Bytes picture(1200, 1), sequence(37, 2), parameters(9, 3);
    const CompressedFrame frame{.isKeyFrame = true,
                                .counter = 50,
                                .picture = picture,
                                .sequenceParameters = sequence,
                                .pictureParameters = parameters};
    Bytes buffer(2000, 0xEE);
    frame.write(buffer.data());
    return buffer;
}

TEST(CompressedFrame, HasTheExpectedBinaryLayout) {
    // Numbers start with their low byte: FF 04 is the record's size, 0x4FF = 1279, and B0 04 is
    // the picture's, 0x4B0 = 1200.
    const Bytes header{0xFF, 4, 0, 0, 0, 0, 0, 0,    0xB0, 4, 0, 0, 0x25, 0, 0, 0, 9,
                       0,    0, 0, 0, 0, 0, 0, 0x32, 0,    0, 0, 0, 0,    0, 0, 1};
    const Bytes buffer = keyFrame();
    EXPECT_TRUE(std::equal(header.begin(), header.end(), buffer.begin()));
    // The first byte after the record must be untouched.
    EXPECT_EQ(buffer[1279], 0xEE);

    const auto frame = CompressedFrame::read(buffer);
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->recordSize(), 1279u);
    EXPECT_TRUE(frame->isKeyFrame);
    EXPECT_EQ(frame->counter, 50u);
    EXPECT_EQ(Bytes(frame->picture.begin(), frame->picture.end()), Bytes(1200, 1));
    EXPECT_EQ(Bytes(frame->sequenceParameters.begin(), frame->sequenceParameters.end()), Bytes(37, 2));
    EXPECT_EQ(Bytes(frame->pictureParameters.begin(), frame->pictureParameters.end()), Bytes(9, 3));
}

TEST(CompressedFrame, RejectsRecordsThatExceedTheBuffer) {
    const Bytes whole = keyFrame();
    // Nothing, one byte less than the header, the header alone, and one byte less than the record.
    for (const std::size_t size : {0, 32, 33, 1278})
        EXPECT_FALSE(CompressedFrame::read(std::span(whole).first(size))) << size;
    EXPECT_TRUE(CompressedFrame::read(std::span(whole).first(1279)));

    // Damage each length in the header, and the codec.
    for (const int position : {0, 8, 12, 16, 20}) {
        Bytes damaged = whole;
        // Changes the highest byte of a 32-bit number, which makes it larger than any buffer here.
        damaged[position + 3] = 0xFF;
        EXPECT_FALSE(CompressedFrame::read(damaged)) << position;
    }
    // The sum of these lengths is only right if it is calculated with 32 bits.
    Bytes wrapped = whole;
    // Adds 0x80000000 to the lengths of both parameter sets. Together that is 2^32, which
    // disappears in a 32-bit sum.
    wrapped[15] = wrapped[19] = 0x80;
    EXPECT_FALSE(CompressedFrame::read(wrapped));
    // There is room for a header, but the size it states is 0, less than the header itself.
    EXPECT_FALSE(CompressedFrame::read(Bytes(100)));
}

} // namespace
