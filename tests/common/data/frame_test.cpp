/*
 * Exercises the life of a frame: validation against its data type, cloning, creation of an output
 * frame and access to single pixels. A frame joins a data type, which tells how many bytes the
 * image needs, with a buffer that may hold fewer. Timestamp, frame number and conversion steps
 * travel along as metadata and are compared separately, because clones and output frames must
 * carry them over.
 */
#include "common/data/frame.h"
#include "common/data/video_data_type.h"
#include "tests/raised_text.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

// The type describes 640 * 480 = 307200 bytes whatever the buffer's size. The metadata differ from
// the defaults, so that a copy that omits them is noticed.
FrameHandle frameOf(std::uint64_t bytes) {
    const auto type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    const FrameHandle frame = Frame::create(type, Buffer::create(bytes), Timestamp(5), 7);
    frame->getConversionSteps().push_back(Conversion::Step("Debayer"));
    return frame;
}

void expectSameMetadata(const Frame& frame, const Frame& other) {
    EXPECT_EQ(frame.getTimestamp(), other.getTimestamp());
    EXPECT_EQ(frame.getFrameNumber(), other.getFrameNumber());
    EXPECT_EQ(frame.getConversionSteps(), other.getConversionSteps());
}

} // namespace

TEST(Frame, ValidateRejectsBuffersSmallerThanTheImage) {
    EXPECT_EQ(raisedText([] { frameOf(307200)->validate(DataType::Type::Video); }), "");
    const FrameHandle frame = frameOf(307200);
    // The offset takes one byte away from the usable part of the buffer.
    frame->getBuffer()->setOffset(1);
    EXPECT_EQ(raisedText([&] { frame->validate(DataType::Type::Video); }),
              "This frame has 307199 bytes which is smaller than the expected size of 307200 bytes.");
    // This frame is still too small, so the message also shows that the type is checked before the
    // size.
    EXPECT_EQ(raisedText([&] { frame->validate(DataType::Type::Gps); }),
              "Datatype type is \"Video\" but expected type \"GPS\".");
    EXPECT_EQ(raisedText([] { Frame::create({}, {}, Timestamp(), 0)->validate(DataType::Type::Video); }),
              "Empty handle");
}

TEST(Frame, CloneSharesNoDataWithTheOriginal) {
    const FrameHandle frame = frameOf(307200);
    frame->getBuffer()->getData()[9] = 1;
    const FrameHandle clone = frame->clone(defaultAllocator);
    expectSameMetadata(*clone, *frame);
    EXPECT_TRUE(clone->getDataType()->equals(frame->getDataType()));
    // Comparing handles tells whether both refer to the same object, whereas equals() compares the
    // contents.
    EXPECT_NE(clone->getDataType(), frame->getDataType());
    // The increment changes the clone after the comparison, and the frame must not see it.
    EXPECT_EQ(clone->getBuffer()->getData()[9]++, 1);
    EXPECT_EQ(frame->getBuffer()->getData()[9], 1);
}

TEST(Frame, CreatesAnOutputFrameForAConversion) {
    const FrameHandle frame = frameOf(307200);
    const auto type = VideoDataType::create(24, 1920, 5760, 1080, VideoFormat::Rgb24);
    const FrameHandle result = frame->createWithDataType(type, 16, defaultAllocator);
    // 5760 * 1080 = 6220800 bytes for the image, plus the 16 extra bytes requested.
    EXPECT_EQ(result->getBuffer()->getSize(), 6220816);
    EXPECT_TRUE(result->getDataType()->equals(type));
    EXPECT_NE(result->getDataType(), type);
    expectSameMetadata(*result, *frame);
    // The empty allocator is a boost::function without a target, which throws when called.
    EXPECT_THROW(frame->createWithDataType(type, 0, {}), boost::bad_function_call);

    const FrameHandle other = Frame::create(type, Buffer::create(0), Timestamp(), 0);
    // An empty source handle is accepted and leaves the metadata as they are.
    other->copyMetadataFrom({}, {});
    EXPECT_EQ(other->getFrameNumber(), 0);
    other->copyMetadataFrom(frame, {});
    expectSameMetadata(*other, *frame);
}

TEST(Frame, ReadsAndWritesSinglePixels) {
    // Pixels take 2 bytes, so (2, 1) lies at 1 * 8 + 2 * 2 = 12. The buffer of 14 bytes ends right
    // after it, without padding for the last row.
    const auto type = VideoDataType::create(12, 3, 8, 2, VideoFormat::Monochrome);
    const FrameHandle frame = Frame::create(type, Buffer::create(14), Timestamp(), 0);
    frame->getBuffer()->zeroFrom(0);
    frame->setPixel(2, 1, 0xABC);
    EXPECT_EQ(frame->getBuffer()->getData()[12], 0xBC);
    // Sets the four bits above the 12-bit value. getPixel() has to mask them out.
    frame->getBuffer()->getData()[13] |= 0xF0;
    EXPECT_EQ(frame->getPixel(2, 1), 0xABC);
    EXPECT_EQ(raisedText([&] { frame->getPixel(3, 0); }), "Invalid \"x\" value. Must be less than 3");
    EXPECT_EQ(raisedText([&] { frame->getPixel(0, -1); }), "Invalid \"y\" value. Must be less than 2");
    EXPECT_EQ(raisedText([&] { frame->setPixel(0, 0, 4096); }),
              "Invalid pixel value. Must be less than 4095");
    // Cuts off the second byte of the pixel at 12.
    frame->getBuffer()->setSize(13);
    EXPECT_NE(raisedText([&] { frame->getPixel(2, 1); }), "");
    // The frame uses the type passed to create(), so it sees this change too.
    setBitDepth(*type, 7);
    EXPECT_EQ(raisedText([&] { frame->getPixel(0, 0); }), "Unsupported bit depth \"7\".");
}

} // namespace Common
