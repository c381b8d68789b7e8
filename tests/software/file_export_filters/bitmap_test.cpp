/*
 * Runs whole exports through the "bitmap" filter and checks the files byte by byte or as loaded
 * images. write() opens an instance, writes one frame, closes the instance and returns the content
 * of the file, so a test can pick out single header fields. Settings are changed on a filter
 * before or between such exports.
 */
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QImage>

using Common::VideoDataType;
using Common::VideoFormat;

namespace {

struct BitmapFilter : ExportFilterTest {
    QByteArray write(Lumetra::ExportFilter& filter, const Common::FrameHandle& frame) {
        // The file gets its name from writeFrame(), not from the path given here, because each
        // frame has its own file.
        EXPECT_TRUE(start(filter, path("a.bmp"), true, frame->getDataType()));
        EXPECT_TRUE(filter.writeFrame(path("a_1.bmp"), frame, 0));
        EXPECT_TRUE(filter.closeInstance(0));
        return read(path("a_1.bmp"));
    }
};

TEST_F(BitmapFilter, PadsColorRowsToMultiplesOf4Bytes) {
    const auto type = VideoDataType::create(24, 641, 1923, 2, VideoFormat::Rgb24);
    const auto source = frame(type);
    source->getBuffer()->getData()[0] = 10;
    source->getBuffer()->getData()[1] = 20;
    const QByteArray content = write(*open("bitmap"), source);
    // A row has 641 * 3 = 1923 bytes and is padded to 1924, which gives 54 + 2 * 1924 = 3902
    // bytes.
    EXPECT_EQ(content.size(), 3'902);
    // Little-endian width 0x281 = 641, then height -2. A negative height means that the top row
    // comes first.
    EXPECT_EQ(content.mid(18, 8).toHex(), "81020000feffffff");
    EXPECT_EQ(content.mid(34, 4).toHex(), "080f0000");
    // Bitmaps store blue first, so red 10 and green 20 end up as 00 14 0a.
    EXPECT_EQ(content.mid(54, 3).toHex(), "00140a");
}

TEST_F(BitmapFilter, WritesImagesThatMatchTheirFrames) {
    for (const bool invert : {false, true})
        for (const int format : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "invert " << invert << ", format " << format);
            const auto filter = open("bitmap");
            filter->setSetting("Invert", invert);
            filter->setSetting("Format", format);
            const auto type = VideoDataType::create(8, 3, 5, 2, VideoFormat::Monochrome);
            write(*filter, frame(type, QByteArray("\1\2\3\0\0\4\5\6\0\0", 10)));
            const QImage image(path("a_1.bmp"));
            ASSERT_EQ(image.size(), QSize(3, 2));
            EXPECT_EQ(image.pixel(0, 0), qRgb(1, 1, 1));
            EXPECT_EQ(image.pixel(2, 0), qRgb(3, 3, 3));
            EXPECT_EQ(image.pixel(2, 1), qRgb(6, 6, 6));
        }
}

TEST_F(BitmapFilter, UsesChangedSettingsForTheNextExport) {
    const auto filter = open("bitmap");
    const auto type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    filter->setSetting("Format", 0);
    const QByteArray content = write(*filter, frame(type));
    // The 54 header bytes and 256 palette entries of 4 bytes make 1078 = 0x436, which is also the
    // offset of the pixels.
    EXPECT_EQ(content.size(), 1'078 + 307'200);
    EXPECT_EQ(content.mid(10, 2).toHex(), "3604");
    EXPECT_EQ(content.mid(22, 4).toHex(), "20feffff");
    filter->setSetting("Invert", true);
    EXPECT_EQ(write(*filter, frame(type)).mid(22, 4).toHex(), "e0010000");
}

TEST_F(BitmapFilter, ReportsAFullDisk) {
    const auto type = VideoDataType::create(24, 641, 1923, 480, VideoFormat::Rgb24);
    const auto filter = open("bitmap");
    ASSERT_TRUE(start(*filter, "", true, type));
    const FullDisk disk(54 + 1924 * 9 + 100);
    EXPECT_FALSE(filter->writeFrame(path("a.bmp"), frame(type), 0));
    EXPECT_EQ(reports,
              QStringList("0 Bitmap: Failed to write image data for line 10 to file. File too large"));
}

} // namespace
