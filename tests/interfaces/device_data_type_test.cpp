/*
 * Checks how data types, compression and conversion steps are stored in a StreamingDeviceInfo, a
 * block with a fixed binary layout, and read back. fillDeviceInfo writes the block and
 * dataTypeFromInfo restores the type, also from blocks that lack some values. Conversion steps are
 * stored as text in the same block, by writeConversionEntries, and readConversionEntries returns
 * the steps up to the first damage. Several tests change single fields between writing and
 * reading, to imitate incomplete or foreign data.
 */
#include "interfaces/device_data_type.h"

#include "common/system/text.h"
#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QFile>

#include <cstring>
#include <memory>

#include <sys/resource.h>

using namespace Common;

namespace {

using InfoHandle = std::unique_ptr<StreamingDeviceInfo>;

// `expected` is the result that fillDeviceInfo should have; the block is returned in either case.
InfoHandle describe(const DataTypeHandle& dataType, bool expected = true) {
    InfoHandle info(new StreamingDeviceInfo);
    // Bytes that fillDeviceInfo forgets to set keep this pattern and don't pass as zeros by
    // chance.
    std::memset(info.get(), 0xAA, sizeof *info);
    EXPECT_EQ(fillDeviceInfo(dataType, info.get(), nullptr, {}, nullptr, nullptr, true), expected);
    return info;
}

// The packing can only be set after the type has been created, as an attribute. The stride must
// already be that of the packed lines.
DataTypeHandle packed(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride, PackType packType) {
    const DataTypeHandle type = VideoDataType::create(bitDepth, width, stride, 4, VideoFormat::Monochrome);
    type->getMutableAttribute(DataType::Attribute::PackType) = std::uint32_t(packType);
    return type;
}

TEST(DeviceInfo, HasTheExpectedBytesForBgr24) {
    const InfoHandle info = describe(VideoDataType::create(24, 640, 1920, 480, VideoFormat::Bgr24));
    const auto* bytes = reinterpret_cast<const char*>(info.get());
    const auto at = [&](std::size_t offset, std::size_t count) {
        return QByteArray(bytes + offset, count).toHex(' ');
    };
    // The second number is the size of a picture, low byte first: 0x0e1000 = 921600 = 1920 * 480.
    EXPECT_EQ(at(0, 12), "00 b0 00 00 00 10 0e 00 02 00 00 00");
    // Begins with 8 bits for each channel, then the shifts 16, 8 and 0 for red, green and blue,
    // because Bgr24 stores blue first.
    EXPECT_EQ(at(172, 24), "08 00 00 00 08 00 00 00 08 00 00 00 10 00 00 00 08 00 00 00 00 00 00 00");
    EXPECT_EQ(at(196, 8), "9f b4 59 e3 cc 9c eb 45");
    EXPECT_EQ(at(204, 8), "06 00 00 00 00 00 00 00");
    EXPECT_EQ(blockText(info->viewerModule), u"PlainViewerFilter.dll");
    EXPECT_EQ(info->compressionPresent, 0u);
}

TEST(DeviceInfo, RestoresEveryDataType) {
    using Format = VideoFormat;
    // The flag tells whether fillDeviceInfo should report success. Many strides include padding,
    // which has to be restored as well: 641 pixels of 2 bytes need 1282 bytes, but the stride is
    // 1344. For packed video, 642 pixels of 12 bits take 642 * 12 / 8 = 963 bytes. Pixel10To12 has
    // the same stride in spite of its 10 bits, since each pixel occupies 12.
    const std::tuple<DataTypeHandle, bool> cases[] = {
        {VideoDataType::create(8, 640, 640, 480, Format::Monochrome), true},
        {VideoDataType::create(12, 641, 1344, 480, Format::Monochrome), true},
        {VideoDataType::create(8, 640, 704, 480, Format::BayerBggr), true},
        {VideoDataType::create(24, 637, 1912, 480, Format::Rgb24), true},
        {VideoDataType::create(24, 637, 1911, 480, Format::Bgr24), true},
        {VideoDataType::create(32, 640, 2560, 480, Format::Rgb32), true},
        {VideoDataType::create(32, 640, 2624, 480, Format::Bgr32), true},
        {VideoDataType::create(8, 640, 1280, 480, Format::YCbCr422Bt601), true},
        {VideoDataType::create(10, 640, 2624, 480, Format::Uyv422), true},
        {VideoDataType::create(48, 640, 3840, 480, Format::Rgb48), false},
        {VideoDataType::create(8, 640, 960, 480, Format::Yuv420SemiPlanar), false},
        {VideoDataType::create(32, 640, 2560, 480, Format::Rgb30), false},
        {packed(12, 642, 963, PackType::BitwiseMsb), true},
        {packed(10, 642, 963, PackType::Pixel10To12), true},
        {packed(10, 640, 800, PackType::BitwiseLsb), true},
    };
    // A type must be restored even if fillDeviceInfo has returned false for it.
    for (const auto& [type, canBeDescribed] : cases) {
        const InfoHandle info = describe(type, canBeDescribed);
        const DataTypeHandle back = dataTypeFromInfo(*info);
        ASSERT_TRUE(back) << type->toString();
        EXPECT_TRUE(back->equals(type)) << type->toString() << ", stride " << getStride(type) << "\n"
                                        << back->toString() << ", stride " << getStride(back);
    }
}

TEST(DeviceInfo, StoresTheBitsPerPixelOfPackedVideo) {
    const InfoHandle info = describe(packed(12, 640, 960, PackType::BitwiseMsb));
    EXPECT_EQ(info->dataKind, 1u);
    EXPECT_EQ(blockText(info->description), u"Packed Video");
    // "Packed Video" has 12 characters. The rest must have been cleared, as describe() has filled
    // the block with another value.
    EXPECT_TRUE(
        std::all_of(info->description + 12, std::end(info->description), [](char16_t c) { return c == 0; }));
    // For packed video, this field contains bits: a pixel of 12 bits has no whole number of bytes.
    EXPECT_EQ(info->bytesPerPixel, 12u);
    // The description marks the video as packed. With a single letter changed, the block can't be
    // restored.
    info->description[0] = 'p';
    EXPECT_FALSE(dataTypeFromInfo(*info));
}

/// Some drivers and earlier recordings don't store the bit depth.
TEST(DeviceInfo, DerivesMissingBitDepthsFromTheFormat) {
    // Each case has the format, the depth it is created with, and the depth found when none is
    // stored. Monochrome gives 0, as the format alone doesn't tell its depth.
    const std::tuple<VideoFormat, std::uint32_t, std::uint32_t> cases[] = {
        {VideoFormat::YCbCr422Bt601, 8, 8}, {VideoFormat::Uyv422, 16, 16},   {VideoFormat::Rgb48, 48, 48},
        {VideoFormat::Bgr48, 48, 48},       {VideoFormat::Monochrome, 8, 0},
    };
    for (const auto& [format, depth, found] : cases) {
        const DataTypeHandle type =
            VideoDataType::create(depth, 8, 8 * bytesPerPixel(format, depth), 4, format);
        StreamingDeviceInfo info;
        fillDeviceInfo(type, &info, nullptr, {}, nullptr, nullptr, true);
        // Imitates a source that leaves the depth out.
        info.bitsPerPixel = 0;
        EXPECT_EQ(getBitDepth(dataTypeFromInfo(info)), found) << type->toString();
    }
}

TEST(DeviceInfo, DescribesAMissingDataTypeAsUnknown) {
    // A missing type isn't an error: fillDeviceInfo still returns true.
    const InfoHandle info = describe({});
    EXPECT_EQ(info->dataKind, 2u);
    EXPECT_EQ(blockText(info->description), u"Unknown");
    EXPECT_EQ(std::uint64_t(info->extensionTag), 0u);
    // Without a block to fill, the result must be false.
    EXPECT_FALSE(fillDeviceInfo({}, nullptr, nullptr, {}, nullptr, nullptr, true));
}

// The color model, the bytes per pixel and the channel shifts must be enough to find the format.
TEST(DeviceInfo, InfersTheFormatFromTheChannelsIfNoneIsStored) {
    struct Case {
        std::uint32_t colorModel, bytesPerPixel, redShift, blueShift;
        VideoFormat format;
        std::uint32_t bitDepth;
    };
    // The RGB formats get their depth from their layout, 24 or 32, although the block says 10; the
    // other known formats use the stored 10. Equal shifts for red and blue fit neither order and
    // give Monochrome. So do an unusual pixel size and an unknown color model, but with a depth of
    // 0.
    const Case cases[] = {
        {0, 2, 0, 0, VideoFormat::Monochrome, 10}, {1, 3, 0, 16, VideoFormat::Rgb24, 24},
        {1, 3, 16, 0, VideoFormat::Bgr24, 24},     {1, 4, 0, 16, VideoFormat::Rgb32, 32},
        {1, 4, 16, 0, VideoFormat::Bgr32, 32},     {1, 3, 5, 5, VideoFormat::Monochrome, 24},
        {2, 1, 0, 0, VideoFormat::BayerGrbg, 10},  {2, 2, 0, 0, VideoFormat::Yuv422, 10},
        {2, 5, 0, 0, VideoFormat::Monochrome, 0},  {7, 1, 0, 0, VideoFormat::Monochrome, 0},
    };
    const InfoHandle info(new StreamingDeviceInfo{});
    info->dataKind = StreamingDeviceInfo::Video;
    info->width = 6;
    info->height = 4;
    info->bitsPerPixel = 10;
    info->redBits = info->greenBits = info->blueBits = info->greenShift = 8;
    // With a tag just below the valid one, the format stored in the next line must be ignored.
    info->extensionTag = StreamingDeviceInfo::validExtension - 1;
    info->videoFormat = 12;
    for (const Case& c : cases) {
        info->colorModel = c.colorModel;
        info->bytesPerPixel = c.bytesPerPixel;
        info->redShift = c.redShift;
        info->blueShift = c.blueShift;
        const DataTypeHandle type = dataTypeFromInfo(*info);
        EXPECT_EQ(getVideoFormat(type), c.format) << c.colorModel << ' ' << c.bytesPerPixel;
        EXPECT_EQ(getBitDepth(type), c.bitDepth) << c.colorModel << ' ' << c.bytesPerPixel;
        // Nothing is padded here, so the stride is the width times the bytes per pixel.
        EXPECT_EQ(getStride(type), 6 * c.bytesPerPixel);
        EXPECT_EQ(getOriginalWidth(type), 6u);
    }
    // The product of these values doesn't fit into 32 bits. It would wrap around to 1 and look
    // like a harmless stride.
    info->width = info->bytesPerPixel = ~0u;
    EXPECT_FALSE(dataTypeFromInfo(*info));
}

// The last argument, false, selects the older format, which names up to two modules and returns
// their settings as separate texts.
TEST(DeviceInfo, ListsConversionModulesInTheOlderFormat) {
    struct Case {
        VideoFormat format;
        PackType packType;
        const char16_t *module1, *text1, *module2, *text2;
    };
    // Unpacking has to come before the color conversion, so it takes the first place if both are
    // needed. A single step takes the first place, too, whatever it does.
    const Case cases[] = {
        {VideoFormat::Monochrome, PackType::None, u"", u"", u"", u""},
        {VideoFormat::Monochrome, PackType::BitwiseLsb, u"unpackx.dll", u"LSB", u"", u""},
        {VideoFormat::BayerRggb, PackType::BitwiseMsb, u"unpackx.dll", u"MSB", u"mosaicfilter.dll", u"RGGB"},
        {VideoFormat::BayerGbrg, PackType::None, u"mosaicfilter.dll", u"GBRG", u"", u""},
        {VideoFormat::CbYCr422Bt709, PackType::None, u"altyuvfilter.dll", u"CBYCR", u"", u""},
        {VideoFormat::Yuv422, PackType::None, u"altyuvfilter.dll", u"YCBCR", u"", u""},
        {VideoFormat::Rgb24, PackType::None, u"", u"", u"", u""},
    };
    for (const Case& c : cases) {
        const DataTypeHandle type = VideoDataType::create(8, 8, 8, 8, c.format);
        type->getMutableAttribute(DataType::Attribute::PackType) = std::uint32_t(c.packType);
        const InfoHandle info(new StreamingDeviceInfo);
        char16_t text1[4096] = u"", text2[4096] = u"";
        fillDeviceInfo(type, info.get(), nullptr, {}, text1, text2, false);
        EXPECT_EQ(blockText(info->entry1Module), c.module1);
        EXPECT_EQ(blockText(info->entry2Module), c.module2);
        EXPECT_EQ(text1, std::u16string(c.text1));
        EXPECT_EQ(text2, std::u16string(c.text2));
        // The modules are named, but the entry isn't marked as present, not even if there is one.
        EXPECT_EQ(info->entry1Present, 0u);
    }
}

TEST(DeviceInfo, StoresCompressionAndConversionSteps) {
    const CompressionInfoHandle compression(new CompressionInfo{"codec.dll", {1, 2, 3}});
    Conversion::Sequence sequence;
    sequence.push_back({"Unpack", {}, true});
    const InfoHandle info(new StreamingDeviceInfo);
    // Starts with a wrong value, so the 0 below must come from fillDeviceInfo.
    std::size_t omittedSteps = 9;
    // The data type is missing, which must not keep the compression and the steps from being
    // stored.
    EXPECT_TRUE(
        fillDeviceInfo({}, info.get(), &sequence, compression, nullptr, nullptr, true, &omittedSteps));
    EXPECT_EQ(omittedSteps, 0u);
    EXPECT_EQ(info->compressionPresent, 1u);
    EXPECT_EQ(blockText(info->compressionModule), u"codec.dll");
    EXPECT_EQ(info->compressionConfig[2], 3);
    EXPECT_TRUE(readConversionEntries(*info) == sequence);
}

// Only two of the five steps fit into the block. The third must be left out as a whole instead of
// being cut off.
TEST(ConversionEntries, StoreOnlyTheStepsThatFitCompletely) {
    Conversion::Sequence sequence, firstStep, firstTwoSteps;
    for (int i = 0; i < 5; ++i) {
        Setting::Values settings;
        settings["Text"] = Bastra::String(std::string(1500, char('a' + i)));
        // Only the second step has its flag set, so the comparison also shows whether flags are
        // restored for the right step.
        sequence.push_back({"Step", settings, i == 1});
        // Copies of the sequence after one and two steps serve as the expected results below.
        if (i == 0)
            firstStep = sequence;
        if (i == 1)
            firstTwoSteps = sequence;
    }
    const InfoHandle info(new StreamingDeviceInfo{});
    char16_t path[4096];
    // The result is the number of steps left out: 5 - 2 = 3.
    EXPECT_EQ(writeConversionEntries(info.get(), sequence, path), 3u);
    EXPECT_TRUE(readConversionEntries(*info) == firstTwoSteps);

    // The path leads to a file with the complete sequence. The letter e occurs five times in a row
    // only in the text of the fifth step, which isn't in the block.
    QFile whole(QString::fromUtf16(path));
    ASSERT_TRUE(whole.open(QIODevice::ReadOnly)) << whole.fileName();
    EXPECT_TRUE(whole.readAll().contains("eeeee"));
    // The file remains after the call, so the test has to delete it.
    whole.remove();

    // Foreign files may contain anything. The steps before the damage must be kept.
    std::memset(info->entry1Settings + 3000, 'x', sizeof info->entry1Settings - 3000);
    EXPECT_TRUE(readConversionEntries(*info) == firstStep);
    // An empty text means that there are no steps.
    info->entry1Settings[0] = 0;
    EXPECT_TRUE(readConversionEntries(*info).empty());
}

// A length in the stored text must not be believed before it is compared with the data that is
// really there.
TEST(ConversionEntries, DoNotAllocateMemoryForInvalidStringLengths) {
    Conversion::Sequence sequence;
    sequence.push_back({"Step"});
    const InfoHandle info(new StreamingDeviceInfo{});
    writeConversionEntries(info.get(), sequence, nullptr);
    std::string text(reinterpret_cast<const char*>(info->entry1Settings));
    // Strings are stored as their length, a space and their characters.
    const auto name = text.find("4 Step");
    ASSERT_NE(name, std::string::npos);
    // Claims two billion characters, while only four follow.
    text.replace(name, 1, "2000000000");
    // The additional character is the final zero.
    std::copy_n(text.c_str(), text.size() + 1, info->entry1Settings);

    // The peak never decreases, so it also reveals memory that has already been freed.
    const auto peakMemory = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss; // in KiB
    };
    const long before = peakMemory();
    EXPECT_TRUE(readConversionEntries(*info).empty());
    // The limit is about 1 GB. Reserving the claimed length would take nearly twice as much, while
    // the usual needs of the reader stay far below it.
    EXPECT_LT(peakMemory() - before, 1'000'000);
}

} // namespace
