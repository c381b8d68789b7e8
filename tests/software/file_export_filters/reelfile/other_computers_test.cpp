/*
 * Checks what happens when a recording in a shared folder is opened while another computer may
 * still be writing it. A replacement of `flock` can pretend that each lock was granted, so the
 * filter has to judge by the writer stored in the file and by the time of the last change. One
 * test reviews a running recording through a second filter, the other tries the repair shortly
 * before and after the one-hour limit.
 */
#include "tests/software/file_export_filters/reelfile/reelfile_test.h"

#include "interfaces/native_format.h"
#include "tests/wait_for.h"

#include <QDateTime>

#include <atomic>

#include <sys/syscall.h>
#include <unistd.h>

namespace {

/// Simulates the many shared folders on which computers don't see each other's locks.
std::atomic<bool> areLocksOfOthers = false;

} // namespace

/// Replaces the system's function, even for the filter.
extern "C" __attribute__((visibility("default"))) int flock(int descriptor, int operation) noexcept {
    // Returning 0 means that the lock was granted, even if another filter holds it.
    return areLocksOfOthers ? 0 : int(syscall(SYS_flock, descriptor, operation));
}

namespace {

using std::uint64_t;

class SharedFolderTest : public ReelfileTest {
protected:
    // The flag is global, so later tests would otherwise run without real locks.
    ~SharedFolderTest() override { areLocksOfOthers = false; }

    /// Changes which computer is writing an unclosed recording, and when it wrote the last time.
    void setWriter(const QByteArray& computer, int secondsAgo = 0) const {
        QFile changed(file);
        // Unbuffered, so that the bytes are written before the time is set. A write on closing
        // would set the time to now again. The name must have exactly eight bytes.
        ASSERT_TRUE(changed.open(QIODevice::ReadWrite | QIODevice::Unbuffered) && changed.seek(0x14) &&
                    changed.write(computer) == 8);
        ASSERT_TRUE(changed.setFileTime(QDateTime::currentDateTime().addSecs(-secondsAgo),
                                        QFileDevice::FileModificationTime));
    }
};

TEST_F(SharedFolderTest, ReviewingARunningRecordingLosesNoFrames) {
    ASSERT_TRUE(start() && filter->addEventMarker(firstTime + 1, "Event") && write(0, 2000));
    ASSERT_TRUE(waitFor([&] { return QFile::exists(file + Lumetra::markerJournalExtension); }));
    // The field at 0x14 is set while the recording runs and is 0 again after closing, as checked
    // below.
    EXPECT_NE(valueAt<uint64_t>(read(file), 0x14), 0u);
    uint64_t frames = 2000;
    // Earlier versions don't store which computer is writing.
    for (const QByteArray& computer : {QByteArray("computer"), QByteArray(8, '\0')}) {
        setWriter(computer);
        areLocksOfOthers = true;
        const auto other = open("Ostrel_Video_Library");
        // The first frames may not have reached the file yet.
        ASSERT_TRUE(waitFor([&] {
            // Failed attempts may leave reports too, so just those of the successful one are kept.
            reports.clear();
            return other->openForReading(file);
        }));
        ASSERT_EQ(reports.size(), 1);
        EXPECT_TRUE(reports[0].contains("may still be running on another computer")) << reports[0];
        reports.clear();
        const auto camera = other->cameraData()->front();
        EXPECT_TRUE(other->readFrame(0, camera->frameCount - 1));
        Lumetra::ExportFilter::EventMarkers markers;
        EXPECT_TRUE(other->eventMarkers(markers));
        EXPECT_EQ(markers.size(), 1u);
        // The reviewer may read frames and markers but must not change a file that is still being
        // written.
        EXPECT_FALSE(other->addEventMarker(firstTime + 2, "Too early"));
        EXPECT_FALSE(other->updateCameraData(camera));
        // The recording goes on while it is reviewed. Two rounds add 500 frames each, so 3000 are
        // expected at the end.
        EXPECT_TRUE(write(frames, frames + 500));
        frames += 500;
        EXPECT_TRUE(other->closeReading());
    }
    EXPECT_TRUE(filter->clearInstances());
    EXPECT_EQ(valueAt<uint64_t>(read(file), 0x14), 0u);
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(frames);
    EXPECT_TRUE(filter->addEventMarker(firstTime + 2, "Now"));
    EXPECT_EQ(reports, QStringList());
}

TEST_F(SharedFolderTest, RepairsRecordingsOfOtherComputersOnlyAfterAnHour) {
    ASSERT_TRUE(record(10));
    ASSERT_TRUE(QFile::resize(file, framesBegin + 5 * 8192));
    QFile unclosed(file);
    ASSERT_TRUE(unclosed.open(QIODevice::ReadWrite) && unclosed.seek(0x0C) &&
                unclosed.write(QByteArray(8, '\0')) == 8);
    // Writes the buffered bytes now, because doing it after `setWriter` would replace the time set
    // there.
    unclosed.close();
    // With 3500 seconds, the last change is less than an hour (3600 seconds) old. The five frames
    // can be reviewed, but the file stays as it is.
    setWriter("computer", 3500);
    const QByteArray before = read(file);
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(5);
    EXPECT_TRUE(filter->closeReading());
    EXPECT_EQ(read(file), before);

    // Now the hour is over, so opening finishes the file. It accepts a marker and its end is
    // filled in.
    setWriter("computer", 3700);
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(5);
    EXPECT_TRUE(filter->addEventMarker(firstTime, "Event"));
    EXPECT_NE(valueAt<uint64_t>(read(file), 0x0C), 0u);
}

} // namespace
