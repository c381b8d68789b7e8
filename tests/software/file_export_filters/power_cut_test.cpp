/*
 * Checks what is left on a drive after its power is cut, for several export formats. The first two
 * tests use `record` to export and remember each file as it reads before the cut, then
 * `expectAllAfterPowerCut` to compare it afterwards. The last test cuts the power while recordings
 * are still running.
 */
#include "common/system/file.h"
#include "tests/raised_text.h"
#include "tests/software/file_export_filters/export_filter_test.h"
#include "tests/software/file_export_filters/unreliable_drive.h"

#include <thread>

namespace {

/// Exports to a drive whose power is cut immediately after the files have been closed.
class ExportPowerCutTest : public ExportFilterTest {
protected:
    void SetUp() override {
        if (!drive.isMounted())
            GTEST_SKIP() << "Only root can mount a drive.";
    }
    // A failed ASSERT only leaves this method, so that format isn't entered in `written` and the
    // test goes on with the next one.
    void record(const QString& format, const QString& file, bool oneFilePerFrame) {
        const auto type = Common::VideoDataType::create(8, 640, 640, 480, Common::VideoFormat::Monochrome);
        const auto filter = open(format);
        ASSERT_TRUE(start(*filter, file, oneFilePerFrame, type)) << format;
        for (int number = 0; number < (oneFilePerFrame ? 1 : 10); ++number)
            ASSERT_TRUE(filter->writeFrame(file, frame(type, char(number)), 0)) << format;
        ASSERT_TRUE(filter->closeInstance(0) && filter->clearInstances()) << format;
        written[file] = read(file);
    }
    void expectAllAfterPowerCut() {
        ASSERT_TRUE(drive.cutPower() && drive.restorePower());
        for (const auto& [file, content] : written)
            EXPECT_TRUE(read(file) == content) << file;
    }

    UnreliableDrive drive{std::int64_t(200) << 20};
    std::map<QString, QByteArray> written;
};

TEST_F(ExportPowerCutTest, KeepsClosedMultiFrameFilesComplete) {
    // Nothing is synced here, so closing alone must bring the data to the drive.
    for (const QString format : {"raw", "tiff", "utc", "mp4"})
        record(format, drive.folder() + "/a." + format, false);
    expectAllAfterPowerCut();
}

TEST_F(ExportPowerCutTest, KeepsAllImagesOnceTheDriveIsSynced) {
    for (const QString format : {"raw", "tiff", "bitmap", "jpeg"})
        record(format, drive.folder() + "/a." + format, true);
    // Single images are only guaranteed after this sync, which must come before the power cut.
    EXPECT_EQ(Common::File::syncDrive(drive.folder().toStdString()), "");
    expectAllAfterPowerCut();
}

TEST_F(ExportPowerCutTest, LosesOnlyTheLastSecondsOfARunningRecording) {
    const auto type = Common::VideoDataType::create(8, 320, 320, 240, Common::VideoFormat::Monochrome);
    std::map<QString, Lumetra::ExportFilterHandle> filters;
    for (const QString format : {"raw", "tiff", "utc", "mp4"}) {
        filters[format] = open(format);
        ASSERT_TRUE(start(*filters[format], drive.folder() + "/a." + format, false, type)) << format;
    }
    std::map<QString, qint64> early;
    // The sizes are noted after 61 frames. At least 140 * 20 = 2800 ms follow before the cut,
    // enough time for that part to be stored.
    for (int number = 0; number < 200; ++number) {
        for (const auto& [format, filter] : filters) {
            ASSERT_TRUE(filter->writeFrame({}, frame(type, char(number)), 0)) << format;
            if (number == 60)
                early[format] = QFileInfo(drive.folder() + "/a." + format).size();
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    ASSERT_TRUE(drive.cutPower());
    // Closing may fail without power, so its error is ignored. The filters are released before the
    // power returns, so they can't write anything afterwards.
    for (const auto& [format, filter] : filters)
        raisedText([&, &filter = filter] { filter->closeInstance(0); });
    filters.clear();
    ASSERT_TRUE(drive.restorePower());
    for (const auto& [format, size] : early) {
        EXPECT_GT(size, 0) << format;
        const QByteArray content = read(drive.folder() + "/a." + format);
        EXPECT_GE(content.size(), size) << format;
        // A file can regain its length but not its data, which then reads as zeros.
        EXPECT_NE(content.mid(int(size) - 500, 500), QByteArray(500, 0)) << format;
    }
}

} // namespace
