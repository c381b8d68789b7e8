#include "application/drive_benchmark/benchmark_drive.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <QStorageInfo>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <utility>

#include <fcntl.h>
#include <unistd.h>

namespace Ostrel {

namespace {

constexpr double megabyte = 1 << 20;

/// Fills a block with random data. Some drives compress zeros, and would seem faster than they are.
void fillWithNoise(std::uint64_t* words, std::uint64_t count) {
    std::mt19937_64 random;
    std::generate_n(words, count, std::ref(random));
}

} // namespace

/// A file without a name, written directly to the drive instead of the system's cache.
class BenchmarkDrive::TestFile {
public:
    TestFile(const QString& folder, std::uint64_t blockSize)
        : m_blockSize(blockSize),
          // Aligned for the strictest drives.
          m_block(std::aligned_alloc(alignment, std::max(blockSize, alignment)), std::free) {
        const std::string path =
            (folder.endsWith('/') ? folder : folder + '/').toStdString() + "benchmark.test";
        if (!m_block)
            Common::raise("Unable to start benchmarking file: " + path + " (" +
                          Common::File::errorText(ENOMEM) + ")");
        fillWithNoise(static_cast<std::uint64_t*>(m_block.get()), blockSize / sizeof(std::uint64_t));

        // If there is already a file with this name, leave it alone and use another name.
        std::string freePath = path;
        for (int number = 2; (m_descriptor = open(freePath)) < 0 && errno == EEXIST; ++number)
            freePath = path + std::to_string(number);
        if (m_descriptor < 0)
            Common::raise("Unable to start benchmarking file: " + path + " (" +
                          Common::File::lastErrorText() + ")");
        ::unlink(freePath.c_str());
        setDirect(true);
    }
    ~TestFile() { close(); }
    TestFile(const TestFile&) = delete;
    TestFile& operator=(const TestFile&) = delete;

    /// Returns how many bytes of the block were written.
    std::uint64_t writeBlock() {
        ssize_t written = write();
        // Blocks below a certain size can't bypass the cache. This size depends on the drive.
        if (written < 0 && errno == EINVAL && m_isDirect) {
            setDirect(false);
            written = write();
        }
        return written > 0 && (m_isDirect || sync()) ? std::uint64_t(written) : 0;
    }
    bool sync() { return ::fdatasync(m_descriptor) == 0; }
    /// Closes the file. This frees its space on the drive.
    void close() {
        if (m_descriptor >= 0)
            ::close(std::exchange(m_descriptor, -1));
    }

private:
    static constexpr std::uint64_t alignment = 4096;

    static int open(const std::string& path) {
        return ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    }
    void setDirect(bool direct) {
        const int flags = ::fcntl(m_descriptor, F_GETFL);
        m_isDirect =
            ::fcntl(m_descriptor, F_SETFL, direct ? flags | O_DIRECT : flags & ~O_DIRECT) == 0 && direct;
    }
    ssize_t write() {
        ssize_t written;
        do
            written = ::write(m_descriptor, m_block.get(), m_blockSize);
        while (written < 0 && errno == EINTR);
        return written;
    }

    const std::uint64_t m_blockSize;
    const std::unique_ptr<void, void (*)(void*)> m_block;
    int m_descriptor = -1;
    /// True if blocks bypass the cache. Otherwise each block is synced.
    bool m_isDirect = false;
};

BenchmarkDrive::Space BenchmarkDrive::space(const QString& folder) {
    std::error_code error;
    const std::filesystem::space_info drive = std::filesystem::space(folder.toStdString(), error);
    if (error)
        Common::raise(Common::text("Unable to read the free space of \"", folder.toStdString(),
                                   "\": ", error.message()));
    constexpr std::uint64_t minFreeSpaceOnSystemDrive = 300 << 20;
    const bool isSystemDrive = QStorageInfo(folder).device() == QStorageInfo::root().device();
    return {drive.capacity, drive.available, isSystemDrive ? minFreeSpaceOnSystemDrive : 0};
}

BenchmarkDrive::BenchmarkDrive(std::uint64_t blockSize, std::function<Space(const QString&)> querySpace)
    : m_blockSize(blockSize), m_querySpace(std::move(querySpace)) {}

BenchmarkDrive::~BenchmarkDrive() {
    stop();
    if (m_thread.joinable())
        m_thread.join();
}

void BenchmarkDrive::start(const QString& folder, std::chrono::milliseconds reportInterval) {
    const Space space = m_querySpace(folder);
    if (space.available < space.minFreeSpace + m_blockSize)
        Common::raise(space.minFreeSpace == 0
                          ? "The drive is full."
                          : Common::text("The drive is full: the benchmark leaves ", space.minFreeSpace >> 20,
                                         " MB free for other programs."));
    auto file = std::make_shared<TestFile>(folder, m_blockSize);
    m_thread = std::thread([=, this] { run(*file, folder, space, reportInterval); });
}

void BenchmarkDrive::stop() {
    m_isStopping = true;
}

void BenchmarkDrive::run(TestFile& file, const QString& folder, Space space,
                         std::chrono::milliseconds reportInterval) {
    const std::uint64_t usedAtStart = space.capacity - space.available;
    std::uint64_t written = 0, writtenAtReport = 0;
    // Where the run ends. Updated with each report, because other programs write to the drive, too.
    std::uint64_t end = space.available - space.minFreeSpace;
    double minimum = 0, maximum = 0;
    const Common::Stopwatch total(true);
    Common::Stopwatch interval(true);
    const auto average = [&] { return double(written) / megabyte / total.elapsedSeconds(); };
    const auto position = [&] { return 100. * double(usedAtStart + written) / double(space.capacity); };

    bool isWritten = true;
    // Write at least one block, so that even a short run has a result.
    do {
        const std::uint64_t size = file.writeBlock();
        written += size;
        isWritten = size == m_blockSize;
        if (!isWritten || interval.elapsedMilliseconds() <= double(reportInterval.count()))
            continue;
        // Data in the drive's own cache doesn't count as written.
        isWritten = file.sync();
        const double current = double(written - writtenAtReport) / megabyte / interval.elapsedSeconds();
        interval.restart();
        writtenAtReport = written;
        minimum = minimum == 0 ? current : std::min(minimum, current);
        maximum = std::max(maximum, current);
        emit sigBenchmarkProgress(current, minimum, maximum, average(), position());
        try {
            const std::uint64_t available = m_querySpace(folder).available;
            end = written + (available > space.minFreeSpace ? available - space.minFreeSpace : 0);
        } catch (...) {
            // The error has been logged. Keep using the last known value.
        }
    } while (isWritten && !m_isStopping && written + m_blockSize <= end);
    if (!isWritten || !file.sync())
        emit sigBenchmarkError(position(), "Failed to write to benchmark file");
    emit sigBenchmarkComplete(minimum, maximum, average(), position());
    file.close();
    emit sigDriveCleared();
}

} // namespace Ostrel
