/*
 * Feeds the "Unpack" filter a single row of two 12-bit pixels packed into three bytes and checks
 * the 16-bit samples that come out. The pack type comes from the frame unless the setting forces
 * another one, and the label is then cleared. Frames that end up with no pack type are rejected,
 * both when processing and when asking for the output type.
 */
#include "common/data/video_data_type.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <gmock/gmock.h>

using namespace Common;
using testing::ElementsAre;

namespace {

using Text = Bastra::String;

/// Two 12-bit pixels in three bytes.
FrameHandle packedFrame(PackType packType) {
    const std::uint8_t bytes[] = {0x12, 0x34, 0x56};
    const DataTypeHandle type = VideoDataType::create(12, 2, 3, 1, VideoFormat::Monochrome);
    type->getMutableAttribute(DataType::Attribute::PackType) = static_cast<std::uint32_t>(packType);
    return Frame::create(type, Buffer::create(bytes, sizeof bytes), Timestamp(), 0);
}

std::vector<int> samples(const FrameHandle& frame) {
    // Reads four bytes, so it may only be used on unpacked frames; a packed buffer has just three.
    const auto* data = reinterpret_cast<const std::uint16_t*>(frame->getBuffer()->getData());
    return {data, data + 2};
}

TEST(UnpackFilter, DescribesItsSetting) {
    const auto filter = filterStep("Unpack");
    EXPECT_EQ(choicesOf(filter, "Pack Type"),
              "Auto, Bitwise - LSB, Bitwise - MSB, 10-bit pixel to 12-bits, /Auto");
    EXPECT_STREQ(
        Setting::description(*filter.settingsInfo().find("Pack Type")->second)->text.c_str(),
        "Forces the data to be interpreted as the specified pack type in case it is labelled with an "
        "incorrect pack type.");
}

TEST(UnpackFilter, UsesThePackTypeOfTheFrameUnlessOverridden) {
    const FrameHandle input = packedFrame(PackType::BitwiseLsb);
    FrameHandle frame = input;
    filterStep("Unpack").process(frame);
    // The first pixel takes its upper four bits from the low half of the middle byte, the second
    // its lower four from the high half: 0x412 and 0x563.
    EXPECT_THAT(samples(frame), ElementsAre(0x412, 0x563));
    EXPECT_EQ(getPackType(frame->getDataType()), PackType::None);

    auto forced = filterStep("Unpack", {{"Pack Type", Text("Bitwise - MSB")}});
    // process() has replaced the handle, so the packed frame must be put back first.
    frame = input;
    forced.process(frame);
    // Here the outer bytes hold the upper eight bits of both pixels. The first becomes 0x12
    // followed by the low half of 0x34, the second 0x56 followed by the high half.
    EXPECT_THAT(samples(frame), ElementsAre(0x124, 0x563));
    EXPECT_EQ(getStride(forced.outputDataType(input->getDataType())), 4);

    frame = packedFrame(PackType::None);
    forced.process(frame);
    EXPECT_THAT(samples(frame), ElementsAre(0x124, 0x563));

    // The shared input must keep its label and its three bytes after two conversions.
    EXPECT_EQ(getPackType(input->getDataType()), PackType::BitwiseLsb);
    EXPECT_EQ(input->getBuffer()->getSize(), 3);
}

TEST(UnpackFilter, RejectsFramesThatAreNotPacked) {
    const char* const expectedError = "Video format \"Monochrome 12-bit 2x1\" not supported.";
    // "None" is accepted although it isn't among the offered choices, and it overrides the label
    // of a packed frame.
    const std::pair<const char*, PackType> cases[] = {{"Auto", PackType::None},
                                                      {"None", PackType::BitwiseLsb}};
    for (const auto& [setting, packType] : cases) {
        auto filter = filterStep("Unpack", {{"Pack Type", Text(setting)}});
        FrameHandle frame = packedFrame(packType);
        EXPECT_EQ(raisedText([&] { filter.process(frame); }), expectedError);
        EXPECT_EQ(raisedText([&] { filter.outputDataType(frame->getDataType()); }), expectedError);
    }
    // Names are case-sensitive, and a wrong one already fails when the filter is created.
    EXPECT_EQ(raisedText([] {
                  filterStep("Unpack", {{"Pack Type", Text("auto")}});
              }),
              "Can't determine pack type for string \"auto\".");
}

} // namespace
