/*
 * Times four threads that write the same prepared buffers to one file again and again, bypassing
 * the system's cache. The buffers are filled before the clock starts; opening the file, reserving
 * its space, writing and flushing are timed. An error only clears `isWritten`, so that the threads
 * are joined and the memory is released before the exception.
 */
#include "benchmarks/recording/bare_writer.h"

#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

constexpr std::uint64_t pieceSize = 4 << 20;
constexpr std::uint64_t threads = 4;

} // namespace

double writeBare(const RandomData& data, const std::string& folder, const Video& video) {
    // Only whole pieces are written: 2000 frames of 1920 x 1080 give 988.
    const std::uint64_t pieces = video.size() / pieceSize;
    void* const memory =
        mmap(nullptr, (threads + 1) * pieceSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        Common::raise("There is no room in memory.");
    madvise(memory, (threads + 1) * pieceSize, MADV_HUGEPAGE);
    const auto address = reinterpret_cast<std::uintptr_t>(memory);
    // Rounds up to a multiple of 4 MiB, because direct writes and huge pages need alignment. This
    // is what the extra piece is for: if the mapping goes from 5 to 25 MiB, the buffers go from 8
    // to 24.
    auto* const buffers = reinterpret_cast<std::uint8_t*>((address + pieceSize - 1) / pieceSize * pieceSize);
    std::memcpy(buffers, data.frame(0, threads * pieceSize)->getData(), threads * pieceSize);

    const Common::Stopwatch stopwatch(true);
    const int file = open((folder + "/data").c_str(), O_WRONLY | O_CREAT | O_DIRECT, 0666);
    std::atomic<bool> isWritten = fallocate(file, 0, 0, off_t(pieces * pieceSize)) == 0;
    std::atomic<std::uint64_t> next = 0;
    std::vector<std::thread> writers;
    for (std::uint64_t i = 0; i < threads; ++i)
        writers.emplace_back([&, buffer = buffers + i * pieceSize] {
            // The shared counter hands out each piece once, so a faster thread simply takes more
            // of them.
            for (std::uint64_t piece; (piece = next++) < pieces;)
                if (pwrite(file, buffer, pieceSize, off_t(piece * pieceSize)) != ssize_t(pieceSize))
                    isWritten = false;
        });
    for (std::thread& writer : writers)
        writer.join();
    isWritten = fdatasync(file) == 0 && isWritten;
    const double seconds = stopwatch.elapsedSeconds();
    close(file);
    munmap(memory, (threads + 1) * pieceSize);
    if (!isWritten)
        Common::raise("The bare writer failed.");
    return seconds;
}
