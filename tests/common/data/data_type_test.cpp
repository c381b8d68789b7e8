/*
 * Pins down how video data types are named, described, measured, compared and rejected when
 * invalid. Most tests create a type from bit depth, width, stride, height and format, then query
 * it through free functions or the handle. Errors are compared as text: raisedText() runs a
 * function and returns its message. Attributes can be changed after creation, so several tests
 * alter a type step by step and the order of their lines matters.
 */
#include "common/data/video_data_type.h"
#include "tests/raised_text.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Common {
namespace {

using Attribute = DataType::Attribute;

// Hands the type back, so that a test can create it, give it a rate and describe it in one
// expression.
DataTypeHandle withRate(DataTypeHandle type, double rate) {
    type->getMutableAttribute(Attribute::FrameRate) = rate;
    return type;
}

} // namespace

TEST(VideoFormat, CanBeFoundByEachOfItsNames) {
    std::uint32_t index = 0;
    for (const Bastra::String& display : videoFormatNameList()) {
        // The list must be in the order of the enumeration, because the position of a display name
        // is taken as the value of its format.
        const auto format = static_cast<VideoFormat>(index++);
        EXPECT_EQ(videoFormatToString(format), display);
        for (const Bastra::String& name : videoFormatNames(format))
            EXPECT_EQ(videoFormatFromString(name.c_str()), format) << name;
    }
    // Catches a format added to the enumeration without a display name, or the other way round.
    EXPECT_EQ(index, videoFormatCount);
    // These are names other than the display texts' exact enumerators, and the format each one
    // yields is fixed here because the text alone doesn't tell it.
    EXPECT_EQ(videoFormatFromString("YCbCr 4:2:2"), VideoFormat::YCbCr422Bt601);
    EXPECT_EQ(videoFormatFromString("YUV 4:2:0 Planar (YV12)"), VideoFormat::Yuv420SemiPlanar);
    EXPECT_EQ(videoFormatFromString("BGR30"), VideoFormat::Bgr30);
    EXPECT_EQ(raisedText([] { videoFormatFromString("monochrome"); }),
              "Can't determine video format from string \"monochrome\".");
    EXPECT_EQ(raisedText([] { videoFormatToString(VideoFormat(-1)); }), "Unsupported video format \"-1\".");
}

TEST(VideoFormat, IsRgbOnlyIfTheBitDepthMatches) {
    // The depth matters for some formats only: Rgb24 with 8 bits is refused, but Rgb30 passes with
    // 0 and Argb with 7.
    EXPECT_TRUE(isRgbFormat(VideoFormat::Bgr24, 24));
    EXPECT_FALSE(isRgbFormat(VideoFormat::Rgb24, 8));
    EXPECT_TRUE(isRgbFormat(VideoFormat::Rgb30, 0));
    EXPECT_TRUE(isRgbFormat(VideoFormat::Argb, 7));
    EXPECT_FALSE(isRgbFormat(VideoFormat::Monochrome, 0));
    EXPECT_FALSE(isBayerFormat(VideoFormat(99)));
}

TEST(PackType, CanBeFoundByItsName) {
    // Values 0 to 5 are the supported pack types. 6 is the first that must be refused below.
    for (std::uint32_t type = 0; type < 6; ++type)
        EXPECT_EQ(packTypeFromString(packTypeNames(PackType(type)).front().c_str()), PackType(type));
    EXPECT_EQ(packTypeToString(PackType::BitwiseMsb), "Bitwise - MSB");
    EXPECT_EQ(raisedText([] { packTypeToString(PackType(6)); }), "Unsupported pack type \"6\".");
    EXPECT_EQ(raisedText([] { packTypeFromString("none"); }),
              "Can't determine pack type for string \"none\".");
}

TEST(VideoDataType, ToStringDescribesFormatSizeAndFrameRate) {
    const DataTypeHandle type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    EXPECT_EQ(withRate(type, 30)->toString(), "Monochrome 8-bit 640x480 30.00 fps");
    type->getMutableAttribute(Attribute::Interlaced) = true;
    // An infinite rate is left out of the text, and the interlaced flag adds the "i" directly
    // after the height.
    EXPECT_EQ(withRate(type, INFINITY)->toString(), "Monochrome 8-bit 640x480i");
    // Neither the depth nor the stride of 1920 is shown for BGR24. No rate was set, so none
    // appears either.
    EXPECT_EQ(VideoDataType::create(24, 640, 1920, 480, VideoFormat::Bgr24)->toString(), "BGR24 640x480");
    // A size of zero is omitted, but the spaces around it stay, hence the two spaces in the
    // expected text.
    EXPECT_EQ(withRate(VideoDataType::create(8, 0, 0, 0, VideoFormat::Monochrome), 25)->toString(),
              "Monochrome 8-bit  25.00 fps");
}

