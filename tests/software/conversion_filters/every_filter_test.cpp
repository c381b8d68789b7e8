/*
 * Runs each filter that the program lists over a grid of settings, pixel formats, sizes and
 * paddings, and checks properties that hold for whichever filter it is instead of particular pixel
 * values. variations() and allKinds() span the grid, and converted() runs one frame and turns a
 * rejection into an empty optional. The main test compares two runs whose new memory was filled
 * differently. That fill is a malloc setting of the whole process, so the fixture's destructor
 * switches it off again.
 */
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <QString>

#include <algorithm>
#include <optional>

#include <malloc.h>

using namespace Common;

namespace {

using Settings = std::vector<Setting::Values::value_type>;

/// Returns the filter's default settings, and settings whose integers affect even small pictures. Both are
/// repeated with each choice of each selection, and with each switch inverted.
std::vector<Settings> variations(const char* filter) {
    std::vector<Settings> result;
    const Setting::MetaDataMap descriptions = filterStep(filter).settingsInfo();
    // Each integer is 3, moved into the setting's own range: 8 to 20 gives 8, and 0 to 1 gives 1.
    Settings numbers;
    for (const auto& [name, description] : descriptions)
        if (const auto* number = boost::get<Setting::IntegerType::MetaData>(description.get()))
            numbers.push_back(
                {name, std::clamp(3, number->minimum.value_or(3), number->maximum.value_or(3))});
    // The empty base comes first, so element 0 of the result stands for the defaults.
    // ConvertsOrRejectsEveryFrame relies on this when it gives index 0 the finer steps.
    for (const Settings& base : {Settings{}, numbers}) {
        // Starts from the base again, so a single switch or choice is added to it at a time.
        const auto add = [&](const Setting::Name& name, const Setting::Value& value) {
            result.push_back(base);
            result.back().push_back({name, value});
        };
        result.push_back(base);
        for (const auto& [name, description] : descriptions) {
            if (const auto* flag = boost::get<Setting::BooleanType::MetaData>(description.get()))
                add(name, !flag->defaultValue);
            if (const auto* selection = boost::get<Setting::SelectionType::MetaData>(description.get()))
                for (const auto& choice : selection->possibleValues)
                    add(name, choice.value);
        }
    }
    return result;
}

struct Kind {
    VideoFormat format;
    unsigned depth;
};

std::vector<Kind> allKinds() {
    std::vector<Kind> kinds;
    // Treats the formats as consecutive numbers from zero, so a new one is included as soon as
    // videoFormatCount grows.
    for (std::uint32_t i = 0; i < videoFormatCount; ++i) {
        const auto format = static_cast<VideoFormat>(i);
        const bool isArgb = format == VideoFormat::Argb || format == VideoFormat::Abgr;
        if (isRgbFamily(format))
            kinds.push_back({format, isArgb ? 32 : 8 * bytesPerPixel(format, 0)});
        else
            for (const unsigned depth : {8, 12, 16})
                kinds.push_back({format, depth});
    }
    // The depths in the loop end at 16, so this one has to be added separately.
    kinds.push_back({VideoFormat::Monochrome, 32});
    return kinds;
}

/// Sets the value of all bytes in newly allocated memory. 0xFF isn't possible: it leaves the memory as it is.
void fillNewStorageWith(std::uint8_t byte) {
    // glibc fills new blocks with the complement of this value. 0xFE is therefore passed as 0x01
    // and arrives in memory as 0xFE.
    mallopt(M_PERTURB, byte ^ 0xFF);
}

/// Returns nothing if the filter rejects the frame.
std::optional<Pixels> converted(Bastra::DataConversionWrapper& filter, const FrameHandle& input) {
    // A second handle lets the caller's own one still refer to the input after the conversion.
    FrameHandle frame = input;
    if (!raisedText([&] { filter.process(frame); }).empty())
        return std::nullopt;
    // The type that the filter announces for an input has to be the type that it delivers.
    EXPECT_TRUE(frame->getDataType()->equals(filter.outputDataType(input->getDataType())));
    frame->validate(DataType::Type::Video);
    return pixelsOf(frame);
}

class EveryFilter : public testing::TestWithParam<std::string> {
protected:
    ~EveryFilter() override { mallopt(M_PERTURB, 0); }

