#include "software/file_export_filters/common_qt/output_file.h"

#include "tests/software/file_export_filters/export_filter_test.h"
#include "tests/wait_for.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <thread>

#include <sys/syscall.h>

namespace {

/// The drive loses what the next sync should bring to it. The system tells that once.
std::atomic<bool> losesData = false;

} // namespace

extern "C" __attribute__((visibility("default"))) int fdatasync(int file) {
    if (!losesData.exchange(false))
        return int(syscall(SYS_fdatasync, file));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    errno = EIO;
    return -1;
}

namespace {

TEST_F(ExportFilterTest, TellsOfALossThatShowsWhileTheFileIsClosed) {
    OutputFile file;
    ASSERT_TRUE(file.openForFrames(path("frames")) && file.write("frame", 5));
    losesData = true;
    ASSERT_TRUE(waitFor([] { return !losesData; }));
    EXPECT_FALSE(file.finish());
    EXPECT_EQ(file.errorString(), "Input/output error");
}

} // namespace
