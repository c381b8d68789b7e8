/*
 * Runs the encoding and decoding engines, mostly in software, and checks what passes between them.
 * An encoder takes planes of luma and chroma and yields one access unit per picture; a decoder is
 * first initialized with a unit that contains parameter sets and then returns pictures from its
 * own memory. Further tests cover bit rates, error reports, the choice between hardware and
 * software, and the order of pictures after packet loss. Input is either noise, which compresses
 * badly, or flat halves, whose values can be recognized after lossy coding.
 */
#include "common/misb/comp_engine.h"
#include "common/misb/decomp_engine.h"
#include "common/misb/implementation.h"
#include "common/misb/nal_units.h"
#include "common/misb/picture_decoder.h"

#include "tests/h264_stream.h"
#include "tests/log_lines.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using testing::AllOf;
using testing::Each;
using testing::Ge;
using testing::HasSubstr;
using testing::Le;

using Bytes = std::vector<std::uint8_t>;

/// A software engine. It has its default settings, except for those that a test changes.
struct Encoder {
    CompEngine engine{SoftwareImplementation, 7, false};
    EncoderSettings settings{};

    Encoder() { engine.getDefaultSettings(&settings); }

    /// Returns nothing if the picture wasn't encoded.
    AccessUnit unit(const Bytes& luma, const Bytes& cb = {}, const Bytes& cr = {}) {
        // Starts as true, so that the check below fails unless compress() clears it.
        bool isDeviceLost = true;
        // Without chroma, both pointers are null. A cb plane alone holds interleaved chroma, as
        // the tests use it.
        if (!engine.compress(luma.data(), cb.empty() ? nullptr : cb.data(), cr.empty() ? nullptr : cr.data(),
                             0, false, &isDeviceLost))
            return {};
        EXPECT_FALSE(isDeviceLost);
        return {engine.encodedData(), engine.encodedData() + engine.encodedSize()};
    }
};

Bytes noise(std::size_t size) {
    // The generator is static, so successive pictures differ and leave the encoder little to
    // predict from.
    static std::mt19937 random(1);
    Bytes bytes(size);
    std::generate(bytes.begin(), bytes.end(), [] { return std::uint8_t(random()); });
    return bytes;
}

/// Returns a plane whose halves differ, so that rows of a wrong length are noticed.
Bytes halves(int width, int height, int left, int right) {
    Bytes plane(std::size_t(width) * height);
    for (std::size_t n = 0; n < plane.size(); ++n)
        plane[n] = std::uint8_t(int(n % width) < width / 2 ? left : right);
    return plane;
}

TEST(VideoEngines, DecodeEachEncodedPictureImmediately) {
    for (const auto& [width, height] : {std::pair(640, 480), std::pair(1000, 600), std::pair(641, 481)})
        for (const bool interleaved : {true, false}) {
            SCOPED_TRACE(testing::Message() << width << " x " << height << ", interleaved: " << interleaved);
            Encoder encoder;
            ASSERT_TRUE(encoder.engine.init(encoder.settings, width, height));
            const Bytes luma = halves(width, height, 60, 200);
            // Chroma has half the size in both directions, rounded down: 641 x 481 gives 320 x
            // 240.
            const int columns = width / 2, rows = height / 2;
            // An interleaved row holds both components and is therefore as wide as a luma row.
            const Bytes both = halves(width, rows, 90, 90);
            DecompEngine decoder(SoftwareImplementation, 1, false);
            for (int n = 0; n < 4; ++n) {
                const AccessUnit unit = interleaved ? encoder.unit(luma, both)
                                                    : encoder.unit(luma, halves(columns, rows, 90, 150),
                                                                   halves(columns, rows, 150, 90));
                // Repeated for each unit, as initializing a decoder that is already running must
                // do no harm.
                ASSERT_TRUE(decoder.init(unit.data(), int(unit.size())));
                const std::uint8_t* picture = nullptr;
                int format = 0;
                // init() has already received the first unit, so null asks for its picture. Later
                // units have to be passed.
                ASSERT_TRUE(decoder.decode(n ? unit.data() : nullptr, int(unit.size()), &picture, &format));
                EXPECT_EQ(format, 17);
                EXPECT_EQ(decoder.cropWidth(), width / 2 * 2);
                EXPECT_EQ(decoder.cropHeight(), height / 2 * 2);
                const int stride = decoder.codedWidth();
                // Odd widths are first reduced to even ones, then rounded up to whole macroblocks
                // of 16. Adding 14 does both: 641 gives 640, where adding 15 would give 656, and
                // 1000 gives 1008.
                EXPECT_EQ(stride, (width + 14) / 16 * 16);
                const std::uint8_t* const lastRow = picture + stride * (decoder.cropHeight() - 1);
                EXPECT_NEAR(lastRow[20], 60, 3);
                EXPECT_NEAR(lastRow[decoder.cropWidth() - 20], 200, 3);
                // Chroma begins after all coded luma rows, not after the visible ones. Its rows
                // have the same stride, and even offsets hold Cb, odd ones Cr.
                const std::uint8_t* const chroma = picture + stride * (decoder.codedHeight() + rows - 1);
                EXPECT_NEAR(chroma[20], 90, 3);
                EXPECT_NEAR(chroma[21], interleaved ? 90 : 150, 3);
                EXPECT_NEAR(chroma[decoder.cropWidth() - 20], interleaved ? 90 : 150, 3);
            }
        }
}