    const char* name() const { return GetParam().c_str(); }
};

/// Each frame is converted or rejected. The input stays unchanged, and no byte of the result depends on what
/// its memory contained before.
TEST_P(EveryFilter, ConvertsOrRejectsEveryFrame) {
    const std::vector<Settings> settings = variations(name());
    const std::vector<Kind> kinds = allKinds();
    for (std::size_t i = 0; i < settings.size(); ++i) {
        // One filter handles all frames of a variation, so it also has to cope with formats and
        // sizes that change between frames.
        auto filter = filterStep(name(), settings[i]);
        const unsigned step = i == 0 ? 1 : 4; // sizes 1, 5 and 9
        for (const auto& [format, depth] : kinds)
            for (const unsigned padding : {0, 5})
                for (unsigned width = 1; width <= 9; width += step)
                    for (unsigned height = 1; height <= 9; height += step) {
                        // Padding makes the rows longer than their pixels: 3 pixels of 2 bytes and
                        // a padding of 5 give a stride of 11.
                        const unsigned stride = width * bytesPerPixel(format, depth) + padding;
                        // This is the size of planar 4:2:0 pictures: a stride of 6 and a height of
                        // 4 give 36 bytes.
                        const Pixels pixels = noise(stride * height * 3 / 2);
                        const FrameHandle frame = testFrame(format, depth, width, stride, height, pixels);
                        fillNewStorageWith(0x00);
                        const auto overZeros = converted(filter, frame);
                        fillNewStorageWith(0xFE);
                        const auto overOnes = converted(filter, frame);
                        // Empty optionals are equal, so a rejected frame passes if it is rejected
                        // both times and left unchanged.
                        ASSERT_TRUE(overZeros == overOnes && pixelsOf(frame) == pixels)
                            << frame->getDataType()->toString() << ", padding " << padding << ", variation "
                            << i;
                    }
    }
}

/// Programs may load filters without providing any services to them.
TEST_P(EveryFilter, WorksWithoutAHost) {
    // The first null replaces the host implementation that filterStep() provides. Results are
    // dropped because a rejection is acceptable, but the checks in converted() still apply.
    Bastra::DataConversionWrapper filter({name()}, CONVERSION_FILTERS, nullptr, nullptr);
    for (const VideoFormat format : {VideoFormat::Rgb24, VideoFormat::BayerRggb})
        converted(filter, testFrame(format, 8, 8, 24, 4, noise(96)));
}

TEST_P(EveryFilter, ExceptUnpackRejectsPackedFrames) {
    auto filter = filterStep(name());
    for (const PackType packType : {PackType::BitwiseLsb, PackType::BitwiseMsb, PackType::Pixel10To12})
        for (const VideoFormat format :
             {VideoFormat::Monochrome, VideoFormat::BayerRggb, VideoFormat::YCbCr422Bt601}) {
            // A row has 8 pixels, with two samples each in YCbCr 4:2:2. At one and a half bytes
            // per sample, the stride is 12 or 24, and four rows take 48 or 96 bytes. Eight 10-bit
            // samples without gaps need only 10 of the 12 bytes.
            const unsigned samples = format == VideoFormat::YCbCr422Bt601 ? 16 : 8;
            const FrameHandle input = testFrame(format, 10, 8, 3 * samples / 2, 4, noise(6 * samples));
            setPackType(*input->getDataType(), packType);
            FrameHandle frame = input;
            const std::string error = raisedText([&] { filter.process(frame); });
            // The whole message is compared, so a filter that fails for another reason doesn't
            // pass.
            EXPECT_EQ(error,
                      GetParam() == "unpack"
                          ? ""
                          : text("Video format \"", input->getDataType()->toString(), "\" not supported."));
        }
}

std::vector<std::string> filterNames() {
    std::vector<std::string> names;
    for (const Bastra::String& name : Bastra::DataConversionWrapper::listFilters(CONVERSION_FILTERS))
        names.push_back(name.c_str());
    return names;
}

// GoogleTest accepts only letters, digits and underscores in test names.
INSTANTIATE_TEST_SUITE_P(, EveryFilter, testing::ValuesIn(filterNames()), [](const auto& info) {
    return QString::fromStdString(info.param).replace(' ', '_').toStdString();
});

} // namespace
