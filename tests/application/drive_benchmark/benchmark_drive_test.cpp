/*
 * Runs BenchmarkDrive on a temporary folder and checks when it stops, what it reports and what it
 * leaves behind. run() starts it, collects its signals in the fields of the fixture and waits for
 * the completion signal; the tests then compare these fields. The free space comes from a function
 * passed to the constructor, so a test can decide how full the drive appears to be.
 */
#include "application/drive_benchmark/benchmark_drive.h"
#include "common/system/general_exception.h"
#include "tests/full_disk.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

using namespace Ostrel;
using namespace testing;
using namespace std::chrono_literals;

namespace {

constexpr std::uint64_t megabyte = 1 << 20;

class BenchmarkDriveTest : public Test {
protected:
    /// Runs the benchmark until it ends by itself, or stops it after `maxReports` progress reports.
    void run(std::uint64_t blockSize, std::function<BenchmarkDrive::Space(const QString&)> querySpace,
             int maxReports = 1 << 30) {
        // Atomic because direct connections run the handlers in the thread that emits, while this
        // thread polls the flag. It is declared before `drive`, so it still exists while `drive`
        // is being destroyed.
        std::atomic<bool> isComplete = false;
        BenchmarkDrive drive(blockSize, std::move(querySpace));
        const auto note = [&](const QString& text) { messages += text; };
        QObject::connect(
            &drive, &BenchmarkDrive::sigBenchmarkProgress, &drive,
            [&](double, double, double, double position) {
                positions.push_back(position);
                // The file has no name, so other programs don't see it, and nothing remains after a crash.
                visibleFiles += QDir(folder.path()).entryList(QDir::Files);
                if (int(positions.size()) >= maxReports)
                    drive.stop();
            },
            Qt::DirectConnection);
        QObject::connect(
            &drive, &BenchmarkDrive::sigBenchmarkError, &drive,
            [&](double, const QString& text) { note(text); }, Qt::DirectConnection);
        QObject::connect(
            &drive, &BenchmarkDrive::sigBenchmarkComplete, &drive,
            [&](double minimum, double maximum, double average, double position) {
                note("complete");
                EXPECT_LE(minimum, maximum);
                EXPECT_GT(average, 0);
                positions.push_back(position);
                // Set last, since the waiting thread reads the collected lists as soon as it sees
                // this.
                isComplete = true;
            },
            Qt::DirectConnection);
        drive.start(folder.path(), 0ms);
        EXPECT_TRUE(waitFor([&] { return isComplete.load(); }));
    }

    const QTemporaryDir folder;
    QStringList messages, visibleFiles;
    std::vector<double> positions;
};

} // namespace

TEST_F(BenchmarkDriveTest, StopsAfterAFailedWrite) {
    const FullDisk disk(64 * megabyte);
    run(megabyte, BenchmarkDrive::space);
    // A failed write is followed by the completion signal too, so run() doesn't have to wait for
    // two different endings.
    EXPECT_THAT(messages, ElementsAre("Failed to write to benchmark file", "complete"));
    EXPECT_THAT(visibleFiles, IsEmpty());
    EXPECT_THAT(QDir(folder.path()).entryList(QDir::Files), IsEmpty());
}

TEST_F(BenchmarkDriveTest, StopsAtTheMinimumFreeSpace) {
    const FullDisk disk(64 * megabyte);
    // At first, 10 MB can be written. Then another program uses the remaining space.
    int queryCount = 0;
    run(megabyte, [&](const QString&) {
        // The first three queries report 9, 8 and 7 MB above the minimum, the fourth reports 0.
        const std::uint64_t left = ++queryCount < 4 ? 10 - 1 * queryCount : 0;
        return BenchmarkDrive::Space{1000 * megabyte, (300 + left) * megabyte, 300 * megabyte};
    });
    EXPECT_THAT(messages, ElementsAre("complete"));
    EXPECT_EQ(queryCount, 4);
    // At the first query, 1000 - 309 = 691 of 1000 MB are in use, which is 69.1 percent. Three
    // blocks of 1 MB add 0.3.
    EXPECT_NEAR(positions.back(), 69.1 + 0.3, 0.01);

    BenchmarkDrive full(megabyte, [](const QString&) {
        return BenchmarkDrive::Space{1000 * megabyte, 300 * megabyte, 300 * megabyte};
    });
    // If no space is left above the minimum from the beginning, start() itself throws.
    EXPECT_THROW(full.start(folder.path(), 0ms), Common::GeneralException);
}

TEST_F(BenchmarkDriveTest, ReservesSpaceOnlyOnTheSystemDrive) {
    EXPECT_EQ(BenchmarkDrive::space("/").minFreeSpace, 300 * megabyte);
    EXPECT_EQ(BenchmarkDrive::space("/proc").minFreeSpace, 0);
    std::uint64_t left = 5;
    // `left` is lowered before it is used, so the queries report 4, 3, 2, 1 and 0 MB free of 4. No
    // minimum is given, so the run can go on to 100 percent.
    run(megabyte, [&](const QString&) { return BenchmarkDrive::Space{4 * megabyte, --left * megabyte}; });
    EXPECT_THAT(messages, ElementsAre("complete"));
    EXPECT_EQ(positions.back(), 100);
}

TEST_F(BenchmarkDriveTest, DoesNotOverwriteUserFiles) {
    const FullDisk disk(64 * megabyte);
    const QString own = folder.filePath("benchmark.test"), link = folder.filePath("benchmark.test2");
    QFile file(own);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("mine");
    file.close();
    // Writing through the link would change the user's file just like writing to the file itself.
    ASSERT_TRUE(QFile::link(own, link));
    // On most drives, blocks this small can't bypass the cache.
    run(1024, BenchmarkDrive::space, 3);
    EXPECT_THAT(messages, ElementsAre("complete"));
    // Three progress reports and the position from the completion signal.
    EXPECT_EQ(positions.size(), 4);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_EQ(file.readAll(), "mine");
    // These are the user's file and the link.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 2);
}