TEST(CompEngine, IncludesItsParameterSetsInEachKeyFrame) {
    Encoder encoder;
    encoder.settings.gopPicSize = 3;
    ASSERT_TRUE(encoder.engine.init(encoder.settings, 320, 240));
    // Built with an explicit length, because the data contain zero bytes.
    const std::string sps(reinterpret_cast<const char*>(encoder.engine.spsData()), encoder.engine.spsSize());
    const std::string pps(reinterpret_cast<const char*>(encoder.engine.ppsData()), encoder.engine.ppsSize());
    // After the start code, the low five bits of the next byte are the type of the NAL unit: 7 in
    // 0x67 for a sequence parameter set, 8 in 0x68 for a picture parameter set.
    EXPECT_THAT(sps, testing::StartsWith(std::string("\0\0\0\1\x67", 5)));
    EXPECT_THAT(pps, testing::StartsWith(std::string("\0\0\0\1\x68", 5)));
    for (int n = 0; n < 7; ++n) {
        const AccessUnit unit = encoder.unit(noise(320 * 240));
        // With a group size of 3, pictures 0, 3 and 6 are key frames. The others must contain no
        // parameter sets.
        const bool key = n % 3 == 0;
        EXPECT_EQ(encoder.engine.frameType() & 1, key) << n;
        EXPECT_EQ(nalUnit(unit.data(), unit.size(), SequenceParameterSet), key ? sps : "") << n;
        EXPECT_EQ(nalUnit(unit.data(), unit.size(), PictureParameterSet), key ? pps : "") << n;
    }
}

TEST(CompEngine, MarksGrayPicturesAsFullRange) {
    Encoder encoder;
    encoder.settings.chromaMode = 0;
    ASSERT_TRUE(encoder.engine.init(encoder.settings, 320, 240));
    DecompEngine decoder(SoftwareImplementation, 1, false);
    const AccessUnit unit = encoder.unit(halves(320, 240, 0, 255));
    ASSERT_TRUE(decoder.init(unit.data(), int(unit.size())));
    // The picture is available right after init(), without a call of decode().
    const AVFrame* const picture = decoder.picture();
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->color_range, AVCOL_RANGE_JPEG);
    EXPECT_EQ(picture->colorspace, AVCOL_SPC_SMPTE170M);
    EXPECT_EQ(picture->color_trc, AVCOL_TRC_SMPTE170M);
    // Black and white keep the values 0 and 255, so the luma isn't squeezed into the limited range
    // of 16 to 235.
    EXPECT_NEAR(picture->data[0][10], 0, 1);
    EXPECT_NEAR(picture->data[0][310], 255, 1);
}

