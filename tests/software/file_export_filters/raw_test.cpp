/*
 * Checks the files of the "raw" export filter byte by byte. A test opens the filter with header
 * and timestamps on or off, starts an export, passes frames to it and closes the instance, then
 * compares the file with sizes and offsets worked out by hand. Closing matters because the header
 * gets its frame count at that point.
 */
#include "tests/raised_text.h"
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QtEndian>

using Common::VideoDataType;
using Common::VideoFormat;

namespace {

struct RawFilter : ExportFilterTest {
    Lumetra::ExportFilterHandle openWith(bool header, bool timestamps) {
        const auto filter = open("raw");
        filter->setSetting("Include_Header", header);
        filter->setSetting("Include_Timestamp", timestamps);
        return filter;
    }
    // One byte per pixel and no row padding, so a frame has 640 * 480 = 307,200 bytes. The offsets
    // in the tests build on this.
    const Common::DataTypeHandle gray = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
};

TEST_F(RawFilter, WritesAllFramesToOneFile) {
    const auto filter = openWith(true, true);
    const QString file = path("a.raw");
    ASSERT_TRUE(start(*filter, file, false, gray));
    for (char value : {1, 2, 3})
        EXPECT_TRUE(filter->writeFrame(file, frame(gray, value), 0));
    // The 64-bit frame count at offset 12 stays 0 while the file is open, even after three frames.
    // `closeInstance` fills it in.
    EXPECT_EQ(qFromLittleEndian<quint64>(read(file).constData() + 12), 0u);
    EXPECT_TRUE(filter->closeInstance(0));

    const QByteArray content = read(file);
    // The header has 20 bytes and an 8-byte timestamp follows each frame: 20 + 3 * (307,200 + 8) =
    // 921,644.
    EXPECT_EQ(content.size(), 921'644);
    EXPECT_EQ(content.left(20).toHex(), "80020000e001000008000000"
                                        "0300000000000000");
    EXPECT_EQ(content[20 + 307'200 + 8], 2);
    EXPECT_EQ(qFromLittleEndian<qint64>(content.constData() + 20 + 307'200), time);
    EXPECT_EQ(filter->bytesPerFrame(gray), 307'208u);
}

TEST_F(RawFilter, WritesEachFrameToItsOwnFile) {
    const auto filter = openWith(true, true);
    ASSERT_TRUE(start(*filter, path("a.raw"), true, gray));
    EXPECT_TRUE(filter->writeFrame(path("a_1.raw"), frame(gray, 5), 0));
    EXPECT_TRUE(filter->closeInstance(0));
    EXPECT_FALSE(QFile::exists(path("a.raw")));
    const QByteArray content = read(path("a_1.raw"));
    EXPECT_EQ(content.size(), 20 + 307'200 + 8);
    EXPECT_EQ(content[12], 1);
}

TEST_F(RawFilter, RemovesOnlyTheRowPadding) {
    const Common::DataTypeHandle packed = VideoDataType::create(12, 4, 6, 2, VideoFormat::Monochrome);
    // Packed, four pixels of 12 bits fill all 6 bytes of a row, so both rows are kept whole: 2 * 6
    // = 12.
    packed->getMutableAttribute(Common::DataType::Attribute::PackType) =
        std::uint32_t(Common::PackType::BitwiseLsb);
    // The numbers are bit depth, width, bytes per row and height. In the first case, pixels of 10
    // bits take 2 bytes each, so 200 of the 256 bytes per row remain, and two rows give 400.
    const struct {
        Common::DataTypeHandle type;
        int size;
    } cases[] = {
        {VideoDataType::create(10, 100, 256, 2, VideoFormat::Monochrome), 400},
        {VideoDataType::create(24, 5, 16, 2, VideoFormat::Rgb24), 30},
        {VideoDataType::create(8, 4, 10, 2, VideoFormat::YCbCr422Bt601), 16},
        {VideoDataType::create(8, 4, 6, 4, VideoFormat::Yuv420SemiPlanar), 24},
        {packed, 12},
        // Cameras describe "RGB 565" like this.
        {VideoDataType::create(0, 4, 8, 2, VideoFormat::Monochrome), 16},
    };
    for (const auto& [type, size] : cases) {
        const auto filter = openWith(false, false);
        ASSERT_TRUE(start(*filter, path("a.raw"), false, type));
        EXPECT_TRUE(filter->writeFrame("", frame(type), 0));
        EXPECT_TRUE(filter->closeInstance(0));
        EXPECT_EQ(read(path("a.raw")).size(), size) << type->toString();
        EXPECT_EQ(filter->bytesPerFrame(type), unsigned(size));
    }
}

TEST_F(RawFilter, KeepsCompleteFramesIfTheDiskIsFull) {
    const auto filter = openWith(true, false);
    const QString file = path("a.raw");
    ASSERT_TRUE(start(*filter, file, false, gray));
    EXPECT_TRUE(filter->writeFrame(file, frame(gray, 1), 0));
    {
        // The limit lies inside the second frame, which would end at byte 614,420. Its written
        // part must be discarded, so that the third frame starts at 307,220, where the second one
        // did.
        const FullDisk disk(500'000);
        EXPECT_FALSE(filter->writeFrame(file, frame(gray, 2), 0));
    }
    EXPECT_EQ(reports, QStringList("0 Raw: Failed to write data to file. File too large"));
    EXPECT_TRUE(filter->writeFrame(file, frame(gray, 3), 0));
    EXPECT_TRUE(filter->closeInstance(0));
    const QByteArray content = read(file);
    EXPECT_EQ(content.size(), 20 + 2 * 307'200);
    EXPECT_EQ(content[12], 2);
    EXPECT_EQ(content[20 + 307'200], 3);
}

TEST_F(RawFilter, ReturnsEveryStoredSetting) {
    const auto filter = openWith(false, true);
    QVariant value, preset;
    EXPECT_TRUE(filter->getSetting("Include_Timestamp", &value, nullptr, nullptr, nullptr, &preset));
    EXPECT_EQ(value, true);
    EXPECT_EQ(preset, false);
    EXPECT_TRUE(filter->getSetting("Quality", &value, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(value, 50);
    EXPECT_FALSE(filter->getSetting("Other", &value, nullptr, nullptr, nullptr, nullptr));
}

TEST_F(RawFilter, ReportsFilesThatCannotBeOpened) {
    const auto filter = openWith(false, false);
    EXPECT_FALSE(start(*filter, path("none/a.raw"), false, gray));
    EXPECT_EQ(reports, QStringList("0 Raw: Failed to open file \"" + path("none/a.raw") +
                                   "\" for write-only access. No such file or directory"));
    // A bad index raises an error, unlike the failed open above, which returns false and adds a
    // report.
    EXPECT_EQ(raisedText([&] { filter->openInstance(path("a.raw"), false, gray, 1); }),
              "Internal error. Bad filter index.");
}

} // namespace
