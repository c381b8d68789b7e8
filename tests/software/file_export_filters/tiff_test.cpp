/*
 * Exports frames with the TIFF filter and reads the files back with libtiff, so the results don't
 * depend on the filter's own code. The helper pages() turns each directory of a file into a Page,
 * whose fields the tests compare with the frames they wrote. Files near the 4 GB limit are
 * simulated by enlarging them between two frames. The tests also cover which file names the filter
 * may use or delete, and what remains after a failed write.
 */
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QDir>

#include <tiffio.h>

using Common::VideoDataType;
using Common::VideoFormat;

namespace {

/// A page of a file as another program reads it.
struct Page {
    // Reads the directory that is current in the open file. Tags that the file lacks leave their
    // fields at the initial values.
    explicit Page(TIFF* tiff) {
        // TIFFGetField() writes through untyped pointers, so the variable must have the size of
        // the tag. That is why 32-bit and 16-bit tags are read in separate loops.
        for (const auto& [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, &width},
                                         {TIFFTAG_IMAGELENGTH, &height},
                                         {TIFFTAG_ROWSPERSTRIP, &rowsPerStrip},
                                         {TIFFTAG_SUBFILETYPE, &subfileType}})
            TIFFGetField(tiff, tag, value);
        for (const auto& [tag, value] : {std::pair{TIFFTAG_PHOTOMETRIC, &photometric},
                                         {TIFFTAG_SAMPLESPERPIXEL, &samplesPerPixel},
                                         {TIFFTAG_BITSPERSAMPLE, &bitsPerSample},
                                         {TIFFTAG_COMPRESSION, &compression}})
            TIFFGetField(tiff, tag, value);
        // This tag holds two numbers, which one call returns together.
        TIFFGetField(tiff, TIFFTAG_PAGENUMBER, &number, &total);
        const char* text = "";
        if (TIFFGetField(tiff, TIFFTAG_DATETIME, &text))
            dateTime = text;
        std::uint32_t length = 0;
        // For this tag libtiff returns a count before the pointer, so the count must be passed
        // although the text is read up to its null character.
        if (TIFFGetField(tiff, 37520, &length, &text))
            subSecTime = text;
        QByteArray row(int(TIFFScanlineSize(tiff)), 0);
        // Scanlines come back decompressed and without padding. A row that can't be read ends the
        // loop, which leaves too few pixels and makes the comparison in the test fail.
        for (std::uint32_t y = 0; y < height && TIFFReadScanline(tiff, row.data(), y) == 1; ++y)
            pixels += row;
    }
    std::uint32_t width = 0, height = 0, rowsPerStrip = 0, subfileType = 0;
    std::uint16_t photometric = 0, samplesPerPixel = 0, bitsPerSample = 0, compression = 0;
    // 99 reveals a missing page number, since 0 is a valid one.
    std::uint16_t number = 99, total = 99;
    std::string dateTime, subSecTime;
    QByteArray pixels;
};

struct TiffFilter : ExportFilterTest {
    // Returns no pages if the file can't be opened, so callers check the size before they use an
    // element.
    static std::vector<Page> pages(const QString& path) {
        // By default libtiff prints a warning for each tag it doesn't know.
        TIFFSetWarningHandler(nullptr);
        std::vector<Page> pages;
        // Opening the file already reads its first directory, so the loop moves on only after the
        // first page.
        if (TIFF* const tiff = TIFFOpen(path.toUtf8(), "r")) {
            do
                pages.emplace_back(tiff);
            while (TIFFReadDirectory(tiff));
            TIFFClose(tiff);
        }
        return pages;
    }
    /// Makes a file as large as if many pages had been written.
    static void grow(const QString& path, qint64 size) { EXPECT_TRUE(QFile::resize(path, size)); }

    // Format 0 writes one 8-bit sample per pixel, so the pixels of a gray frame arrive in the file
    // unchanged.
    Lumetra::ExportFilterHandle openGray() {
        const auto filter = open("tiff");
        filter->setSetting("Format", 0);
        return filter;
    }
    // The rows have 640 bytes without padding, so a frame has 640 * 480 = 307,200 bytes.
    const Common::DataTypeHandle gray = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
};

