/*
 * Checks that deinterlace weaves the upper and the lower half of a frame, which hold one field
 * each, into alternating rows. The row number stored in each pixel shows where a row came from.
 */
#include "common/video_processor/deinterlace.h"

#include "tests/common/video_processor/test_frames.h"

#include <gmock/gmock.h>

using namespace Common;
using testing::ElementsAre;

namespace {

/// Returns a frame with two columns and a byte of padding. All pixels in row n have the value n.
FrameHandle fields(unsigned height) {
    Pixels pixels;
    for (unsigned y = 0; y < height; ++y)
        pixels.insert(pixels.end(), 3, std::uint8_t(y));
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 8, 2, 3, height, pixels);
    frame->getDataType()->getMutableAttribute(DataType::Attribute::Interlaced) = true;
    return frame;
}

// With 7 rows, the fields are rows 0 to 2 and 4 to 6. Row 3 in the middle is dropped, and the
// result has 6 rows.
TEST(Deinterlace, InterleavesTheRowsOfBothFields) {
    const FrameHandle frame = VideoProcessor::deinterlace(fields(7));
    EXPECT_FALSE(getInterlaced(frame->getDataType()));
    std::vector<unsigned> rows;
    for (unsigned y = 0; y < getHeight(frame->getDataType()); ++y)
        rows.push_back(frame->getPixel(1, y));
    EXPECT_THAT(rows, ElementsAre(0, 4, 1, 5, 2, 6));
}

TEST(Deinterlace, RemovesTheExtraRowsOfAnalogVideo) {
    // Heights slightly above 480 or 576 are cut to these, while 480 itself is kept.
    for (const auto& [before, after] :
         {std::pair(482U, 480U), std::pair(487U, 480U), std::pair(578U, 576U), std::pair(480U, 480U)})
        EXPECT_EQ(getHeight(VideoProcessor::deinterlace(fields(before))->getDataType()), after);
}

} // namespace
