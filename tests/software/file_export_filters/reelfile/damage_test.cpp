/*
 * Checks how many frames of a recording can still be read after a crash, a full or unreadable
 * drive, a deleted file or damaged bytes. The tests record frames through the fixture, then cut
 * the file or change bytes at computed offsets, open it again and compare the frames, the reports
 * and often the file itself. The offsets rest on the layout: frames in blocks of whole 4096-byte
 * pages from `framesBegin` on, with an index table of 65,536 bytes after every 3274 frames. Read
 * errors come from a replacement of `pread`, controlled by two globals that a test has to reset
 * after use.
 */
#include "tests/software/file_export_filters/reelfile/reelfile_test.h"

#include "tests/raised_text.h"

#include <QDateTime>
#include <QDir>

#include <atomic>
#include <cerrno>
#include <functional>
#include <optional>
#include <random>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using std::uint64_t;

// Position of an 8-byte field in the file header. It is 0 while a recording is unclosed and holds
// the file size once it is finished.
constexpr uint64_t endOfData = 0x0C;

/// The offset in a file that the drive can't read, or 0 if it can read everything.
std::atomic<uint64_t> unreadableOffset = 0;
/// Called when this offset is read.
std::function<void()> onUnreadableRead;

} // namespace

/// Replaces the system's function, even for the filter.
extern "C" __attribute__((visibility("default"))) ssize_t pread(int descriptor, void* data, size_t size,
                                                                off_t position) {
    const uint64_t begin = uint64_t(position);
    // Fails if the requested bytes include the offset. The range is half-open: a read of 4096
    // bytes at 8192 covers 8192 to 12,287, so an unreadable offset of 12,288 doesn't affect it.
    if (unreadableOffset != 0 && begin <= unreadableOffset && unreadableOffset < begin + size) {
        if (onUnreadableRead)
            onUnreadableRead();
        errno = EIO;
        return -1;
    }
    // Goes to the kernel directly, because calling `pread` here would call this function again.
    return syscall(SYS_pread64, descriptor, data, size, position);
}

namespace {

// Opens for reading and writing because write-only access would empty the file. Bytes outside the
// given range stay, a longer file isn't shortened, and a missing file is created. A failed
// assertion ends only this helper, not the test that called it.
void overwrite(const QString& path, uint64_t position, const QByteArray& bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(qint64(position)));
    ASSERT_EQ(file.write(bytes), bytes.size());
}

/// Makes a recording look as if the program had crashed yesterday, after `size` bytes had reached the drive.
void makeUnclosed(const QString& path, uint64_t size) {
    overwrite(path, endOfData, QByteArray(8, '\0'));
    ASSERT_TRUE(QFile::resize(path, qint64(size)));
    QFile file(path);
    // Has to come last, since the write and the resize above set the modification time to now.
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.setFileTime(QDateTime::currentDateTime().addDays(-1),
                                                                    QFileDevice::FileModificationTime));
}

/// Returns the size without the space that the writer has reserved.
uint64_t writtenSize(const QString& path) {
    const int file = open(QFile::encodeName(path), O_RDONLY);
    // The first hole marks the end of the written data, because file systems can report reserved
    // but unwritten space as a hole. If the file doesn't exist yet, `lseek` fails and the result
    // is 0, so a caller can poll before the recorder has created it.
    const off_t size = lseek(file, 0, SEEK_HOLE);
    close(file);
    return size < 0 ? 0 : uint64_t(size);
}