TEST_F(TiffFilter, WritesThePageNumberAndTimeOfEachPage) {
    const auto filter = openGray();
    const QString file = path("a.tif");
    ASSERT_TRUE(start(*filter, file, false, gray));
    // On some network folders, reading the file would end the writing.
    makeUnreadable(file);
    // The times are in units of 100 ns. The first one has the fraction 0.1234560 s, so 5,000,000
    // more gives 0.6234560 s, and 8,765,434 more gives 0.9999994 s, which is still the same
    // second.
    for (const std::int64_t later : {0, 5'000'000, 8'765'434})
        EXPECT_TRUE(filter->writeFrame("", frame(gray, 1, time + later), 0));
    // The file must be readable even if the program ends here.
    EXPECT_EQ(pages(file).size(), 3u);
    EXPECT_TRUE(filter->closeInstance(0));

    const std::vector<Page> written = pages(file);
    ASSERT_EQ(written.size(), 3u);
    const char* const subSecTimes[] = {"123456", "623456", "999999"};
    for (int i = 0; i < 3; ++i) {
        // 12 rows of 640 bytes are 7,680 bytes. A 13th row would exceed 8 KB.
        EXPECT_EQ(written[i].rowsPerStrip, 12u);
        // In TIFF, 2 marks one page of a document with several pages.
        EXPECT_EQ(written[i].subfileType, 2u);
        EXPECT_EQ(written[i].number, i);
        // A total of 0 means in TIFF that the number of pages isn't known. It can't be known while
        // pages are still being added.
        EXPECT_EQ(written[i].total, 0);
        EXPECT_EQ(written[i].dateTime, "2024:05:17 08:30:00");
        EXPECT_EQ(written[i].subSecTime, subSecTimes[i]);
        EXPECT_EQ(written[i].pixels, QByteArray(307'200, 1));
    }
}

TEST_F(TiffFilter, WritesTheExpectedPixelsInEachFormat) {
    const auto mono = VideoFormat::Monochrome;
    const struct {
        VideoFormat format;
        unsigned bitDepth;
        // Samples of more than 8 bits are little-endian: "bc0a" is 0xabc. Choice 0 keeps the upper
        // 8 bits, 0xab. Choice 1 shifts the value to the full 16 bits, 0xabc0, and choice 2 stores
        // it as it is. Color pixels go from BGR to RGB, so "0a141e" becomes "1e140a".
        QByteArray pixel;
        int choice, samples, bits;
        QByteArray expected;
    } cases[] = {
        {mono, 12, "bc0a", 0, 1, 8, "ab"},
        {mono, 12, "bc0a", 1, 1, 16, "c0ab"},
        {mono, 12, "bc0a", 2, 1, 16, "bc0a"},
        {VideoFormat::Bgr24, 24, "0a141e", 3, 3, 8, "1e140a"},
        {VideoFormat::Bgr48, 48, "00000080ffff", 3, 3, 8, "ff8000"},
        {VideoFormat::Bgr48, 48, "00000080ffff", 4, 3, 16, "ffff00800000"},
    };
    for (const auto& test : cases)
        for (const bool big : {false, true})
            for (const bool compress : {false, true})
                for (const bool oneFilePerFrame : {false, true}) {
                    SCOPED_TRACE(testing::Message() << test.choice << big << compress << oneFilePerFrame);
                    const auto filter = open("tiff");
                    filter->setSetting("Format", test.choice);
                    filter->setSetting("Compression", compress);
                    // For this filter, "Invert" is another name for "Use BigTIFF".
                    filter->setSetting("Invert", big);
                    // Rows of an odd length, each followed by an unused byte.
                    const QByteArray pixels = QByteArray::fromHex(test.pixel).repeated(3);
                    // The row size is one byte more than three pixels need, for example 7 instead
                    // of 6 for two-byte pixels. A filter that ignored it would write 0x55 into the
                    // picture and shift the later rows.
                    const auto type =
                        VideoDataType::create(test.bitDepth, 3, unsigned(pixels.size()) + 1, 5, test.format);
                    // With one file per frame, the name given to writeFrame() counts, not the one
                    // given at the start.
                    const QString file = path(oneFilePerFrame ? "a_1.tif" : "a.tif");
                    ASSERT_TRUE(start(*filter, path("a.tif"), oneFilePerFrame, type));
                    EXPECT_TRUE(filter->writeFrame(file, frame(type, (pixels + '\x55').repeated(5)), 0));
                    EXPECT_TRUE(filter->closeInstance(0));

                    const std::vector<Page> written = pages(file);
                    ASSERT_EQ(written.size(), 1u);
                    // 15 pixels are 5 rows of 3, without the unused bytes.
                    EXPECT_EQ(written[0].pixels, QByteArray::fromHex(test.expected).repeated(15));
                    EXPECT_EQ(written[0].samplesPerPixel, test.samples);
                    EXPECT_EQ(written[0].bitsPerSample, test.bits);
                    // 1 means that zero is black, 2 means RGB.
                    EXPECT_EQ(written[0].photometric, test.samples == 1 ? 1 : 2);
                    // 5 is LZW, 1 is no compression.
                    EXPECT_EQ(written[0].compression, compress ? 5 : 1);
                    // A file with a single frame has no page number, so the initial value remains.
                    EXPECT_EQ(written[0].number, oneFilePerFrame ? 99 : 0);
                    // The third byte of a little-endian TIFF file is 42 for the classic format and
                    // 43 for BigTIFF. Files with one frame stay classic even if BigTIFF is chosen.
                    EXPECT_EQ(read(file)[2], big && !oneFilePerFrame ? 43 : 42);
                }
}

TEST_F(TiffFilter, UsesTheSettingNamesOfItsDialog) {
    const auto filter = openGray();
    EXPECT_EQ(filter->settingNames(), QStringList({"Format", "LZW Compression", "Use BigTIFF"}));
    EXPECT_TRUE(filter->setSetting("Use BigTIFF", true));
    QVariant value;
    // The old name still reads the value that was set with the new one. Outputs that aren't wanted
    // can be null.
    EXPECT_TRUE(filter->getSetting("Invert", &value, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(value, true);
}

TEST_F(TiffFilter, ContinuesInANewFileBefore4Gigabytes) {
    // This is 95% of 4 GiB and the largest size at which the filter still adds a small page.
    constexpr qint64 fullSize = 0xF3333333;
    for (const bool big : {false, true}) {
        const auto filter = openGray();
        filter->setSetting("Invert", big);
        const QString file = path(big ? "b.tif" : "a.tif");
        ASSERT_TRUE(start(*filter, file, false, gray));
        EXPECT_TRUE(filter->writeFrame("", frame(gray, 1), 0));
        // Frame 2 still goes into this file because the size is exactly at the limit. Then the
        // file is larger, so frames 3 and 4 go to a_1.tif. BigTIFF has no such limit and keeps all
        // four pages.
        grow(file, fullSize);
        for (const char value : {2, 3, 4})
            EXPECT_TRUE(filter->writeFrame("", frame(gray, value), 0));
        EXPECT_TRUE(filter->closeInstance(0));
        EXPECT_EQ(pages(file).size(), big ? 4u : 2u);
        EXPECT_EQ(pages(file)[1].pixels, QByteArray(307'200, 2));
    }
    const std::vector<Page> second = pages(path("a_1.tif"));
    ASSERT_EQ(second.size(), 2u);
    // Page numbers start again at 0 in each file.
    EXPECT_EQ(second[0].number, 0);
    EXPECT_EQ(second[0].pixels[0], 3);
    EXPECT_FALSE(QFile::exists(path("b_1.tif")));
}

TEST_F(TiffFilter, ReplacesAllFilesOfAnOlderExportButNoOthers) {
    constexpr qint64 fullSize = 0xF3333333;
    std::int64_t later = time;
    // Writes two frames per listed file. The first one creates the page that is then enlarged, and
    // the second one pushes the file over the limit, so that the next round has to continue in the
    // next listed file.
    const auto exportParts = [&](const QStringList& files) {
        const auto filter = openGray();
        ASSERT_TRUE(start(*filter, path("Run.tif"), false, gray));
        for (const QString& file : files) {
            EXPECT_TRUE(filter->writeFrame("", frame(gray, 1), 0));
            grow(path(file), fullSize);
            // The time keeps growing over all exports, so no two of these second pages have the
            // same time.
            later += Common::Timestamp::ticksPerSecond;
            EXPECT_TRUE(filter->writeFrame("", frame(gray, 1, later), 0));
        }
        EXPECT_TRUE(filter->clearInstances());
    };
    const auto files = [this] { return QDir(folder.path()).entryList(QDir::Files); };
    // This file isn't part of the export, but it is as large as a part.
    ASSERT_TRUE(QFile(path("Run_1.tif")).open(QFile::WriteOnly));
    grow(path("Run_1.tif"), fullSize);
    // Run_1.tif is skipped because it exists and isn't a part of this export, so the parts are
    // numbered 2 and 3.
    exportParts({"Run.tif", "Run_2.tif", "Run_3.tif"});
    EXPECT_EQ(files(), QStringList({"Run.tif", "Run_1.tif", "Run_2.tif", "Run_3.tif"}));

    // These parts belong to a file that has been renamed.
    ASSERT_TRUE(QFile::rename(path("Run.tif"), path("Kept.tif")));
    exportParts({"Run.tif"});
    // The second run replaces a Run.tif without further parts. Run_2.tif and Run_3.tif must
    // survive it, although their names match.
    exportParts({"Run.tif"});
    EXPECT_EQ(files(), QStringList({"Kept.tif", "Run.tif", "Run_1.tif", "Run_2.tif", "Run_3.tif"}));

    QFile::remove(path("Run.tif"));
    ASSERT_TRUE(QFile::rename(path("Kept.tif"), path("Run.tif")));
    // Under its old name, the first file is again recognized as the owner of parts 2 and 3, so
    // these are deleted with it. Run_1.tif never belonged to it and stays.
    exportParts({"Run.tif"});
    EXPECT_EQ(files(), QStringList({"Run.tif", "Run_1.tif"}));
}

TEST_F(TiffFilter, StartsANewFileIfTheNextFrameMayNotFit) {
    const auto filter = openGray();
    filter->setSetting("Compression", true);
    ASSERT_TRUE(start(*filter, path("a.tif"), false, gray));
    EXPECT_TRUE(filter->writeFrame("", frame(gray, 1), 0));
    grow(path("a.tif"), 0xF3333333);
    // The frame has 144,000,000 bytes, and 214,748,365 are left up to 4 GiB. But LZW can need 12
    // bits for a byte, which would be 216,000,000 bytes. The even pixels compress well, yet the
    // filter must decide before it knows that.
    const auto large = VideoDataType::create(8, 12'000, 12'000, 12'000, VideoFormat::Monochrome);
    EXPECT_TRUE(filter->writeFrame("", frame(large, 2), 0));
    EXPECT_EQ(pages(path("a.tif")).size(), 1u);
    EXPECT_EQ(pages(path("a_1.tif")).size(), 1u);
}

TEST_F(TiffFilter, NeverOverwritesFilesOfOtherCameras) {
    const auto filter = open("tiff");
    const QString first = path("Camera.tif"), second = path("Camera_1.tif"), third = path("Camera_2.tif");
    // Each list has one entry per camera. The instances are then opened one by one under their
    // index.
    ASSERT_TRUE(filter->createInstances("", {gray, gray, gray}, {{}, {}, {}}, {"", "", ""}, {{}, {}, {}}));
    ASSERT_TRUE(filter->openInstance(first, false, gray, 0));
    ASSERT_TRUE(filter->openInstance(second, false, gray, 1));
    EXPECT_TRUE(filter->writeFrame("", frame(gray, 1), 0));
    EXPECT_TRUE(filter->writeFrame("", frame(gray, 2), 1));
    // One byte over the limit, so the next frame of the first camera needs a new file.
    // Camera_1.tif belongs to the second camera, which leaves Camera_2.tif.
    grow(first, 0xF3333334);
    EXPECT_TRUE(filter->writeFrame("", frame(gray, 3), 0));
    // When the last camera's first frame arrives, its file name is already in use.
    ASSERT_TRUE(filter->openInstance(third, false, gray, 2));
    EXPECT_TRUE(filter->writeFrame("", frame(gray, 4), 2));
    EXPECT_TRUE(filter->clearInstances());

    // The third camera has to move to Camera_2_1.tif because the first one took its name.
    for (const auto& [name, value] :
         {std::pair{first, 1}, {second, 2}, {third, 3}, {path("Camera_2_1.tif"), 4}}) {
        const std::vector<Page> written = pages(name);
        ASSERT_EQ(written.size(), 1u) << name;
        EXPECT_EQ(written[0].pixels[0], value);
    }
}

TEST_F(TiffFilter, KeepsCompletePagesIfTheDiskIsFull) {
    for (const bool compress : {false, true}) {
        // The loop runs twice, and each run expects exactly one report.
        reports.clear();
        const auto filter = openGray();
        filter->setSetting("Compression", compress);
        const QString file = path("a.tif");
        ASSERT_TRUE(start(*filter, file, false, gray));
        EXPECT_TRUE(filter->writeFrame("", frame(gray, 1), 0));
        {
            // The limit leaves room for the start of the next page but not for all of it. It ends
            // with this block, so later frames can be written again.
            const FullDisk disk(rlim_t(read(file).size()) + 1000);
            EXPECT_FALSE(filter->writeFrame("", frame(gray, 2), 0));
            EXPECT_EQ(pages(file).size(), 1u);
        }
        EXPECT_EQ(reports, QStringList("0 TIFF: Error writing TIFF file. File too large"));
        for (const char value : {3, 4})
            EXPECT_TRUE(filter->writeFrame("", frame(gray, value), 0));
        EXPECT_TRUE(filter->closeInstance(0));
        const std::vector<Page> written = pages(file);
        ASSERT_EQ(written.size(), 3u);
        for (int i = 0; i < 3; ++i) {
            // The failed page leaves no gap: frames 1, 3 and 4 become pages 0, 1 and 2.
            EXPECT_EQ(written[i].number, i);
            EXPECT_EQ(written[i].pixels, QByteArray(307'200, "\1\3\4"[i]));
        }
    }
}

TEST_F(TiffFilter, ReportsFilesAndFormatsItCannotWrite) {
    const auto filter = open("tiff");
    {
        const FolderWithoutRights noRights(folder.path());
        EXPECT_FALSE(start(*filter, path("a.tif"), false, gray));
    }
    // With one file per frame nothing is opened yet, so a wrong path is noticed only when a frame
    // is written.
    EXPECT_TRUE(filter->openInstance("", true, gray, 0));
    EXPECT_FALSE(filter->writeFrame(path("none/b.tif"), frame(gray), 0));
    // These saved settings select format 3, which gives three samples per pixel. A gray frame
    // doesn't suit it, but this too is reported only when the frame is written.
    const auto oldFilter = open("tiff", QByteArray::fromHex("0000000c0001000000030000003200000000"));
    EXPECT_TRUE(start(*oldFilter, "", true, gray));
    EXPECT_FALSE(oldFilter->writeFrame(path("b.tif"), frame(gray), 0));
    EXPECT_EQ(reports, QStringList({"0 TIFF: Unable to open file \"" + path("a.tif") +
                                        "\" for read/write access. Permission denied",
                                    "0 TIFF: Unable to open file \"" + path("none/b.tif") +
                                        "\" for write-only access. No such file or directory",
                                    "0 TIFF: Unsupported image format"}));

    // There is no instance 1. The calls fail without affecting instance 0, which can still be
    // closed.
    EXPECT_FALSE(filter->openInstance(path("a.tif"), false, gray, 1));
    EXPECT_FALSE(filter->writeFrame(path("a.tif"), frame(gray), 1));
    EXPECT_FALSE(filter->closeInstance(1));
    EXPECT_TRUE(filter->closeInstance(0));
}

} // namespace
