/*
 * Checks the wavelet codec by round trips, by known bytes and sizes, and against the second
 * implementation from plain_codec.h. Frames come from picture() or are filled in place, pass
 * through compress(), which also watches the end of the output buffer, and return through
 * restore(). The tests rely on two forms of output: coded data followed by a trailer, or the bare
 * frame, recognized by its size. The random generators have fixed seeds, so a failure can be
 * repeated.
 */
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/software/compression_filters/waveletcodec/codec/plain_codec.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <thread>

namespace Wavelet {
namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAreArray;

// Offsets into the trailer are counted from its first byte: byte 8 holds the Bayer layout, and
// byte 13 is nonzero if the longer prefixes were used.
constexpr std::size_t trailerSize = 45;

WaveletFormat gray8(std::uint32_t width, std::uint32_t height) {
    return {WaveletCodecType::Samples8, width, height, 1, 8};
}

// Samples10 stands for every depth above 8 bits here, so 10, 12 and 16 bits all take two bytes per
// sample.
WaveletFormat gray(std::uint32_t bits, std::uint32_t width, std::uint32_t height) {
    return {WaveletCodecType::Samples10, width, height, 2, bits};
}

/// Compresses into a buffer as large as the frame. Nothing may be written after its end.
Bytes compress(const WaveletFormat& format, const Bytes& frame, unsigned quality,
               BayerLayout layout = BayerLayout::None) {
    // The buffer is really 64 bytes longer than the frame. If the codec changes one of these 0xA5
    // bytes, the count below is less than 64.
    Bytes stored(frame.size() + 64, 0xA5);
    const std::size_t size = WaveletCodec(format).compress(frame.data(), stored.data(), quality, layout);
    EXPECT_GT(size, 0U);
    EXPECT_LE(size, frame.size());
    EXPECT_EQ(std::count(stored.end() - 64, stored.end(), 0xA5), 64);
    stored.resize(size);
    return stored;
}

Bytes restore(const WaveletFormat& format, const Bytes& stored) {
    Bytes frame(format.frameSize());
    EXPECT_TRUE(WaveletCodec(format).restore(stored, frame.data()));
    return frame;
}

enum class Content { Smooth, Noise, Stripes };

/// Samples that look like a picture's, with every edge and error that a codec may stumble over.
Bytes picture(const WaveletFormat& format, Content content) {
    std::mt19937 random(7);
    Bytes frame(format.frameSize());
    const std::size_t sampleBytes = format.type == WaveletCodecType::Samples10 ? 2 : 1;
    // Counts samples rather than pixels: a row of 128 RGB pixels with 3 bytes each has 384
    // samples.
    const std::size_t samples = format.width * format.bytesPerPixel / sampleBytes;
    const unsigned maxValue = sampleBytes == 2 ? (1U << format.bitsPerPixel) - 1 : 255;
    for (std::size_t y = 0; y < format.height; ++y)
        for (std::size_t x = 0; x < samples; ++x) {
            unsigned value = random() & maxValue;
            // The smooth value needs no clamping, since the sine term reaches at most 0.9 of the
            // maximum and the noise adds at most 1/64 of it. With 8 bits that is 229.5 + 3, which
            // is cut to 232.
            if (content == Content::Smooth)
                value = unsigned(maxValue * (0.5 + 0.4 * std::sin(double(x + y) / 30)) + value / 64);
            else if (content == Content::Stripes)
                value = (x / 3 + y / 5) % 2 ? maxValue : 0;
            // The low byte comes first, so the sample 0x2BF is stored as 0xBF, 0x02.
            frame[(y * samples + x) * sampleBytes] = std::uint8_t(value);
            if (sampleBytes == 2)
                frame[(y * samples + x) * 2 + 1] = std::uint8_t(value >> 8);
        }
    return frame;
}

TEST(WaveletCodec, MatchesTheReferenceImplementation) {
    const WaveletFormat formats[] = {
        gray8(128, 100),
        gray8(256, 260),
        gray8(72, 130),
        gray(10, 64, 64),
        gray(12, 200, 70),
        gray(16, 256, 256),
        {WaveletCodecType::Yuv422, 152, 66, 2, 16},
        {WaveletCodecType::Rgb, 128, 130, 3, 24},
        {WaveletCodecType::Rgb, 88, 40, 4, 32},
    };
    for (const WaveletFormat& format : formats)
        for (const Content content : {Content::Smooth, Content::Stripes, Content::Noise})
            for (const unsigned quality : {0, 1, 4, 7}) {
                SCOPED_TRACE(testing::Message()
                             << "type " << int(format.type) << ", " << format.width << " x " << format.height
                             << ", quality " << quality << ", content " << int(content));
                const Bytes frame = picture(format, content);
                const Bytes stored = compress(format, frame, quality);
                // An equal size means that the frame was stored as it is. It then has no trailer
                // to cut off and no coded bits to compare.
                if (stored.size() == frame.size()) {
                    EXPECT_EQ(stored, frame);
                    continue;
                }
                const Bytes coded(stored.begin(), stored.end() - trailerSize);
                // The plain coder can't find out by itself which prefixes are needed, so the
                // choice is taken from the trailer. A wrong choice by the codec still shows up in
                // the round trips of the other tests.
                const bool longerPrefix = stored[coded.size() + 13] != 0;
                ASSERT_EQ(coded, codePlainly(format, frame, quality, longerPrefix));
                Bytes restored = restorePlainly(format, coded, longerPrefix);
                // The codec always keeps the first byte of a frame unchanged, but the plain
                // decoder gets only the coded bits and can lose some of its precision. Without
                // this line the frames could differ in that byte.
                restored[0] = frame[0];
                // The plain results are computed once, outside the lambda, so that each run of it
                // is measured against the same bytes.
                onEveryTarget([&] {
                    ASSERT_EQ(compress(format, frame, quality), stored);
                    ASSERT_EQ(restore(format, stored), restored);
                });
            }
}

TEST(WaveletCodec, ProducesTheExpectedBytesForKnownFrames) {
    // The 53 bytes are 8 bytes of coded data and the trailer of 45. Quality 8, one above the
    // highest that the other tests use, must give the same bytes as quality 4.
    const Bytes stored = compress(gray8(64, 64), Bytes(64 * 64, 100), 4);
    Bytes expected{0x44, 0x46, 0x46, 0x46, 6, 0, 0, 0, 0xC4, 0x1A, 0x3F, 0x60, 2, 0, 0, 0, 0, 0, 0, 0, 100};
    expected.resize(53);
    EXPECT_EQ(stored, expected);
    EXPECT_EQ(compress(gray8(64, 64), Bytes(64 * 64, 100), 8), expected);

    EXPECT_EQ(compress(gray8(1280, 512), Bytes(1280 * 512), 0).size(), 145U);
    EXPECT_EQ(compress(gray8(640, 480), Bytes(640 * 480, 77), 0).size(), 2365U);
}

TEST(WaveletCodec, UsesLongerPrefixesIfNecessary) {
    Bytes frame(128 * 128);
    // Columns 32 to 63 are white and the others black, which gives hard vertical edges.
    for (std::size_t i = 0; i < frame.size(); ++i)
        frame[i] = i % 128 / 32 == 1 ? 255 : 0;
    const Bytes stored = compress(gray8(128, 128), frame, 0);
    ASSERT_EQ(stored.size(), 1245U);
    EXPECT_EQ(stored[stored.size() - trailerSize + 13], 1);
    EXPECT_EQ(restore(gray8(128, 128), stored), frame);
}

TEST(WaveletCodec, StoresIncompressibleFramesUnchanged) {
    // The frame of 8 x 1 pixels is smaller than the trailer alone, so it can't shrink whatever it
    // contains.
    for (const WaveletFormat& format : {gray8(640, 480), gray8(8, 1), gray8(64, 2)}) {
        const Bytes frame = picture(format, Content::Noise);
        EXPECT_EQ(compress(format, frame, 0), frame);
        EXPECT_EQ(restore(format, frame), frame);
    }
}

TEST(WaveletCodec, SplitsBayerFramesByColor) {
    Bytes frame(64 * 64);
    // Repeats the cell 200, 100 / 100, 50. GreenSecond treats the two equal values as the green
    // ones and needs 489 bytes; GreenFirst pairs 200 with 50 instead and needs 1213.
    for (std::size_t i = 0; i < frame.size(); ++i)
        frame[i] = std::array{200, 100, 100, 50}[i / 64 % 2 * 2 + i % 2];
    const Bytes stored = compress(gray8(64, 64), frame, 0, BayerLayout::GreenSecond);
    EXPECT_EQ(stored.size(), 489U);
    EXPECT_EQ(stored[stored.size() - trailerSize + 8], 2);
    EXPECT_EQ(compress(gray8(64, 64), frame, 0, BayerLayout::GreenFirst).size(), 1213U);

    for (const BayerLayout layout : {BayerLayout::GreenFirst, BayerLayout::GreenSecond}) {
        // With 133 rows the last one has no partner to complete a Bayer cell, and it must be
        // restored all the same.
        const WaveletFormat odd = gray8(72, 133);
        const Bytes colours = picture(odd, Content::Smooth);
        EXPECT_EQ(restore(odd, compress(odd, colours, 0, layout)), colours);
    }
}

TEST(WaveletCodec, KeepsDeepAndColorFramesNearlyUnchanged) {
    const WaveletFormat rgb32{WaveletCodecType::Rgb, 64, 64, 4, 32};
    Bytes frame(rgb32.frameSize());
    for (std::size_t i = 0; i < frame.size(); ++i)
        frame[i] = std::array{200, 30, 60, 7}[i % 4];
    // The buffer is filled with 9 to show that restoring leaves the fourth byte of a pixel alone:
    // neither the 7 of the frame nor a zero appears there.
    Bytes restored(frame.size(), 9);
    ASSERT_TRUE(WaveletCodec(rgb32).restore(compress(rgb32, frame, 0), restored.data()));
    EXPECT_THAT(Bytes(restored.end() - 4, restored.end()), ElementsAreArray({200, 30, 59, 9}));

    Bytes deep(gray(12, 64, 64).frameSize());
    // The sample is 0xABF. Only its ten highest bits survive, so it returns as 0xABC. The last
    // sample is checked because the first byte of a frame is kept exactly.
    for (std::size_t i = 0; i < deep.size(); i += 2)
        deep[i] = 0xBF, deep[i + 1] = 0xA;
    const Bytes kept = restore(gray(12, 64, 64), compress(gray(12, 64, 64), deep, 0));
    EXPECT_THAT(Bytes(kept.end() - 2, kept.end()), ElementsAreArray({0xBC, 0xA}));
}

TEST(WaveletCodec, ClampsSamplesToTheirBitDepth) {
    const WaveletFormat format = gray(10, 256, 256);
    Bytes frame(format.frameSize());
    for (std::size_t i = 0; i < frame.size() / 2; ++i)
        frame[2 * i + 1] = i % 7 == 0 ? 0xF0 : 1;
    const Bytes restored = restore(format, compress(format, frame, 0));
    // Starts at 1 because the first byte is stored unchanged: sample 0 keeps its low byte of 0 and
    // so can't become 1023.
    for (std::size_t i = 1; i < frame.size() / 2; ++i)
        ASSERT_EQ(restored[2 * i] | restored[2 * i + 1] << 8, i % 7 == 0 ? 1023 : 256);
}

TEST(WaveletCodec, CanBeUsedOnSeveralThreadsAtOnce) {
    // So many tiles that some are restored while the next ones are read.
    const WaveletFormat format = gray8(1096, 520);
    const Bytes frame = picture(format, Content::Smooth);
    const auto work = [&] {
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(restore(format, compress(format, frame, 0)), frame);
    };
    // Both threads use their own codec objects, so they can only meet in what the codec shares
    // behind them. The join must come before the frame and format that the lambda refers to go out
    // of scope.
    std::thread other(work);
    work();
    other.join();
}

TEST(WaveletCodec, SurvivesDamagedFrames) {
    std::mt19937 random(3);
    const WaveletFormat formats[] = {
        gray8(192, 200), gray(16, 256, 300), {WaveletCodecType::Rgb, 128, 70, 3, 24}};
    for (const WaveletFormat& format : formats) {
        // One codec object restores all the damaged copies, so a failed attempt must not spoil the
        // next one.
        WaveletCodec codec(format);
        const Bytes sound = compress(format, picture(format, Content::Smooth), 0);
        Bytes frame(format.frameSize());
        const auto restores = [&](std::size_t size, const std::function<void(Bytes&)>& damage) {
            // A copy of the exact size: reading beyond it is an error that the sanitizer sees.
            Bytes stored(sound.begin(), sound.begin() + size);
            damage(stored);
            return codec.restore(stored, frame.data());
        };
        // If the undamaged copy didn't restore, the failures expected below would prove nothing.
        ASSERT_TRUE(restores(sound.size(), [](Bytes&) {}));
        // The tiles can be restored without their trailer, but not if parts of them are missing.
        EXPECT_TRUE(restores(sound.size() - trailerSize, [](Bytes&) {}));
        // The steps grow with the size: 0, 1, 2 and so on up to 7, then 9, 11 and ever wider. This
        // tries short inputs densely without taking every length.
        for (std::size_t size = 0; size < sound.size() - trailerSize; size += 1 + size / 7)
            EXPECT_FALSE(restores(size, [](Bytes&) {})) << size;
        // The result is ignored, since a flipped bit can still leave a frame that restores. Only
        // the memory accesses matter here.
        for (int i = 0; i < 300; ++i)
            restores(sound.size(),
                     [&](Bytes& stored) { stored[random() % stored.size()] ^= 1 << random() % 8; });
        for (int i = 0; i < 300; ++i)
            restores(random() % sound.size(), [&](Bytes& stored) {
                // std::ref keeps the generator's state moving; std::generate would otherwise work
                // on a copy, and the next draw would repeat its numbers.
                std::generate(stored.begin(), stored.end(), std::ref(random));
                // The size can be 0, and then there is no first byte to change.
                if (!stored.empty())
                    stored[0] &= 0xF7;
            });
    }
}

} // namespace
} // namespace Wavelet
