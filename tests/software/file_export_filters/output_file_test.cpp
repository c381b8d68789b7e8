#include "software/file_export_filters/common_qt/output_file.h"

#include "tests/software/file_export_filters/export_filter_test.h"
#include "tests/wait_for.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

/// The reason why the next sync fails and the drive loses the data, or 0. The system reports it only once.
std::atomic<int> syncFailure = 0;

/// Simulates file systems that only hide a deleted file while it is open.
std::atomic<bool> hidesDeletedFiles = false;

} // namespace

extern "C" __attribute__((visibility("default"))) int fstat(int file, struct stat* status) noexcept {
    const int result = int(syscall(SYS_fstat, file, status));
    if (hidesDeletedFiles)
        status->st_nlink = 1;
    return result;
}

extern "C" __attribute__((visibility("default"))) int fdatasync(int file) {
    const int reason = syncFailure.exchange(0);
    if (reason == 0)
        return int(syscall(SYS_fdatasync, file));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    errno = reason;
    return -1;
}

namespace {

TEST_F(ExportFilterTest, OutputFileReportsAFailedSyncWhenFinished) {
    // The system often makes a failing drive read-only.
    for (const int reason : {EIO, EROFS}) {
        OutputFile file;
        ASSERT_TRUE(file.openForMultipleFrames(path("frames")) && file.write("frame", 5));
        syncFailure = reason;
        ASSERT_TRUE(waitFor([] { return syncFailure == 0; }));
        EXPECT_FALSE(file.finish());
        EXPECT_EQ(file.errorString(), strerrordesc_np(reason));
    }
}

TEST_F(ExportFilterTest, OutputFileReportsThatItWasDeleted) {
    for (const bool isHidden : {false, true}) {
        hidesDeletedFiles = isHidden;
        OutputFile file;
        ASSERT_TRUE(file.openForMultipleFrames(path("frames")) && file.write("frame", 5));
        ASSERT_TRUE(QFile::rename(path("frames"), path("renamed")));
        EXPECT_TRUE(file.write("frame", 5));
        ASSERT_TRUE(QFile::remove(path("renamed")));
        EXPECT_FALSE(file.finish());
        EXPECT_EQ(file.errorString(), "It has been deleted");
    }
    hidesDeletedFiles = false;
}

} // namespace