/// Records in a separate process, pauses after each frame, and kills the process when the file has reached
/// the size.
class KilledRecordingTest : public ReelfileTest {
protected:
    // The child process records without end while the parent checks the file size every
    // millisecond. SIGKILL gives the child no chance to close the file, but what it has already
    // handed to the system stays in the file.
    void recordAndKill(useconds_t pause, uint64_t size) {
        const pid_t recorder = fork();
        ASSERT_NE(recorder, -1); // `kill` would end all processes
        if (recorder == 0) {
            if (start())
                for (uint64_t number = 0;; ++number) {
                    write(number, number + 1);
                    usleep(pause);
                }
            // Reached only if the recording couldn't start. `_exit` skips the exit handlers, which
            // belong to the test program in the parent process.
            _exit(1);
        }
        while (writtenSize(file) < size && waitpid(recorder, nullptr, WNOHANG) == 0)
            usleep(1000);
        kill(recorder, SIGKILL);
        // Stays 0 if the loop above has already collected a recorder that ended by itself. The
        // assertion below then fails, since 0 doesn't mean "killed by a signal".
        int status = 0;
        waitpid(recorder, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
    }
};

TEST_F(KilledRecordingTest, OpensWithAllFramesThatReachedTheDisk) {
    // A table has a head of 44 bytes and entries of 20 bytes, so 65,536 bytes have room for
    // (65,536 - 44) / 20 = 3274 whole entries.
    constexpr uint64_t frameBlock = 8192, tableBlock = 65536, framesPerTable = 3274;
    recordAndKill(0, framesBegin + 2 * framesPerTable * frameBlock);

    const uint64_t size = writtenSize(file) - framesBegin;
    // One group is 3274 frames and the table behind them, 26,886,144 bytes. If the recorder
    // stopped at exactly the requested 53,641,216 bytes, that would be one group plus 26,755,072
    // bytes, or 3274 + 3266 = 6540 frames. The `min` keeps a partly written table from being
    // counted as frames.
    const uint64_t group = framesPerTable * frameBlock + tableBlock;
    const uint64_t frames =
        size / group * framesPerTable + std::min(size % group / frameBlock, framesPerTable);
    // Makes sure that the search had to get past at least one table.
    ASSERT_GT(frames, framesPerTable);
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(frames);
    EXPECT_EQ(reports,
              QStringList("1 Ostrel Video Library: Recording \"" + file +
                          "\" was never closed. It ends with the last frame that reached the drive."));

    // It is an ordinary recording now.
    const QByteArray finished = read(file);
    EXPECT_EQ(valueAt<uint64_t>(finished, endOfData), uint64_t(finished.size()));
    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_EQ(read(file), finished);
    EXPECT_EQ(reports.size(), 1);
}

TEST_F(KilledRecordingTest, KeepsFramesOfSlowCamerasBeforeAChunkIsFull) {
    // Stops as soon as anything follows the start of the frames. At 50 ms per frame, 128 frames of
    // 8192 bytes, or 1 MiB, would take over six seconds, so fewer frames mean that the writer
    // didn't wait for a full piece.
    recordAndKill(50'000, framesBegin + 1);
    ASSERT_TRUE(filter->openForReading(file));
    const uint64_t frames = filter->cameraData()->front()->frameCount;
    EXPECT_GT(frames, 0u);
    EXPECT_LT(frames, 128u) << "these fill a piece, which is written in any case";
    expectFrames(frames);
}

/// Without the journal, the search would end at a damaged frame.
TEST_F(KilledRecordingTest, FindsFramesAfterDamageUsingTheFrameJournal) {
    recordAndKill(1000, framesBegin + 3000 * 8192);
    ASSERT_GT(QFileInfo(file + ".frames").size(), 100 * 24);
    // Overwrites the start of frame 50. That frame is lost, but it still counts, so the later
    // frames keep their numbers.
    overwrite(file, framesBegin + 50 * 8192, "damage");
    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_GE(filter->cameraData()->front()->frameCount, 3000u);
    EXPECT_FALSE(filter->readFrame(0, 50));
    EXPECT_TRUE(filter->readFrame(0, 2999));
    // The journal is gone once its frames have been taken over into the recording.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList("Recording_1.vl"));
}

TEST_F(ReelfileTest, SearchesATruncatedRecordingForFramesOnlyOnce) {
    ASSERT_TRUE(record(5000));
    // Leaves 4000 frames, the table that lies between frames 3273 and 3274, and 100 bytes of the
    // next frame, which must not be counted.
    ASSERT_TRUE(QFile::resize(file, framesBegin + 4000 * 8192 + 65536 + 100));
    for (const QByteArray damage : {"", "damage"}) {
        // With frame 50 damaged, the count can stay at 4000 only because an earlier open has
        // stored its result in the `.frames` file.
        overwrite(file, framesBegin + 50 * 8192, damage);
        ASSERT_TRUE(filter->openForReading(file));
        EXPECT_EQ(filter->cameraData()->front()->frameCount, 4000u);
        EXPECT_TRUE(filter->readFrame(0, 3999));
    }
    // The recording was replaced by another one, which the journal doesn't belong to.
    type = monochrome(64, 32);
    // The old journal is moved away during the recording and put back afterwards, so that it lies
    // next to a file it doesn't describe. Frames of 64 x 32 pixels take one page each, so the cut
    // below leaves 1800 of them. Trusting the journal would give wrong positions.
    ASSERT_TRUE(QFile::rename(file + ".frames", path("old")) && record(2000));
    ASSERT_TRUE(QFile::rename(path("old"), file + ".frames"));
    ASSERT_TRUE(QFile::resize(file, framesBegin + 1800 * 4096));
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(1800);
}

/// Searches for the 4000 frames of a recording that was never closed.
class InterruptedFrameSearchTest : public ReelfileTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(record(5000));
        makeUnclosed(file, framesBegin + 4000 * 8192 + 65536);
        // Frame 3000 lies before the first table, so the search has found many frames by then but
        // not all 4000.
        unreadableOffset = framesBegin + 3000 * 8192;
    }
    /// Searches up to frame 3000, which can't be read.
    bool search() {
        const bool isOpen = filter->openForReading(file);
        // Makes the whole file readable again, so that the next open can finish the search.
        unreadableOffset = 0;
        return isOpen;
    }
};