/// Encodes noise, which needs far more than any of these rates.
TEST(CompEngine, KeepsTheBitRateOfEachRateControlMethod) {
    // The limits follow from the target of 1000 and the maximum of 2000 set below. Quality 18 runs
    // up to the maximum, while 51 is too coarse to reach the target. The upper limit of 6144 is
    // the rate of the raw luma: 320 * 240 bytes * 8 bits * 10 pictures per second.
    const struct {
        const char* name;
        void (*choose)(EncoderSettings&);
        int minKbps, maxKbps;
    } cases[] = {
        {"constant rate", [](EncoderSettings& s) { s.rateControlMethod = 1; }, 900, 1100},
        {"variable rate", [](EncoderSettings& s) { s.rateControlMethod = 2; }, 900, 1400},
        {"average rate", [](EncoderSettings& s) { s.rateControlMethod = 4; }, 900, 1600},
        {"quality with a maximum", [](EncoderSettings& s) { s.rateControlMethod = 14, s.qvbrQuality = 18; },
         1600, 2200},
        {"quality alone", [](EncoderSettings& s) { s.rateControlMethod = 14, s.qvbrQuality = 51; }, 1, 900},
        {"coarse quantiser", [](EncoderSettings& s) { s.rateControlMethod = 3, s.qpI = s.qpP = 51; }, 1, 900},
        {"fine quantiser", [](EncoderSettings& s) { s.rateControlMethod = 3, s.qpI = s.qpP = 20; }, 4000,
         6144},
    };
    for (const auto& choice : cases) {
        SCOPED_TRACE(choice.name);
        Encoder encoder;
        encoder.settings.targetKbps = 1000;
        encoder.settings.maxKbps = 2000;
        encoder.settings.frameRate = 10;
        // Comes after the common settings, so that a case can override them.
        choice.choose(encoder.settings);
        ASSERT_TRUE(encoder.engine.init(encoder.settings, 320, 240));
        std::size_t bytes = 0;
        for (int n = 0; n < 60; ++n)
            bytes += encoder.unit(noise(320 * 240)).size();
        // 60 pictures at 10 per second last 6 seconds, so 750000 bytes make 1000 kbit/s.
        EXPECT_THAT(bytes * 8 / 6 / 1000, AllOf(Ge(choice.minKbps), Le(choice.maxKbps)));
    }
}

TEST(CompEngine, LimitsEachPictureToTheBufferSize) {
    Encoder encoder;
    encoder.settings.targetKbps = 10000;
    encoder.settings.bufferSizeInKB = 60;
    ASSERT_TRUE(encoder.engine.init(encoder.settings, 640, 480));
    std::vector<std::size_t> sizes;
    for (int n = 0; n < 35; ++n)
        sizes.push_back(encoder.unit(noise(640 * 480)).size());
    // An empty unit would mean a picture that wasn't encoded, so dropping pictures is no way to
    // keep the limit. Raw luma has 307200 bytes, five times the 61440 allowed.
    EXPECT_THAT(sizes, Each(AllOf(Ge(1u), Le(60u * 1024))));
}

TEST(CompEngine, ReportsWhyInitializationFailedAndCanRetry) {
    Encoder encoder;
    // Before init(), encoding fails without any output.
    EXPECT_TRUE(encoder.unit(Bytes(320 * 240)).empty());
    EXPECT_FALSE(encoder.engine.init(encoder.settings, 0, 240));
    char whole[256] = {}, part[12];
    encoder.engine.getLastError(whole, sizeof whole);
    EXPECT_THAT(whole, testing::StartsWith("Encoder 7: Encoder->Init failed with error code"));
    // Marks the byte behind the 10 that getLastError() may fill. "Encoder 7:" takes all of them,
    // so a text that is cut off gets no terminating zero.
    part[10] = '!';
    encoder.engine.getLastError(part, 10);
    EXPECT_EQ(std::string(part, 11), "Encoder 7:!");
    EXPECT_TRUE(encoder.engine.init(encoder.settings, 320, 240)); // the failure has no lasting effect
    EXPECT_TRUE(encoder.engine.close());
    EXPECT_EQ(encoder.engine.encodedSize(), 0u);
    EXPECT_EQ(encoder.engine.spsSize(), 0);
}

TEST(DecompEngine, InitializesOnlyWithParameterSets) {
    const std::vector<AccessUnit> units = H264Stream().units();
    DecompEngine decoder(SoftwareImplementation, 1, false);
    EXPECT_FALSE(decoder.decode(units[0].data(), int(units[0].size()), nullptr, nullptr));
    // The second unit is no key frame and has no parameter sets. The failure must leave the
    // decoder uninitialized but usable for the next attempt.
    EXPECT_FALSE(decoder.init(units[1].data(), int(units[1].size())));
    EXPECT_FALSE(decoder.isInitialized());
    EXPECT_TRUE(decoder.init(units[0].data(), int(units[0].size())));
    EXPECT_TRUE(decoder.isInitialized());
}

TEST(DecompEngine, ReportsThePictureSizeEvenIfNoPictureIsReady) {
    // B pictures make the decoder hold pictures back. The height of 242 isn't a multiple of 16 and
    // is coded as 256.
    const std::vector<AccessUnit> units =
        H264Stream{.width = 324, .height = 242, .pictures = 12, .bPictures = 2}.units();
    DecompEngine decoder(SoftwareImplementation, 1, false);
    ASSERT_TRUE(decoder.init(units[0].data(), int(units[0].size())));
    int withoutPicture = 0;
    for (const AccessUnit& unit : units) {
        // Checked before each decode() call, so the size has to be known from init() alone.
        EXPECT_EQ(decoder.cropWidth(), 324);
        EXPECT_EQ(decoder.codedHeight(), 256);
        EXPECT_EQ(decoder.chromaFormat(), 1);
        // Adds 1 for each unit that yields no picture. The address comparison finds the first
        // unit, which init() already has.
        withoutPicture +=
            !decoder.decode(&unit == &units[0] ? nullptr : unit.data(), int(unit.size()), nullptr, nullptr);
    }
    // Without such a unit, the loop wouldn't have tested the case at all.
    EXPECT_GT(withoutPicture, 0);
}

