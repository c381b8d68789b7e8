/*
 * Checks the data rate computed for camera formats, the verdict that compares this rate with a
 * drive's measured speeds, and the storage of results in INI files. The verdict cases set speeds
 * by hand, while the storage case sends one result through save and load, then damages the file to
 * see which entries survive. Rates and speeds are in MB/s, with 1048576 bytes per MB.
 */
#include "application/drive_benchmark/benchmark_result.h"
#include "common/system/general_exception.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QFile>
#include <QSettings>
#include <QTemporaryDir>

#include <limits>

using namespace Ostrel;
using namespace testing;
using Common::VideoFormat;

namespace {

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

} // namespace

TEST(BenchmarkCamera, CalculatesTheDataRateOfItsFrames) {
    struct Case {
        BenchmarkCamera camera;
        const char* rate;
    };
    // Unpacked 12-bit pixels take two bytes: 1280 * 1024 * 2 * 60 / 1048576 = 150.0. Packed ones
    // take one and a half, which gives 112.5. The last case has 4e10 pixels, more than 32 bits can
    // count.
    const Case cases[] = {
        {{"", 1280, 1024, 12, false, VideoFormat::Monochrome, 60}, "150.0"},
        {{"", 1280, 1024, 12, true, VideoFormat::Monochrome, 60}, "112.5"},
        {{"", 800, 600, 8, false, VideoFormat::Bgr24, 50}, "68.7"},
        {{"", 1280, 720, 8, false, VideoFormat::Yuv420Planar, 60}, "79.1"},
        {{"", 1920, 1080, 8, false, VideoFormat::Uyv422, 30}, "118.7"},
        {{"", 200000, 200000, 8, false, VideoFormat::Rgb48, 1}, "228881.8"},
    };
    for (const Case& expected : cases)
        EXPECT_EQ(QString::number(expected.camera.dataRate(), 'f', 1), expected.rate);
}

TEST(BenchmarkResult, JudgesWhetherTheDriveIsFastEnough) {
    const std::int64_t gibibyte = 1 << 30;
    BenchmarkResult result;
    result.average = 200;
    result.minimum = 80;
    result.maximum = 260;
    EXPECT_THAT(result.verdict(0, gibibyte),
                ElementsAre("Min Write Speed: 80.0 MB/s", "Max Write Speed: 260.0 MB/s",
                            "Average Write Speed: 200.0 MB/s"));
    // The drive falls short by 230 - 200 = 30 MB/s, so 3072 MB of memory fill up in 102.4 seconds,
    // shown as 1 minute and 42 seconds.
    const QString tooSlow = result.verdict(230, 3 * gibibyte).join('\n');
    EXPECT_THAT(tooSlow.toStdString(), AllOf(HasSubstr("Total required speed for all cameras: 230.0 MB/s"),
                                             HasSubstr(" ERROR: "), HasSubstr("Memory Available: 3.00 GB"),
                                             EndsWith("Frame Drops: 1 minutes, 42 seconds")));
    EXPECT_TRUE(result.verdict(230, 0).last().endsWith(":  less than 1 second"));
    // A shortfall of 1 MB/s fills 3725 MB in 3725 seconds, or 1:02:05.
    EXPECT_TRUE(result.verdict(201, 3725LL << 20).last().endsWith(": 1 hours, 2 minutes, 5 seconds"));
    // 150 lies between the minimum of 80 and the average of 200, so this is a warning and not an
    // error.
    const QString atTimes = result.verdict(150, gibibyte).join('\n');
    EXPECT_THAT(atTimes.toStdString(), AllOf(HasSubstr("WARNING: The minimum"), Not(HasSubstr("ERROR"))));
    // If nothing was measured, the result says nothing about the drive.
    EXPECT_THAT(BenchmarkResult().verdict(150, gibibyte),
                ElementsAre("Total required speed for all cameras: 150.0 MB/s"));
}

TEST(BenchmarkResult, LoadsSavedResultsAndSkipsDamagedEntries) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("result.bnc");
    BenchmarkResult result{510, 480, 510.5, 500.1, "/", {{"Left, top"}, {"B", 640, 480, 12, true}}, {}};
    result.points = {{10, 500.5}, {12, 480}, {15, 510}};
    for (const char* drive : {"/", "/mnt/fast drive"}) {
        result.drive = drive;
        result.save(path);
        const QByteArray saved = contentOf(path);
        const BenchmarkResult loaded = BenchmarkResult::load(path);
        EXPECT_EQ(loaded.points, result.points);
        EXPECT_EQ(loaded.cameras, result.cameras);
        // Saving the loaded result must give the same bytes, which also covers the fields that
        // aren't compared above.
        loaded.save(path);
        EXPECT_EQ(contentOf(path), saved);
    }
    {
        // The keys belong to the drive saved last. The closing brace destroys the QSettings
        // object, which writes its changes to the file before it is loaded again.
        QSettings file(path, QSettings::IniFormat);
        file.setValue("Cameras/size", "no camera");
        file.setValue("Cameras/2", "too,few");
        file.setValue("Cameras/3", "odd format,1,1,8,0,99,1");
        file.setValue("mnt/fast drive/2/Point", QPointF(12, std::numeric_limits<double>::infinity()));
        file.setValue("mnt/fast drive/size", 1 << 30);
        file.setValue("NumCameras", -1);
    }
    const BenchmarkResult damaged = BenchmarkResult::load(path);
    EXPECT_EQ(damaged.cameras, result.cameras);
    EXPECT_THAT(damaged.points, ElementsAre(QPointF(10, 500.5), QPointF(15, 510)));

    EXPECT_THROW(BenchmarkResult::load(folder.filePath("missing.bnc")), Common::GeneralException);
    EXPECT_THROW(result.save("/proc/result.bnc"), Common::GeneralException);
}