/// A power cut can leave the journal in this state. Then the recording itself is searched.
TEST_F(InterruptedFrameSearchTest, FindsAllFramesIfTheFrameJournalIsDamaged) {
    search();
    // The journal has to reach beyond its second page, which is cleared next. The damage then lies
    // in the middle of it, with entries on both sides.
    ASSERT_GT(QFileInfo(file + ".frames").size(), 2 * 4096);
    overwrite(file + ".frames", 4096, QByteArray(4096, '\0'));
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(4000);
}

TEST_F(InterruptedFrameSearchTest, ContinuesFromWhereItWasCanceled) {
    // Closes the recording from inside a read of the search, which is how the cancellation hits it
    // halfway. A canceled open returns false but reports nothing.
    onUnreadableRead = [this] { filter->closeReading(); };
    EXPECT_FALSE(search());
    // The function is global and holds a pointer to this test, so it must not outlive it.
    onUnreadableRead = nullptr;
    EXPECT_TRUE(reports.empty());
    // A search from the beginning would meet this damage. Finding all 4000 frames shows that the
    // part before frame 3000 came from the journal.
    overwrite(file, framesBegin + 50 * 8192, "damage");
    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_EQ(filter->cameraData()->front()->frameCount, 4000u);
}

TEST_F(ReelfileTest, RepairsAnUnclosedFileUpToItsLastCompleteFrame) {
    ASSERT_TRUE(record(10));
    const QByteArray whole = read(file);
    // The program may also have crashed while it was closing the file.
    for (uint64_t size = framesBegin + 8192; size <= uint64_t(whole.size()); size += 4096) {
        overwrite(file, 0, whole);
        makeUnclosed(file, size);
        ASSERT_TRUE(filter->openForReading(file)) << size;
        // Half a frame doesn't count: with 12,288 bytes after `framesBegin`, the result is one
        // frame.
        expectFrames(std::min<uint64_t>((size - framesBegin) / 8192, 10));
        // From here on all ten frames are present and just the closing data is cut, so the repair
        // has to produce exactly the original file.
        if (size >= framesBegin + 10 * 8192) {
            EXPECT_EQ(read(file), whole) << size;
        }
    }
}