/// Works on any computer: if there is no hardware, the session must use software.
TEST(VideoEngines, ReportWhetherTheyUseHardware) {
    LogLines log;
    const auto encoder = qvCreateEncoder(true, 3, true);
    const bool hardware = encoder->implementationKind() == 1;
    // Once the session exists, its kind must be settled as 1 or 0. The value 2, for an undecided
    // kind, isn't accepted.
    EXPECT_EQ(encoder->implementationKind(), hardware ? 1 : 0);
    EXPECT_EQ(encoder->hardwareAdapter() > 0, hardware);
    EXPECT_THAT(
        log.take(),
        testing::AllOf(testing::Contains(HasSubstr("QVMISB ENC3: CompEngine: Requested Impl: Hardware Any")),
                       testing::Contains(HasSubstr(hardware ? "Actual Impl: Hardware VAAPI Version: "
                                                            : "Actual Impl: Software Version: "))));
    EncoderSettings settings;
    encoder->getDefaultSettings(&settings);
    EXPECT_EQ(settings.rateControlMethod, hardware ? 14 : 1);
    EXPECT_TRUE(encoder->init(settings, 640, 480));

    const AccessUnit unit = H264Stream().units().front();
    const auto decoder = qvCreateDecoder(true, 4, false);
    EXPECT_EQ(decoder->requestedImplementation(), 4);
    // Unlike the encoder above, which also initializes without hardware, this decoder must fail
    // there instead of changing to software.
    EXPECT_EQ(decoder->init(unit.data(), int(unit.size())), hardware);
    EXPECT_TRUE(qvCreateDecoder(false, 4, false)->init(unit.data(), int(unit.size())));
}

TEST(EngineImplementation, DeterminesTextKindAndAdapter) {
    // Kind is 0 for software, 1 for hardware with a definite adapter and 2 for the rest. Adapters
    // count from 1, and 0 means none: 0x104 names hardware, but no particular adapter, so it gives
    // 2 and 0.
    const struct {
        int value;
        const char* text;
        int kind, adapter;
    } cases[] = {
        {0, "Auto", 2, 0},
        {1, "Software", 0, 0},
        {0x402, "Hardware VAAPI", 1, 1},
        {6, "Hardware3", 1, 3},
        {0x104, "Hardware Any Any", 2, 0},
        {0x309, "D3D11", 2, 0},
        {0xF0F, "0xf0f", 2, 0},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(implementationText(one.value), one.text);
        EXPECT_EQ(implementationKind(one.value), one.kind) << one.text;
        EXPECT_EQ(hardwareAdapter(one.value), one.adapter) << one.text;
    }
}

TEST(PictureDecoder, NeverGoesBackInTimeAfterALostKeyFrame) {
    // shownAs maps the coding order within a group to the display order: the second picture sent
    // is shown as number 3, after the two B pictures that follow it.
    constexpr int group = 12, shownAs[group] = {0, 3, 1, 2, 6, 4, 5, 9, 7, 8, 11, 10};
    const std::vector<AccessUnit> units =
        H264Stream{.pictures = 4 * group, .keyFrames = group, .bPictures = 2}.units();
    PictureDecoder decoder(256, false, false);
    std::vector<std::uint64_t> shown;
    for (int n = 0; n < int(units.size()); ++n) {
        // Drops the key frame of the second group and the picture after it. The rest of that group
        // then lacks its references.
        if (n == group || n == group + 1)
            continue;
        // Timestamps follow the display order and start at 1: unit 14 is the third of its group
        // and gets 1 + 12 + 1 = 14.
        const H264MISBPacket packet{.payload{units[n].data(), units[n].size()},
                                    .timestamp = std::uint64_t(1 + n / group * group + shownAs[n % group])};
        if (const auto picture = decoder.decode(packet))
            shown.push_back(picture->timestamp);
    }
    // The damaged group may yield nothing. The other three have 36 pictures, of which at least 32
    // must appear, as some can remain in the decoder at the end.
    EXPECT_GT(shown.size(), 3u * group - 5);
    EXPECT_TRUE(std::is_sorted(shown.begin(), shown.end())) << testing::PrintToString(shown);
}

} // namespace