TEST(VideoDataType, CalculatesImageSizesAndDetectsOverflows) {
    // byStride is stride times height. byPixels fits the larger of the stride and the bytes that a
    // row's pixels need: 100 pixels of 24 bits need 300 bytes against a stride of 200, so two rows
    // give 600, while 100 pixels of 12 bits need 200 against 256 and give 512.
    struct Case {
        DataTypeHandle type;
        std::uint32_t byStride, byPixels;
    };
    for (const auto& [type, byStride, byPixels] :
         {Case{VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome), 307200, 307200},
          Case{VideoDataType::create(24, 100, 200, 2, VideoFormat::Rgb24), 400, 600},
          Case{VideoDataType::create(8, 100, 0, 2, VideoFormat::Rgb32), 0, 800},
          Case{VideoDataType::create(12, 100, 256, 2, VideoFormat::Monochrome), 512, 512}}) {
        EXPECT_EQ(type->getSize(true), byStride) << type->toString();
        EXPECT_EQ(type->getSize(false), byPixels) << type->toString();
    }
    // 65536 * 65536 is 2^32, which 32 bits would wrap to 0. Both ways of calculating must raise an
    // error instead.
    const DataTypeHandle huge = VideoDataType::create(8, 65536, 65536, 65536, VideoFormat::Monochrome);
    EXPECT_NE(raisedText([&] { huge->getSize(true); }), "");
    EXPECT_NE(raisedText([&] { huge->getSize(false); }), "");
    // Depth, width and height are 2^32 - 1 each, so that their product exceeds even 64 bits.
    const DataTypeHandle overflow = VideoDataType::create(~0u, ~0u, 1, ~0u, VideoFormat::Monochrome);
    EXPECT_NE(raisedText([&] { overflow->getSize(false); }), "");
}

TEST(VideoDataType, CalculatesBytesPerPixelAndRowPadding) {
    // The format can outweigh the depth: with 8 bits, Yuv422 takes 2 bytes and Bgr48 takes 6. The
    // 12 bits of a Bayer pixel are rounded up to 2 bytes.
    EXPECT_EQ(getBytesPerPixel(VideoDataType::create(8, 2, 4, 2, VideoFormat::Yuv422)), 2);
    EXPECT_EQ(getBytesPerPixel(VideoDataType::create(8, 2, 12, 2, VideoFormat::Bgr48)), 6);
    EXPECT_EQ(getBytesPerPixel(VideoDataType::create(32, 2, 8, 2, VideoFormat::Argb)), 4);
    EXPECT_EQ(getBytesPerPixel(VideoDataType::create(12, 2, 4, 2, VideoFormat::BayerBggr)), 2);
    // 100 pixels of 2 bytes fill 200 of the 256 bytes, which leaves 56.
    EXPECT_EQ(getPaddingBytes(VideoDataType::create(12, 100, 256, 2, VideoFormat::Monochrome)), 56);
    EXPECT_EQ(getPaddingBytes(VideoDataType::create(8, 100, 256, 2, VideoFormat::Uyv422)), 56);
    // One byte less than the 200 that a row needs.
    const DataTypeHandle tight = VideoDataType::create(12, 100, 199, 2, VideoFormat::Monochrome);
    EXPECT_EQ(raisedText([&] { getPaddingBytes(tight); }),
              "The number of padding bytes appears to be negative.");
}

TEST(VideoDataType, EqualsItsCloneUntilAnAttributeChanges) {
    const DataTypeHandle type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    // Neither value was passed to create(): the mask then has all bits set, and the original width
    // is the width itself.
    EXPECT_EQ(getReductionBitMask(type), ~0ull);
    EXPECT_EQ(getOriginalWidth(type), 640);
    for (std::uint32_t index = 0; index < DataType::attributeCount; ++index) {
        // A fresh clone for each attribute shows that a single difference is enough, and that
        // equals() leaves out no attribute.
        const DataTypeHandle clone = type->clone();
        EXPECT_TRUE(type->equals(clone));
        clone->getMutableAttribute(Attribute(index)) = std::int64_t(-1);
        EXPECT_FALSE(type->equals(clone)) << index;
    }
    EXPECT_FALSE(type->equals({}));
}

TEST(VideoDataType, RejectsUnsupportedAttributesAndTypes) {
    const DataTypeHandle type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    EXPECT_EQ(raisedText([&] { type->getAttribute(Attribute(12)); }), "Attribute \"\" is not supported.");
    EXPECT_EQ(raisedText([&] { type->checkType(DataType::Type::Gps); }),
              "Datatype type is \"Video\" but expected type \"GPS\".");
    EXPECT_EQ(raisedText([] { getVideoFormat(DataTypeHandle()); }), "Can't get format.");
    EXPECT_EQ(raisedText([] { getPackType(DataTypeHandle()); }), "Can't get pack type.");
    EXPECT_EQ(raisedText([] { getWidth(DataTypeHandle()); }), "Empty handle");
    // The attribute accepts any type that its variant can hold, but getStride() expects one
    // particular type and throws for this one. setStride() stores the right type again.
    type->getMutableAttribute(Attribute::Stride) = std::uint64_t(1);
    EXPECT_THROW(getStride(type), boost::bad_get);
    setStride(*type, 640);
    EXPECT_EQ(getStride(type), 640);
}

} // namespace Common