TEST_F(ReelfileTest, IgnoresFramesAfterAGapInAnUnclosedFile) {
    type = monochrome(128, 128);
    // The 16,384 pixels and the frame's head need five pages.
    constexpr uint64_t block = 5 * 4096;
    ASSERT_TRUE(record(10));
    makeUnclosed(file, framesBegin + 10 * block);
    // The drive may have stored a later part first. Then the start and end of the frame exist, but its middle
    // doesn't.
    const int descriptor = ::open(file.toLocal8Bit(), O_RDWR);
    // Clears the third page of frame 6, then reserves the first MiB of the file as the writer
    // does. Both need support from the file system, otherwise the test is skipped.
    const bool hasGap =
        fallocate(descriptor, FALLOC_FL_ZERO_RANGE, off_t(framesBegin + 6 * block + 8192), 4096) == 0 &&
        fallocate(descriptor, 0, 0, 1 << 20) == 0;
    ::close(descriptor);
    if (!hasGap)
        GTEST_SKIP() << "The drive reserves no room.";
    // Reads the file first, as if the user had copied it.
    read(file);
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(6);
}

TEST_F(ReelfileTest, DoesNotChangeAnUnclosedFileWithoutACompleteFrame) {
    ASSERT_TRUE(record(1));
    // One byte short of the first frame's block.
    makeUnclosed(file, framesBegin + 8191);
    const QByteArray before = read(file);
    EXPECT_FALSE(filter->openForReading(file));
    EXPECT_EQ(read(file), before);
    EXPECT_EQ(reports, QStringList("0 Ostrel Video Library: Failed to open recording \"" + file +
                                   "\". It was never closed and has no complete frame."));
}

TEST_F(ReelfileTest, KeepsWrittenFramesIfAWriteFails) {
    ASSERT_TRUE(start());
    {
        // Leaves room for the first 3274 frames, their table, 20 more frames and 5000 bytes of
        // another one. Of the 3300 frames, 3294 survive and 6 are lost.
        const FullDisk disk(framesBegin + 3274 * 8192 + 65536 + 20 * 8192 + 5000);
        // Succeeds although the last frames don't fit, because the failure shows up only when the
        // instances are closed.
        EXPECT_TRUE(write(0, 3300));
        EXPECT_FALSE(filter->clearInstances());
        ASSERT_EQ(reports.size(), 1);
        EXPECT_EQ(reports[0],
                  "0 Ostrel Video Library: Frames lost on their way to the drive: 6. Failed to write \"" +
                      file + "\". File too large.");

        // There is no space to finish the file, but it can be reviewed.
        ASSERT_TRUE(filter->openForReading(file));
        expectFrames(3294);
        EXPECT_FALSE(filter->addEventMarker(firstTime, "Event"));
        EXPECT_EQ(valueAt<uint64_t>(read(file), endOfData), 0u);
    }
    // With space available again, opening finishes the file and fills in its end.
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(3294);
    EXPECT_EQ(valueAt<uint64_t>(read(file), endOfData), uint64_t(QFileInfo(file).size()));
}

TEST_F(ReelfileTest, ReportsAFailedWriteOnceDuringTheRecording) {
    type = monochrome(1024, 1024);
    ASSERT_TRUE(start());
    const FullDisk disk(framesBegin + 50'000'000);
    uint64_t frames = 0;
    while (frames < 500 && write(frames, frames + 1))
        ++frames;
    // Further frames are refused too, but must not add a second report.
    EXPECT_FALSE(write(frames, frames + 3));
    EXPECT_EQ(reports.size(), 1);
    EXPECT_FALSE(filter->clearInstances());
    EXPECT_EQ(reports.size(), 1);
    // The incomplete last frame left enough space to finish the file.
    ASSERT_TRUE(filter->openForReading(file));
    // A frame takes 1,048,576 + 4096 bytes, so 47 of them fit into 50,000,000 bytes and about
    // 524,000 bytes remain.
    expectFrames(50'000'000 / (1024 * 1024 + 4096));
}

