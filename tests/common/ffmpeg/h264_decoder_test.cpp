/*
 * Feeds generated H.264 streams to the decoder, one access unit at a time, and identifies the
 * returned pictures by their luma. Successive pictures have the values 40, 50, 60 and so on, so a
 * missing, late or swapped picture shows up as a wrong number. The tests cover immediate output,
 * changing sizes, reordering, resets and damaged input. Decoders keep state between units, which
 * is why the order of the calls matters.
 */
#include "common/ffmpeg/h264_decoder.h"

#include "tests/h264_stream.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

namespace {

using Common::H264Decoder;
using testing::ElementsAre;

/// Returns the luma of the picture that a decoder returns for each unit, or 0 if it returns none.
std::vector<int> lumas(H264Decoder& decoder, const std::vector<AccessUnit>& units) {
    std::vector<int> found;
    for (const AccessUnit& unit : units) {
        const AVFrame* const picture = decoder.decode(unit.data(), unit.size());
        // Reads the last row, so that a picture that is only partly decoded is noticed. Rows are
        // linesize apart, which can exceed the width.
        found.push_back(picture ? picture->data[0][picture->linesize[0] * (picture->height - 1)] : 0);
    }
    return found;
}

TEST(H264Decoder, ReturnsEachPictureImmediatelyWithAnyThreadCount) {
    // FFmpeg's frame threading would delay pictures as the threads increase. No thread count may
    // have that effect here.
    for (const int threads : {1, 4, 0}) {
        H264Decoder decoder(threads);
        EXPECT_THAT(lumas(decoder, H264Stream().units()), ElementsAre(40, 50, 60, 70, 80)) << threads;
    }
}

TEST(H264Decoder, HandlesStreamsThatChangeTheirPictureSize) {
    H264Decoder decoder(1);
    for (const auto& [width, height] : {std::pair(320, 240), std::pair(1000, 600), std::pair(64, 64)}) {
        const AccessUnit unit = H264Stream{.width = width, .height = height}.units().front();
        const AVFrame* const picture = decoder.decode(unit.data(), unit.size());
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->width, width);
        EXPECT_EQ(picture->height, height);
    }
}

TEST(H264Decoder, ReturnsTheTimestampsOfReorderedPictures) {
    const std::vector<AccessUnit> units = H264Stream{.pictures = 7, .bPictures = 1}.units();
    // Position of each unit's picture in display order: a B picture is sent after the later
    // picture that it refers to.
    const std::int64_t sent[] = {0, 2, 1, 4, 3, 6, 5};
    H264Decoder decoder(1);
    std::vector<std::int64_t> times;
    for (std::size_t n = 0; n < units.size(); ++n)
        if (const AVFrame* picture = decoder.decode(units[n].data(), units[n].size(), 1000 * sent[n])) {
            // Timestamp and content must belong together: 3000 goes with a luma of 70.
            EXPECT_EQ(picture->data[0][0], 40 + 10 * picture->pts / 1000);
            times.push_back(picture->pts);
        }
    // The decoder isn't drained, so up to two of the seven pictures may remain inside.
    EXPECT_GE(times.size(), 5u);
    EXPECT_TRUE(std::is_sorted(times.begin(), times.end()));
}

TEST(H264Decoder, WaitsForAKeyFrameAfterAReset) {
    const std::vector<AccessUnit> units = H264Stream{.keyFrames = 3}.units();
    H264Decoder decoder(1);
    lumas(decoder, {units[0], units[1]});
    decoder.reset();
    // Units 1 and 2 depend on the key frame from before the reset and give nothing. Unit 3 is the
    // next key frame.
    EXPECT_THAT(lumas(decoder, {units[1], units[2], units[3], units[4]}), ElementsAre(0, 0, 70, 80));
}

TEST(H264Decoder, RecoversFromDamagedAccessUnits) {
    const std::vector<AccessUnit> units = H264Stream{.keyFrames = 1}.units();
    H264Decoder decoder(2);
    std::mt19937 random(1);
    for (int trial = 0; trial < 300; ++trial) {
        AccessUnit damaged = units[trial % units.size()];
        for (int n = 0; n < 4; ++n)
            damaged[random() % damaged.size()] = std::uint8_t(random());
        // The new length can be anything from 0 to the full size, so empty units occur too.
        damaged.resize(random() % (damaged.size() + 1));
        decoder.decode(damaged.data(), damaged.size());
    }
    // The result of this pass is ignored, since damaged units may still affect it. The second pass
    // must be exact.
    lumas(decoder, units);
    EXPECT_THAT(lumas(decoder, units), ElementsAre(40, 50, 60, 70, 80));
}

TEST(H264Decoder, DoesNotKeepTheColorRangeOfThePreviousStream) {
    H264Decoder decoder(1);
    // Includes a repeated value and changes in both directions.
    for (const bool hasFullRange : {true, true, false, true, false}) {
        const AccessUnit unit = H264Stream{.hasFullRange = hasFullRange}.units().front();
        const AVFrame* const picture = decoder.decode(unit.data(), unit.size());
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->color_range == AVCOL_RANGE_JPEG, hasFullRange);
        decoder.reset();
    }
}

} // namespace
