/*
 * Tests what GeneralExportFilter does for filters derived from it: converting frames to the pixel
 * format of the file, and storing and describing settings. A small derived filter keeps the frame
 * that would be written, so the conversion can be checked without a file. The pixel format is
 * chosen through a block of stored settings, which the constructor reads; openInstance() must then
 * see the data type before writeFrame() converts. The last tests run the real filter modules and
 * check which files remain after an empty or failed export.
 */
#include "software/file_export_filters/common_qt/general_export_filter.h"

#include "tests/raised_text.h"
#include "tests/software/file_export_filters/export_filter_test.h"

using Common::VideoDataType;
using Common::VideoFormat;

namespace {

// Offers one gray and one color format, so that the index in the list of choices differs from the
// stored number: Gray8 is stored as 1 but is choice 0.
const GeneralExportFilter::Description everyFormat{
    "Test",
    ".test",
    0,
    {{GeneralExportFilter::Gray8, "Gray", "Gray"}, {GeneralExportFilter::Color24, "Color", "Color"}},
    {{"Quality", "Quality", "", 1, 100}}};

/// Keeps the converted frame instead of writing it.
struct Filter : GeneralExportFilter {
    Filter(const QByteArray& settings, VideoFormat order)
        : GeneralExportFilter(everyFormat, nullptr, settings), order(order) {}
    bool writeImage(const QString&, const Common::FrameHandle& frame, unsigned) override {
        written = frame;
        return true;
    }
    // Decides the order of the color channels in converted frames. The base class asks for it
    // through this virtual method, so a test can try both orders.
    VideoFormat nativeRgbFormat() const override { return order; }
    bool isSupportedFormat(const Common::DataTypeHandle& type) const override {
        // Relies on the order of the enumeration: formats after Bgr48, such as Yuv422, are refused
        // when an instance is opened.
        return Common::getVideoFormat(type) <= VideoFormat::Bgr48;
    }
    const VideoFormat order;
    Common::FrameHandle written;
};

// Builds a settings block with quality 0x32 = 50. The format is the last byte of a big-endian
// 32-bit number, so it must fit into one byte.
QByteArray settingsWithFormat(int format) {
    return QByteArray::fromHex("0000000c0001000000") + char(format) + QByteArray::fromHex("0000003200000000");
}

struct GeneralExportFilterTest : ExportFilterTest {
    // Sends one frame through a new filter and returns what reached writeImage(). The path may be
    // empty because nothing is written to disk.
    static Common::FrameHandle convert(int format, VideoFormat order, const Common::FrameHandle& frame) {
        Filter filter(settingsWithFormat(format), order);
        filter.openInstance("", true, frame->getDataType(), 0);
        filter.writeFrame("", frame, 0);
        return filter.written;
    }
};

TEST_F(GeneralExportFilterTest, ConvertsFramesToThePixelFormatOfTheFile) {
    const auto rgb = VideoFormat::Rgb24, bgr = VideoFormat::Bgr24;
    // Pixels are little-endian hex bytes. The 12-bit value "bc0a" is 0xabc: format 1 keeps the
    // upper 8 bits, ab; format 4 shifts it up to fill 16 bits, 0xabc0 or "c0ab"; format 5 leaves
    // the value as it is. In the same way, the 10-bit value 0x3ff becomes 0xffc0 in format 4.
    const struct {
        VideoFormat format;
        unsigned bitDepth;
        QByteArray pixel;
        // Formats 2, 3 and 6 have 3, 4 and 6 bytes per pixel. The fourth byte of format 3 is 0
        // unless the source has one, which is then kept, like the 28 of the Bgr32 frame.
        int fileFormat;
        VideoFormat order;
        // The last case is pure red turned into gray: 0.299 * 255 is about 76 = 0x4c.
        QByteArray expected;
    } cases[] = {
        {VideoFormat::Monochrome, 12, "bc0a", 1, rgb, "ab"},
        {VideoFormat::Monochrome, 12, "bc0a", 4, rgb, "c0ab"},
        {VideoFormat::Monochrome, 12, "bc0a", 5, rgb, "bc0a"},
        {VideoFormat::Monochrome, 12, "bc0a", 2, rgb, "ababab"},
        {VideoFormat::Monochrome, 12, "bc0a", 6, rgb, "bc0abc0abc0a"},
        {VideoFormat::Monochrome, 8, "ff", 4, rgb, "00ff"},
        {VideoFormat::Monochrome, 8, "ff", 5, rgb, "ff00"},
        {VideoFormat::Monochrome, 8, "7f", 3, rgb, "7f7f7f00"},
        {VideoFormat::Monochrome, 8, "7f", 6, rgb, "7f007f007f00"},
        {VideoFormat::BayerRggb, 8, "7f", 1, rgb, "7f"},
        {VideoFormat::BayerRggb, 10, "ff03", 4, rgb, "c0ff"},
        {VideoFormat::Rgb24, 24, "0a141e", 2, rgb, "0a141e"},
        {VideoFormat::Rgb24, 24, "0a141e", 2, bgr, "1e140a"},
        {VideoFormat::Bgr24, 24, "0a141e", 3, rgb, "1e140a00"},
        {VideoFormat::Bgr24, 24, "0a141e", 6, rgb, "1e0014000a00"},
        {VideoFormat::Bgr32, 32, "0a141e28", 2, rgb, "1e140a"},
        {VideoFormat::Bgr32, 32, "0a141e28", 3, rgb, "1e140a28"},
        {VideoFormat::Rgb32, 32, "0a141e28", 6, bgr, "1e0014000a00"},
        {VideoFormat::Rgb48, 48, "00000080ffff", 2, rgb, "0080ff"},
        {VideoFormat::Bgr48, 48, "00000080ffff", 2, rgb, "ff8000"},
        {VideoFormat::Bgr48, 48, "00000080ffff", 6, rgb, "ffff00800000"},
        {VideoFormat::Rgb24, 24, "ffffff", 4, rgb, "00ff"},
        {VideoFormat::Bgr32, 32, "0000ff00", 1, rgb, "4c"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(Common::videoFormatToString(test.format));
        SCOPED_TRACE(test.fileFormat);
        // Two rows of two pixels, each followed by an unused byte.
        const QByteArray pixel = QByteArray::fromHex(test.pixel), row = pixel + pixel + '\x55';
        // The stride includes the unused byte, so a conversion that took rows as contiguous would
        // mix 0x55 into the second row.
        const auto type = VideoDataType::create(test.bitDepth, 2, unsigned(row.size()), 2, test.format);
        const Common::FrameHandle source = frame(type, row + row);
        const Common::FrameHandle written = convert(test.fileFormat, test.order, source);
        ASSERT_TRUE(written);
        const QByteArray expected = QByteArray::fromHex(test.expected);
        for (unsigned y = 0; y < 2; ++y) {
            // Rows are located by the stride of the new type, and only their two pixels are
            // compared, so padding in the result doesn't matter.
            const std::uint8_t* data =
                written->getBuffer()->getData(y * Common::getStride(written->getDataType()));
            EXPECT_EQ(QByteArray(reinterpret_cast<const char*>(data), 2 * expected.size()).toHex(),
                      (expected + expected).toHex());
        }
        EXPECT_EQ(written->getTimestamp().ticks(), time);
        EXPECT_EQ(written->getFrameNumber(), 1u);
        // The source must stay unchanged, because others may use it, too.
        EXPECT_EQ(QByteArray(reinterpret_cast<const char*>(source->getBuffer()->getData()), row.size()), row);
        EXPECT_EQ(Common::getVideoFormat(type), test.format);
    }
}

TEST_F(GeneralExportFilterTest, DemosaicsBayerFramesOfAllDepths) {
    for (const unsigned depth : {8, 12})
        for (const auto& [fileFormat, size] : {std::pair{2, 3u}, {3, 4u}, {6, 6u}}) {
            const auto type =
                VideoDataType::create(depth, 16, depth > 8 ? 32 : 16, 16, VideoFormat::BayerGrbg);
            const auto written = convert(fileFormat, VideoFormat::Bgr24, frame(type, 1));
            // Only the layout is checked here, not the colors: 16 pixels need 48, 64 or 96 bytes
            // per row.
            EXPECT_EQ(Common::getStride(written->getDataType()), 16 * size);
        }
}

TEST_F(GeneralExportFilterTest, UnpacksPackedFrames) {
    const auto type = VideoDataType::create(12, 2, 3, 1, VideoFormat::Monochrome);
    type->getMutableAttribute(Common::DataType::Attribute::PackType) =
        std::uint32_t(Common::PackType::BitwiseLsb);
    // Two 12-bit pixels share three bytes, lowest bits first: bc fa ff is 0xfffabc, so the first
    // pixel is 0xabc and the second 0xfff. Each then takes two bytes.
    const auto written = convert(5, VideoFormat::Rgb24, frame(type, QByteArray::fromHex("bcfaff")));
    EXPECT_EQ(QByteArray(reinterpret_cast<const char*>(written->getBuffer()->getData()), 4).toHex(),
              "bc0aff0f");
}

TEST_F(GeneralExportFilterTest, PassesMatchingFramesUnchangedAndRejectsUnsupportedOnes) {
    const auto type = VideoDataType::create(24, 2, 6, 2, VideoFormat::Rgb24);
    const Common::FrameHandle source = frame(type);
    // Comparing the handles shows that no new frame is made, neither for format 0 nor if the frame
    // already has the format and channel order of the file.
    EXPECT_EQ(convert(0, VideoFormat::Rgb24, source), source);
    EXPECT_EQ(convert(2, VideoFormat::Rgb24, source), source);

    const auto yuv = VideoDataType::create(8, 2, 4, 2, VideoFormat::Yuv422);
    Filter filter(settingsWithFormat(3), VideoFormat::Rgb24);
    EXPECT_EQ(raisedText([&] { filter.openInstance("", true, yuv, 0); }),
              "Unsupported data type \"" + std::string(yuv->toString().c_str()) + "\".");
    EXPECT_EQ(raisedText([&] { filter.openInstance("", true, nullptr, 0); }), "Empty data type.");
    // The size can't be computed for format 3, but for format 6 it is 2 * 2 pixels * 6 bytes = 24.
    EXPECT_EQ(raisedText([&] { filter.bytesPerFrame(type); }), "Unsupported video format \"3\".");
    EXPECT_EQ(Filter(settingsWithFormat(6), VideoFormat::Rgb24).bytesPerFrame(type), 24u);
}

TEST_F(GeneralExportFilterTest, ReadsSettingsOfKnownVersions) {
    const QByteArray defaults = "0000000c0001000000020000003200000000";
    // A block consists of a 4-byte start, a 2-byte version, then format, quality and a last group
    // of 4 bytes. Versions 0 and 1 are read and saved as version 1. Another version or another
    // start gives the defaults, whereas a block that ends after the version gives zeros.
    const std::pair<QByteArray, QByteArray> cases[] = {
        {"", defaults},
        {"0000000c0001000000050000005000000001", "0000000c0001000000050000005000000001"},
        {"0000000c0000000000050000005001010100", "0000000c0001000000050000005001010100"},
        {"0000000c0002000000050000005000000001", defaults},
        {"0000000cffff000000050000005000000001", defaults},
        {"0000000d0001000000050000005000000001", defaults},
        {"0000000c0001", "0000000c0001000000000000000000000000"},
    };
    for (const auto& [stored, expected] : cases) {
        QByteArray block;
        Filter(QByteArray::fromHex(stored), VideoFormat::Rgb24).saveSettings(&block);
        EXPECT_EQ(block.toHex(), expected) << stored.toStdString();
    }
}

TEST_F(GeneralExportFilterTest, DescribesItsSettings) {
    Filter filter(settingsWithFormat(1), VideoFormat::Rgb24);
    // The limits start with a valid value, so that the check below proves that getSetting() clears
    // them for a setting without a range.
    QVariant value, minimum = 7, maximum = 7, defaultValue;
    QStringList choices;
    EXPECT_EQ(filter.settingNames(), QStringList({"Format", "Quality"}));
    EXPECT_TRUE(filter.getSetting("Format", &value, &choices, &minimum, &maximum, &defaultValue));
    EXPECT_EQ(choices, QStringList({"Gray", "Color"}));
    EXPECT_EQ(value, 0);
    EXPECT_EQ(defaultValue, 1);
    EXPECT_FALSE(minimum.isValid() || maximum.isValid());
    EXPECT_TRUE(filter.getSetting("Quality", &value, &choices, &minimum, &maximum, &defaultValue));
    EXPECT_EQ(value, 50);
    EXPECT_EQ(minimum, 1);
    EXPECT_EQ(maximum, 100);
    EXPECT_FALSE(filter.getSetting("Invert", &value, &choices, nullptr, nullptr, nullptr));

    // There is no choice 9. The setting ends up as 1, which is both the default and the last
    // choice.
    filter.setSetting("Format", 9);
    filter.getSetting("Format", &value, &choices, nullptr, nullptr, nullptr);
    EXPECT_EQ(value, 1);
}

TEST_F(ExportFilterTest, DefaultsToTheFirstPixelFormatIfNoneHasColor) {
    // Must be static, because the local struct below may not use automatic variables of this
    // function.
    static const GeneralExportFilter::Description grays{
        "Gray",
        ".gray",
        0,
        {{GeneralExportFilter::Gray16, "16", "16"}, {GeneralExportFilter::Gray8, "8", "8"}},
        {}};
    struct Gray : GeneralExportFilter {
        explicit Gray(const QByteArray& settings) : GeneralExportFilter(grays, nullptr, settings) {}
        bool writeImage(const QString&, const Common::FrameHandle&, unsigned) override { return true; }
        using GeneralExportFilter::format;
    };
    for (const auto& [stored, format] :
         {std::pair{QByteArray(), GeneralExportFilter::Gray16}, {settingsWithFormat(1), Filter::Gray8}}) {
        // An empty block leaves the choice to the filter, which takes Gray16 as the first in the
        // list. A stored Gray8 is respected although it comes second.
        Gray filter(stored);
        filter.openInstance("", true, VideoDataType::create(8, 2, 2, 2, VideoFormat::Monochrome), 0);
        EXPECT_EQ(filter.format(), format);
    }
}

TEST_F(ExportFilterTest, LeavesNoFileIfNoFrameWasWritten) {
    const auto type = Common::VideoDataType::create(8, 640, 640, 480, Common::VideoFormat::Monochrome);
    for (const QString format : {"raw", "tiff", "utc"}) {
        const auto filter = open(format);
        filter->setSetting("Include_Header", true);
        const QString file = path("a." + format);
        // One file is meant for the whole export, so the filter can't rely on writeFrame() to tell
        // it whether a file is needed.
        ASSERT_TRUE(start(*filter, file, false, type)) << format;
        EXPECT_TRUE(filter->closeInstance(0)) << format;
        EXPECT_FALSE(QFile::exists(file)) << format;
    }
}

TEST_F(ExportFilterTest, LeavesNoPartialImageIfTheDiskIsFull) {
    const auto type = Common::VideoDataType::create(8, 640, 640, 480, Common::VideoFormat::Monochrome);
    for (const QString format : {"raw", "tiff", "bitmap", "jpeg"}) {
        const auto filter = open(format);
        const QString file = path("a." + format);
        ASSERT_TRUE(start(*filter, file, true, type)) << format;
        {
            // The raw pixels alone take 640 * 480 = 307200 bytes, so writing breaks off early. The
            // limit ends with this block.
            const FullDisk disk(1000);
            EXPECT_FALSE(filter->writeFrame(file, frame(type), 0)) << format;
        }
        EXPECT_FALSE(QFile::exists(file)) << format;
        // The same open instance must be able to write the frame again once there is space.
        EXPECT_TRUE(filter->writeFrame(file, frame(type), 0)) << format;
        EXPECT_TRUE(QFile::exists(file)) << format;
    }
}

} // namespace
