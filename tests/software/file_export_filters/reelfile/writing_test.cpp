/*
 * Checks what a recording puts on the drive: the positions of its blocks, the size of the file,
 * and what happens if space, file access or frame sizes set limits. To simulate such drives, it
 * defines fstatvfs, pwrite and open itself; they follow two global switches and otherwise pass the
 * call on to the system. The switches affect the whole process, so a test has to reset them when
 * it is done. Where the frames matter, they are read back through expectFrames.
 */
#include "tests/software/file_export_filters/reelfile/reelfile_test.h"

#include "application/engine/hosting/export_filter_manager.h"
#include "tests/wait_for.h"

#include <cstdarg>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <dlfcn.h>
#include <thread>

namespace {

/// The total space that the drive pretends to have for a recording, or 0 for its real space.
std::atomic<std::uint64_t> spaceOfDrive = 0;
/// Simulates some network folders: they report 0 of 0 bytes, only accept writes through the system's cache,
/// and don't allow changes to existing files.
std::atomic<bool> isNetworkFolder = false;

} // namespace

/// Replaces the system's function, even for the filter.
extern "C" __attribute__((visibility("default"))) int fstatvfs(int descriptor,
                                                               struct statvfs* status) noexcept {
    // A plain call of fstatvfs would end up in this function again. RTLD_NEXT finds the definition
    // that comes after it in the search order, which is the system's.
    static const auto real = reinterpret_cast<int (*)(int, struct statvfs*)>(dlsym(RTLD_NEXT, "fstatvfs"));
    const int result = real(descriptor, status);
    struct stat file {};
    if (spaceOfDrive != 0 && fstat(descriptor, &file) == 0) {
        // A file can be larger than the simulated drive, and the unsigned difference would then
        // wrap around to a huge free space. With a space of 1 and a file of 10 MB, used becomes 1
        // and nothing is free.
        const std::uint64_t used = std::min<std::uint64_t>(std::uint64_t(file.st_size), spaceOfDrive);
        status->f_bavail = (spaceOfDrive - used) / status->f_frsize;
    }
    if (isNetworkFolder)
        status->f_blocks = status->f_bavail = 0;
    return result;
}

extern "C" __attribute__((visibility("default"))) ssize_t pwrite(int descriptor, const void* data,
                                                                 size_t size, off_t position) {
    // Only descriptors that bypass the system's cache are refused, so the filter has to write
    // through another kind of descriptor.
    if (isNetworkFolder && (fcntl(descriptor, F_GETFL) & O_DIRECT) != 0) {
        errno = ENOTSUP;
        return -1;
    }
    // The system call is made directly because this definition hides the library's function. It
    // sets errno itself if it fails.
    return syscall(SYS_pwrite64, descriptor, data, size, position);
}

extern "C" __attribute__((visibility("default"))) int open(const char* path, int flags, ...) {
    // New files pass, because access fails for them. On Linux, O_RDWR is a bit that O_RDONLY and
    // O_WRONLY don't contain, so opening an existing file just for reading or just for writing
    // passes as well.
    if (isNetworkFolder && (flags & O_RDWR) != 0 && access(path, F_OK) == 0) {
        errno = ENOTSUP;
        return -1;
    }
    va_list arguments;
    va_start(arguments, flags);
    const int descriptor = int(syscall(SYS_openat, AT_FDCWD, path, flags, va_arg(arguments, int)));
    va_end(arguments);
    return descriptor;
}