TEST_F(ReelfileTest, StopsAndReportsAnErrorIfTheFileIsDeleted) {
    ASSERT_TRUE(start() && write(0, 1));
    QDir(folder.path()).removeRecursively();
    uint64_t frames = 1;
    // Writing to a deleted file that is still open succeeds on Linux, so the filter has to notice
    // the deletion by itself. The loop gives it about ten seconds.
    while (frames < 1000 && write(frames, frames + 1)) {
        ++frames;
        usleep(10'000);
    }
    EXPECT_LT(frames, 1000u);
    EXPECT_FALSE(filter->clearInstances());
    EXPECT_EQ(reports, QStringList("Failed to write \"" + file + "\". It has been deleted."));

    // The error is also reported if the file was deleted only a moment ago.
    reports.clear();
    ASSERT_TRUE(QDir().mkpath(folder.path()) && start() && write(0, 1));
    ASSERT_TRUE(QFile::remove(file));
    EXPECT_FALSE(filter->clearInstances());
    EXPECT_EQ(reports.size(), 1);
}

TEST_F(ReelfileTest, KeepsWrittenFramesIfTheDriveCannotBeRead) {
    ASSERT_TRUE(start());
    makeUnreadable(file);
    {
        // Exactly 20 frames fit. The other 10 are accepted by `write`, and their loss makes the
        // closing fail.
        const FullDisk disk(framesBegin + 20 * 8192);
        EXPECT_TRUE(write(0, 30));
        EXPECT_FALSE(filter->clearInstances());
    }
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(20);
}

TEST_F(ReelfileTest, ReportsMissingWritePermissionButAllowsReview) {
    ASSERT_TRUE(record(2));
    const QByteArray before = read(file);
    chmod(file.toLocal8Bit(), 0444);
    // Optional so that the restriction can be ended before the file is compared at the end.
    std::optional<FolderWithoutRights> noRights(folder.path());
    const QString other = path("Other.vl");
    EXPECT_FALSE(filter->createInstances(other, {type}, {{}}, {"Camera"}, {}));
    EXPECT_FALSE(start());
    EXPECT_EQ(reports.size(), 2);
    EXPECT_EQ(reports[0], "0 Ostrel Video Library: Failed to create \"" + other + "\". Permission denied.");

    // Files without write permission can be reviewed but not changed.
    EXPECT_TRUE(filter->openForReading(file));
    expectFrames(2);
    EXPECT_FALSE(filter->addEventMarker(firstTime, "Event"));
    EXPECT_FALSE(filter->updateCameraData(filter->cameraData()->front()));
    EXPECT_TRUE(filter->closeReading());
    noRights.reset();
    EXPECT_EQ(read(file), before);
}

TEST_F(ReelfileTest, OpensTruncatedRecordingsWithTheirCompleteFrames) {
    ASSERT_TRUE(record(3));
    const QByteArray whole = read(file);
    // Steps of 4095 bytes move the cut by one byte within each page, so it falls both inside and
    // at the edges of the parts.
    for (int size = 0; size < whole.size(); size += 4095) {
        overwrite(file, 0, whole);
        ASSERT_TRUE(QFile::resize(file, size));
        reports.clear();
        // Without the first case, the unsigned subtraction would wrap to a huge number and give 3
        // frames for a file that ends before the first one.
        const uint64_t frames =
            size < int(framesBegin) ? 0 : std::min((size - framesBegin) / 8192, uint64_t(3));
        ASSERT_EQ(filter->openForReading(file), frames > 0) << size;
        EXPECT_EQ(reports.size(), 1) << size;
        if (frames > 0)
            expectFrames(frames);
        if (frames == 2) {
            EXPECT_EQ(reports[0], "1 Ostrel Video Library: Recording \"" + file +
                                      "\" is damaged. 2 frames are whole and can be reviewed. The last 1 "
                                      "ms are missing.");
        }
        EXPECT_TRUE(filter->closeReading());
        // A recording that was closed before it was cut is only read, never repaired.
        EXPECT_EQ(read(file), whole.left(size));
    }
}

TEST_F(ReelfileTest, KeepsAllFramesIfTheIndexIsDamaged) {
    constexpr uint64_t frames = 7000, tableHead = 44;
    ASSERT_TRUE(record(frames));
    const QByteArray whole = read(file);
    // The header stores where the master index begins.
    const uint64_t master = valueAt<uint64_t>(whole, 0xA01C + 0x268);
    const uint64_t firstTable = framesBegin + 3274 * 8192;
    // Damages the master index, the head of the first table and two places in its entry 1000, one
    // per round. Changing a single bit is enough to cause the warning, yet all 7000 frames must be
    // found.
    for (const uint64_t offset :
         {master, master + 8, master + 24 + 8, master + 24 + 8 + 20, firstTable,
          firstTable + tableHead + 20 * 1000 + 1, firstTable + tableHead + 20 * 1000 + 17}) {
        QByteArray damaged = whole;
        damaged[int(offset)] = char(damaged[int(offset)] ^ 0x10);
        overwrite(file, 0, damaged);
        reports.clear();
        ASSERT_TRUE(filter->openForReading(file)) << offset;
        EXPECT_EQ(reports, QStringList("1 Ostrel Video Library: Recording \"" + file +
                                       "\" is damaged. 7000 frames are whole and can be reviewed."))
            << offset;
        expectFrames(frames);
        EXPECT_TRUE(filter->closeReading());
        EXPECT_TRUE(read(file) == damaged);
    }
}

/// When a recording is opened, only its first tables are checked.
TEST_F(ReelfileTest, KeepsAllFramesIfAnUncheckedIndexTableIsDamaged) {
    constexpr unsigned cameras = 250; // with a table each
    ASSERT_TRUE(start(cameras));
    for (unsigned camera = 0; camera < cameras; ++camera)
        ASSERT_TRUE(write(0, 2, camera));
    ASSERT_TRUE(filter->clearInstances());
    // Searches for the bytes that mark a table, from the end of the file. The change below hits
    // the table's second entry, so reading the second frame of the last camera has to cope with
    // it.
    const int lastTable = read(file).lastIndexOf(QByteArray::fromHex("B8C2511621E22917"));
    constexpr int tableHead = 44, entrySize = 20;
    overwrite(file, uint64_t(lastTable + tableHead + entrySize + 1), "x");
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(2, cameras - 1);
}

TEST_F(ReelfileTest, KeepsOtherFramesIfAnIndexTableAndAFrameAreDamaged) {
    constexpr uint64_t frames = 7000, tableHead = 44, frame = framesBegin + 100 * 8192;
    ASSERT_TRUE(record(frames));
    QByteArray damaged = read(file);
    // Flipping a bit always changes the byte, whatever its value. A second call with the same
    // offset would undo the damage.
    const auto flip = [&](uint64_t offset) { damaged[int(offset)] = char(damaged[int(offset)] ^ 0x10); };
    flip(framesBegin + 3274 * 8192 + tableHead + 20 * 1000 + 1);
    const auto expectWarning = [&] {
        reports.clear();
        ASSERT_TRUE(filter->openForReading(file));
        EXPECT_EQ(reports, QStringList("1 Ostrel Video Library: Recording \"" + file +
                                       "\" is damaged. Not all of its frames can be reviewed."));
        EXPECT_EQ(filter->cameraData()->front()->frameCount, frames);
        EXPECT_TRUE(filter->readFrame(0, 99));
        EXPECT_FALSE(filter->readFrame(0, 100));
        EXPECT_TRUE(filter->readFrame(0, frames - 1));
        EXPECT_TRUE(filter->closeReading());
    };
    overwrite(file, 0, damaged);
    // First the drive fails to read frame 100, later its bytes are damaged. Both must lead to the
    // same warning, and the frame keeps its number.
    unreadableOffset = frame;
    expectWarning();
    unreadableOffset = 0;

    flip(frame);
    overwrite(file, 0, damaged);
    expectWarning();
    EXPECT_TRUE(read(file) == damaged);
}

TEST_F(ReelfileTest, CanReadFramesAfterADamagedSection) {
    constexpr uint64_t frames = 7000, table = framesBegin + 3274 * 8192;
    ASSERT_TRUE(record(frames));
    // Three frames, the table after them and one more frame.
    QByteArray damaged = read(file);
    // Destroys frames 3271 to 3274 and the table between the last two. The numbers below include
    // the neighbors 3270 and 3275, to show that the loss doesn't spread.
    damaged.replace(int(table - 3 * 8192), 4 * 8192 + 65536, QByteArray(4 * 8192 + 65536, 'x'));
    overwrite(file, 0, damaged);
    ASSERT_TRUE(filter->openForReading(file));
    for (const uint64_t number : {0, 100, 3270, 3275, 6999}) {
        const auto sound = filter->readFrame(0, number);
        ASSERT_TRUE(sound) << number;
        EXPECT_EQ(sound->getTimestamp(), frame(number)->getTimestamp());
        uint64_t found = 0, foundTime = 0;
        EXPECT_TRUE(filter->frameNumberAtTime(0, firstTime + number * interval, &found, &foundTime));
        EXPECT_EQ(found, number);
    }
    for (const uint64_t number : {3271, 3273, 3274})
        EXPECT_FALSE(filter->readFrame(0, number)) << number;
}

/// Calls all functions that read the file.
void useAll(Lumetra::ExportFilter& filter, const QString& path) {
    if (!filter.openForReading(path))
        return;
    filter.cameraData();
    uint64_t number = 0, time = 0;
    // Asks for more streams and frames than the recording has, so that numbers out of range are
    // tried too. Results are ignored, because the damage decides which calls succeed.
    for (int stream = 0; stream < 3; ++stream) {
        for (uint64_t frame = 0; frame < 6; ++frame) {
            filter.frameTime(stream, frame, &time);
            if (const auto read = filter.readFrame(stream, frame)) {
                const auto buffer = read->getBuffer();
                // Reads the last byte, so the buffer must really be as large as it claims. The
                // check for 0 keeps the index from wrapping.
                EXPECT_TRUE(buffer->getSize() == 0 || buffer->getData()[buffer->getSize() - 1] < 255);
            }
        }
        filter.frameNumberAtTime(stream, time, &number, &time);
    }
    Lumetra::ExportFilter::EventMarkers markers;
    filter.eventMarkers(markers);
    filter.addEventMarker(time, "Event");
    filter.closeReading();
}

TEST_F(ReelfileTest, SurvivesRandomDamage) {
    ASSERT_TRUE(start(2));
    filter->addEventMarker(firstTime, "Event");
    ASSERT_TRUE(write(0, 3) && write(0, 2, 1) && filter->clearInstances());
    const QByteArray whole = read(file);
    const uint64_t master = valueAt<uint64_t>(whole, 0xA01C + 0x268);

    // The areas that contain the structure. All others contain only pixels.
    const std::pair<uint64_t, uint64_t> regions[] = {
        {0, 0x300},
        {0x801C + 0x400, 64},
        {0xA01C + 0x200, 128},
        {0xC000, 64},
        {framesBegin, 44},
        {framesBegin + 8192, 44},
        {master - 8192, 200},
        {master, 24 + 16 + 2 * 52},
        {master + 4096, 260},
        {valueAt<uint64_t>(whole, 0xA01C + 0x238), 600},
    };
    // The fixed seed repeats the same damage in each run, so a failing round can be reproduced.
    std::mt19937 random(4);
    for (int round = 0; round < 1000; ++round) {
        QByteArray damaged = whole;
        // Every third recording is unclosed.
        if (round % 3 == 0)
            damaged.replace(int(endOfData), 8, QByteArray(8, '\0'));
        const auto& [begin, size] = regions[random() % std::size(regions)];
        // Starts at 0 to 7, which gives one to eight changes per round.
        for (unsigned i = random() % 8; i < 8; ++i) {
            const uint64_t offset = begin + random() % size;
            if (offset >= 8)
                damaged[int(offset)] = char(random() % 4 ? random() : 0xFF);
        }
        // An earlier round may have made the file longer, and `overwrite` wouldn't shorten it.
        QFile::remove(file);
        overwrite(file, 0, damaged);
        // The damaged file may be refused or read in part, but no error may be raised.
        EXPECT_EQ(raisedText([&] { useAll(*filter, file); }), "");
    }
}

} // namespace
