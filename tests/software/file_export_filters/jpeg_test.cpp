/*
 * Checks the "jpeg" export filter by loading its images again, comparing file sizes and reading
 * its error messages. write() runs a complete export of one frame and returns the path of the
 * file, which is the same for each call in a test, so a result must be used before the next export
 * replaces it. Since JPEG is lossy, colors are compared with a tolerance.
 */
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QImage>

#include <cmath>

using Common::VideoDataType;
using Common::VideoFormat;

namespace {

struct JpegFilter : ExportFilterTest {
    QString write(Lumetra::ExportFilter& filter, const Common::FrameHandle& frame) {
        EXPECT_TRUE(start(filter, "", true, frame->getDataType()));
        EXPECT_TRUE(filter.writeFrame(path("a.jpg"), frame, 0)) << reports.join('\n');
        EXPECT_TRUE(filter.closeInstance(0));
        return path("a.jpg");
    }
};

TEST_F(JpegFilter, WritesImagesThatMatchTheirFrames) {
    const struct {
        VideoFormat format;
        unsigned bitDepth;
        QByteArray pixel;
        int choice;
        QRgb expected;
    } cases[] = {
        {VideoFormat::Monochrome, 8, "50", 0, qRgb(0x50, 0x50, 0x50)},
        {VideoFormat::Monochrome, 8, "50", 1, qRgb(0x50, 0x50, 0x50)},
        {VideoFormat::Monochrome, 12, "bc0a", 0, qRgb(0xAB, 0xAB, 0xAB)},
        {VideoFormat::Rgb24, 24, "c86432", 1, qRgb(200, 100, 50)},
        {VideoFormat::Bgr32, 32, "3264c800", 1, qRgb(200, 100, 50)},
    };
    for (const auto& test : cases) {
        const auto filter = open("jpeg");
        filter->setSetting("Format", test.choice);
        filter->setSetting("Quality", 90);
        // A size of 17 x 9 leaves incomplete 8 x 8 blocks at the right and bottom edges, where two
        // of the checked positions lie. The extra byte of each row would show up as white if the
        // stride were ignored.
        const QByteArray row = QByteArray::fromHex(test.pixel).repeated(17) + '\xFF';
        const auto type = VideoDataType::create(test.bitDepth, 17, unsigned(row.size()), 9, test.format);
        const QImage image(write(*filter, frame(type, row.repeated(9))));
        ASSERT_EQ(image.size(), QSize(17, 9));
        // A gray frame stays gray even if the color format is chosen.
        EXPECT_EQ(image.isGrayscale(), test.choice == 0 || test.bitDepth < 24);
        for (const QPoint& position : {QPoint(0, 0), QPoint(16, 0), QPoint(16, 8)}) {
            const QColor found = image.pixelColor(position), expected(test.expected);
            EXPECT_LE(std::abs(found.red() - expected.red()), 3);
            EXPECT_LE(std::abs(found.green() - expected.green()), 3);
            EXPECT_LE(std::abs(found.blue() - expected.blue()), 3);
        }
    }
}

TEST_F(JpegFilter, WritesLargerFilesAtHigherQuality) {
    const auto type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    QByteArray noise(640 * 480, 0);
    unsigned state = 1;
    // Noise compresses badly, so quality has a clear effect on the size. The unsigned state wraps
    // around without error and gives the same noise in each run; the first pixel is 0xC6, from
    // state 0x41C67EA6.
    for (char& pixel : noise)
        pixel = char((state = state * 1'103'515'245 + 12'345) >> 16);
    const auto filter = open("jpeg");
    qint64 last = 0;
    for (const int quality : {1, 50, 100}) {
        filter->setSetting("Quality", quality);
        const qint64 size = QFileInfo(write(*filter, frame(type, noise))).size();
        // Each step must add more than half of the previous size. The first only has to give a
        // file that isn't empty.
        EXPECT_GT(size, last * 3 / 2);
        last = size;
    }
    // Older settings may contain more than the maximum.
    filter->setSetting("Quality", 101);
    EXPECT_EQ(QFileInfo(write(*filter, frame(type, noise))).size(), last);
}

TEST_F(JpegFilter, ReportsWriteErrorsAndUnsupportedFrames) {
    const auto gray = VideoDataType::create(8, 64, 64, 48, VideoFormat::Monochrome);
    const auto deep = VideoDataType::create(16, 64, 128, 48, VideoFormat::Monochrome);
    const auto wide = VideoDataType::create(8, 70'000, 70'000, 1, VideoFormat::Monochrome);
    const auto filter = open("jpeg");
    ASSERT_TRUE(start(*filter, "", true, gray));
    EXPECT_FALSE(filter->writeFrame(path("none/a.jpg"), frame(gray), 0));
    // JPEG stores width and height in 16 bits, so 70000 pixels can't be represented.
    EXPECT_FALSE(filter->writeFrame(path("wide.jpg"), frame(wide), 0));
    {
        const FullDisk disk(100);
        EXPECT_FALSE(filter->writeFrame(path("a.jpg"), frame(gray), 0));
    }
    // Stored format 0 means no conversion, so the 16-bit pixels reach the JPEG code, which must
    // refuse them. The choices in the list would convert them to 8 bits first.
    const auto plain = open("jpeg", QByteArray::fromHex("0000000c0001000000000000003200000000"));
    ASSERT_TRUE(start(*plain, "", true, deep));
    EXPECT_FALSE(plain->writeFrame(path("deep.jpg"), frame(deep), 0));

    // The reports come in the order of the four failed calls above, one for each.
    ASSERT_EQ(reports.size(), 4);
    EXPECT_EQ(reports[0], "0 JPEG: Can't open file \"" + path("none/a.jpg") +
                              "\" for write-only access. No such file or directory");
    EXPECT_TRUE(reports[1].startsWith("0 JPEG: Error compressing JPEG file. ")) << reports[1];
    EXPECT_TRUE(reports[2].startsWith("0 JPEG: Failed to write ")) << reports[2];
    EXPECT_TRUE(reports[2].endsWith(" bytes to file \"" + path("a.jpg") + "\". File too large"));
    EXPECT_EQ(reports[3], "0 JPEG: Unsupported bit depth \"16\".");
    EXPECT_FALSE(QFile::exists(path("wide.jpg")) || QFile::exists(path("deep.jpg")));
}

} // namespace