namespace {

using std::uint32_t;
using std::uint64_t;

TEST_F(ReelfileTest, IsFoundAsTheNativeFormatOfTheProgram) {
    const Ostrel::ExportFilterManager formats(FILE_FILTERS);
    EXPECT_NE(formats.modulePath(Ostrel::ExportFilterManager::nativeFormatName()), "");
}

TEST_F(ReelfileTest, HasTheExpectedFileSize) {
    type = monochrome(640, 480);
    ASSERT_TRUE(record(3));
    // A frame takes 307,200 bytes and 4096 for its head. Three of them behind framesBegin end at
    // 1,130,496, followed by two tables of 4096 and 0xC000 bytes of camera data.
    EXPECT_EQ(QFileInfo(file).size(), 1'187'840);

    ASSERT_TRUE(start());
    EXPECT_TRUE(write(0, 3));
    EXPECT_TRUE(filter->addEventMarker(firstTime, "Start"));
    EXPECT_TRUE(filter->clearInstances());
    // The marker adds a whole area of 262,144 bytes, however short its text is.
    EXPECT_EQ(QFileInfo(file).size(), 1'449'984);
    EXPECT_TRUE(reports.empty());
}

TEST_F(ReelfileTest, WritesEachBlockAtTheOffsetStoredInTheOthers) {
    ASSERT_TRUE(start(4));
    // One frame more than a table holds, so stream 2 has a full table and a second one with a
    // single entry. Streams 1 and 3 stay empty.
    ASSERT_TRUE(write(0, 3275, 2));
    ASSERT_TRUE(write(0, 2, 0));
    ASSERT_TRUE(filter->clearInstances());

    const QByteArray bytes = read(file);
    const auto u64 = [&](uint64_t offset) { return valueAt<uint64_t>(bytes, offset); };
    const auto u32 = [&](uint64_t offset) { return valueAt<uint32_t>(bytes, offset); };
    EXPECT_EQ(u64(0), 0x5bf634fa17a8aa33);
    EXPECT_EQ(u64(0x0C), uint64_t(bytes.size()));
    EXPECT_EQ(u64(0x28), 0x8000u);
    EXPECT_EQ(u32(0x24C), 4u);
    EXPECT_EQ(u32(0x1AB8), 5u);
    EXPECT_EQ(u64(0x801C + 0x424), 0xA000u);

    // A block contains the descriptions of three cameras, so there is a second block.
    EXPECT_EQ(u64(0xC000 + 20), 0x30000u);
    EXPECT_EQ(u64(0x30000 + 20), 0u);
    EXPECT_EQ(u32(0x30000 + 28 + 12), 3u);
    EXPECT_EQ(u64(0x30000 + 28 + 48364), 0u);

    const uint64_t device = 0xA01C;
    const uint64_t begin = 0x54000;
    // The name is stored with two bytes a character. An octal escape takes up to three digits, so
    // the 1 has to follow a complete \000 to remain a character.
    EXPECT_EQ(bytes.mid(int(device + 12), 22), QByteArray("R\0e\0c\0o\0r\0d\0i\0n\0g\0_\0001\0", 22));
    EXPECT_EQ(u64(device + 0x20C), firstTime);
    // Stream 0 is written last, but the latest time of all streams counts, and that is the time of
    // frame 3274 in stream 2.
    EXPECT_EQ(u64(device + 0x214), firstTime + 3274 * interval);
    EXPECT_EQ(u64(device + 0x21C), begin);

    // The table follows the frame that filled it, and the next frames follow the table.
    const uint64_t table = begin + 3274 * 8192;
    // Behind the table come frame 3274 of stream 2 and then frames 0 and 1 of stream 0, each with
    // 8192 bytes. The last of them is therefore two frames after the table's end.
    const uint64_t lastFrame = table + 65536 + 2 * 8192;
    EXPECT_EQ(u32(table + 16), 0xFFFFFFFFu);
    EXPECT_EQ(u64(table + 36), table + 65536);
    EXPECT_EQ(u64(table + 65528), table);
    // Entries begin at 44 and have 20 bytes, so this is the one for frame 1. 3274 of them end at
    // 65,524, just before the value at 65,528.
    EXPECT_EQ(u64(table + 44 + 20), begin + 8192);
    EXPECT_EQ(u64(table + 65536 + 28), 3274u);
    // Frame 0 of stream 0 leads to frame 1 of the same stream, which has no successor and
    // therefore stores 0.
    EXPECT_EQ(u64(lastFrame - 8192 + 36), lastFrame);
    EXPECT_EQ(u64(lastFrame + 36), 0u);
    EXPECT_EQ(u64(device + 0x224), lastFrame + 8192);

    // The tables are sorted by the streams' first frames: two of stream 2, then one of stream 0.
    const uint64_t master = u64(device + 0x268);
    // The two tables that weren't full are written when the recording ends, with 4096 bytes each,
    // and this block follows them.
    EXPECT_EQ(master, lastFrame + 8192 + 2 * 4096);
    EXPECT_EQ(u64(master + 8), master);
    EXPECT_EQ(u32(master + 16), 2u);
    EXPECT_EQ(u32(master + 20), 4096u);
    // The lower half is the stream and the upper half its number of tables.
    EXPECT_EQ(u64(master + 24), 2u | 2ull << 32);
    EXPECT_EQ(u64(master + 32), 0u | 1ull << 32);
    EXPECT_EQ(u64(master + 40), table);
    // The entries for the tables have 52 bytes. The first one stands for 3274 frames, and the
    // second one begins with frame 3274 and has one.
    EXPECT_EQ(u32(master + 40 + 20), 3274u);
    EXPECT_EQ(u64(master + 40 + 52 + 12), 3274u);
    EXPECT_EQ(u32(master + 40 + 52 + 20), 1u);
    EXPECT_EQ(u64(master + 40 + 44), ~0ull);

    EXPECT_EQ(u64(device + 0x230), master + 4096);
    // Each stream has 0xC000 bytes of camera data here, including those without frames, so stream
    // 2 is found by its number.
    EXPECT_EQ(u64(master + 4096 + 2 * 0xC000 + 16), 3275u);
    EXPECT_EQ(u32(master + 4096 + 2 * 0xC000 + 32), 0xB000u);
}

TEST_F(ReelfileTest, DeletesTheFileOfARecordingWithoutFrames) {
    ASSERT_TRUE(start(2));
    EXPECT_TRUE(QFileInfo::exists(file));
    EXPECT_TRUE(filter->clearInstances());
    EXPECT_FALSE(QFileInfo::exists(file));
    EXPECT_FALSE(start(0));
    // The recording has ended and start(0) hasn't begun another one, so the frame is refused.
    EXPECT_FALSE(write(0, 1));
}

TEST_F(ReelfileTest, ReportsFramesThatExceedTheMaximumSize) {
    type = Common::VideoDataType::create(24, 4096, 4096 * 3, 4096, Common::VideoFormat::Rgb24);
    EXPECT_TRUE(start()) << "whatever the setting says";
    // This has 16384 * 3 * 8192 = 402,653,184 bytes, which the message below gives as 402 MB.
    type = Common::VideoDataType::create(24, 16384, 16384 * 3, 8192, Common::VideoFormat::Rgb24);
    EXPECT_FALSE(start());
    ASSERT_EQ(reports.size(), 1);
    EXPECT_EQ(
        reports[0],
        "0 Ostrel Video Library: The operation cannot start because one frame of camera \"Camera 0\" has "
        "402 MB. This format takes up to 262 MB. Please make the camera's picture smaller, or choose "
        "another format.");
}

TEST_F(ReelfileTest, RejectsCamerasWithoutADataType) {
    type.reset();
    EXPECT_FALSE(start());
    EXPECT_EQ(reports,
              QStringList("0 Ostrel Video Library: The data type of camera \"Camera 0\" is not known."));
    EXPECT_FALSE(QFileInfo::exists(file));
}

TEST_F(ReelfileTest, RecordsEveryVideoFormat) {
    for (uint32_t format = 0; format < Common::videoFormatCount; ++format) {
        // Rows of 512 bytes leave 8 bytes for each of the 64 pixels. With 8 rows, every format has
        // the 4096 bytes of the default type.
        type = Common::VideoDataType::create(format < 5 ? 12 : 8, 64, 512, 8, Common::VideoFormat(format));
        ASSERT_TRUE(record(2)) << format;
        ASSERT_TRUE(filter->openForReading(file)) << format;
        expectFrames(2);
        EXPECT_EQ(getVideoFormat(filter->readFrame(0, 0)->getDataType()), Common::VideoFormat(format));
    }
}

TEST_F(ReelfileTest, RecordsWithAnyWriteSize) {
    // 999,000 bytes aren't a multiple of 4096, so the last block of a frame is only partly filled.
    type = monochrome(1000, 999);
    // The last two write more than the cache holds.
    const std::pair<int, uint64_t> cases[] = {{-5, 5}, {1, 5}, {3000, 300}, {2'147'483'647, 300}};
    for (const auto& [kilobytes, frames] : cases) {
        // Even a negative size and the largest int have to lead to a working recording.
        filter->setSetting("Recording_Write_Size_(KB)", kilobytes);
        ASSERT_TRUE(record(frames)) << kilobytes;
        ASSERT_TRUE(filter->openForReading(file)) << kilobytes;
        expectFrames(frames);
    }
}

TEST_F(ReelfileTest, StopsBeforeTheDriveIsFullAndKeepsTheFrames) {
    constexpr uint64_t mebibyte = 1 << 20;
    type = monochrome(2048, 1024);
    spaceOfDrive = 101 * mebibyte + framesBegin;
    ASSERT_TRUE(start());
    EXPECT_TRUE(write(0, 1));
    // After the first frame of 2 MiB, almost 99 MiB are left, but the second one is refused all
    // the same. The filter stops well before the space is used up.
    EXPECT_FALSE(write(1, 2));
    EXPECT_EQ(reports, QStringList("Drive is full."));
    EXPECT_TRUE(filter->clearInstances());
    spaceOfDrive = 0;
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(1);
}

TEST_F(ReelfileTest, RecordsToNetworkFolders) {
    isNetworkFolder = true;
    EXPECT_TRUE(record(3));
    // The file exists now, and the simulated folder doesn't let it be opened for reading and
    // writing.
    EXPECT_TRUE(record(10)) << "in its place";
    const bool isOpen = filter->openForReading(file);
    // The switch is reset before the next ASSERT, which could otherwise leave it on for later
    // tests.
    isNetworkFolder = false;
    EXPECT_EQ(reports, QStringList());
    ASSERT_TRUE(isOpen);
    expectFrames(10);
    // The file was opened while changes weren't allowed. Resetting the switch doesn't change that
    // for the open recording.
    EXPECT_FALSE(filter->addEventMarker(firstTime, "Event"));
}

/// The FAT32 file system of memory sticks has such a limit.
TEST_F(ReelfileTest, StopsBeforeTheMaximumFileSizeIsReached) {
    type = monochrome(1024, 1024);
    std::uint64_t frames = 0;
    {
        const FullDisk drive(105 << 20);
        ASSERT_TRUE(start());
        // Frames are written one by one, so the count is the number that succeeded. The limit of
        // 100 ends the loop if the drive never refuses one.
        while (frames < 100 && write(frames, frames + 1))
            ++frames;
        EXPECT_EQ(reports, QStringList("The drive takes no larger files."));
        EXPECT_TRUE(filter->clearInstances());
    }
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(frames);
    // Five frames end at 196,608 + 5 * 1,052,672 = 5,459,968 bytes, far below the 110,100,480
    // given for the drive.
    EXPECT_EQ(frames, 5u);
}

TEST_F(ReelfileTest, StopsIfOtherProgramsFillTheDrive) {
    type = monochrome(1024, 1024);
    ASSERT_TRUE(start());
    ASSERT_TRUE(write(0, 10));
    spaceOfDrive = 1;
    // The loop in write goes on after a failure and may report several, so only the first text is
    // checked.
    EXPECT_FALSE(write(10, 1000));
    spaceOfDrive = 0;
    EXPECT_EQ(reports[0], "Drive is full.");
}

TEST_F(ReelfileTest, GrowsTheFileOnlyByTheFramesWritten) {
    type = monochrome(1024, 1024);
    ASSERT_TRUE(start() && write(0, 10));
    constexpr uint64_t end = framesBegin + 10 * (1024 * 1024 + 4096);
    const auto fileSize = [this] { return uint64_t(QFileInfo(file).size()); };
    // The filter may still be writing when write returns, so the size is awaited. The comparison
    // after it fails if space was reserved beyond the tenth frame.
    EXPECT_TRUE(waitFor([&] { return fileSize() >= end; }));
    EXPECT_EQ(fileSize(), end);
}

TEST_F(ReelfileTest, RecordsFramesFromSeveralThreads) {
    ASSERT_TRUE(start(3));
    std::vector<std::thread> threads;
    for (unsigned stream = 0; stream < 3; ++stream)
        threads.emplace_back([this, stream] { EXPECT_TRUE(write(0, 2000, stream)); });
    // The markers are added while the threads write, so both kinds of calls run at the same time.
    for (uint64_t i = 0; i < 100; ++i)
        EXPECT_TRUE(filter->addEventMarker(firstTime + i, "Event"));
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_TRUE(filter->clearInstances());
    ASSERT_TRUE(filter->openForReading(file));
    for (unsigned stream = 0; stream < 3; ++stream)
        expectFrames(2000, stream);
    Lumetra::ExportFilter::EventMarkers markers;
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers.size(), 100u);
}

TEST_F(ReelfileTest, RestoresValidSettingsAndReplacesInvalidOnes) {
    const QByteArray defaults = QByteArray::fromHex("0000000C00020000000A00000400");
    const QByteArray changed = QByteArray::fromHex("0000000C00020000003000000800");
    const struct {
        QByteArray stored, expected;
    } cases[] = {
        {"", defaults},
        {changed, changed},
        {QByteArray::fromHex("0000000D00020000003000000800"), defaults},
        {QByteArray::fromHex("0000000C00000000003000000800"), defaults},
        {QByteArray::fromHex("0000000C000100000030"), QByteArray::fromHex("0000000C00020000003000000400")},
        {QByteArray::fromHex("0000000C000200"), defaults},
    };
    for (const auto& c : cases) {
        QByteArray block;
        // The new filter gets the stored block and saves at once, so the result shows which values
        // it accepted and which it replaced.
        open("Ostrel_Video_Library", c.stored)->saveSettings(&block);
        EXPECT_EQ(block.toHex(), c.expected.toHex()) << c.stored.toHex().toStdString();
    }

    QVariant value, minimum, maximum, defaultValue;
    EXPECT_EQ(filter->settingNames().size(), 2);
    filter->setSetting("Recording_Cache_Size_(MB)", 77);
    EXPECT_TRUE(
        filter->getSetting("Recording_Cache_Size_(MB)", &value, nullptr, &minimum, &maximum, &defaultValue));
    EXPECT_EQ(value, 77);
    EXPECT_EQ(minimum, 10);
    EXPECT_EQ(defaultValue, 10);
    EXPECT_GT(maximum.toDouble(), 100);
    EXPECT_FALSE(filter->getSetting("Quality", &value, nullptr, nullptr, nullptr, nullptr));
}

} // namespace
