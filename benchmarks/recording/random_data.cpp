/*
 * Fills a file in memory with random numbers, and hands it out as a path and as frames that use
 * the same mapping. Frames must not be used after this object is gone.
 */
#include "benchmarks/recording/random_data.h"

#include "common/system/raise.h"

#include <algorithm>
#include <random>

#include <sys/mman.h>
#include <unistd.h>

RandomData::RandomData(std::uint64_t size) : m_size(size), m_file(memfd_create("random data", MFD_CLOEXEC)) {
    if (m_file < 0 || ftruncate(m_file, off_t(size)) != 0)
        Common::raise("There is no room for a file in memory.");
    // `MAP_SHARED` makes the numbers written here appear in the file, where `dd` reads them.
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_POPULATE, m_file, 0);
    if (memory == MAP_FAILED)
        Common::raise("There is no room in memory.");
    m_bytes = static_cast<std::uint8_t*>(memory);
    auto* words = reinterpret_cast<std::uint64_t*>(m_bytes);
    std::generate_n(words, size / sizeof *words, std::mt19937_64(1));
}

RandomData::~RandomData() {
    munmap(m_bytes, m_size);
    close(m_file);
}

std::string RandomData::path() const {
    // Contains the process number, because `self` would mean the program that opens the path.
    return "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(m_file);
}

Common::BufferHandle RandomData::frame(std::uint64_t number, std::uint64_t frameSize) const {
    // 4 GiB hold 2071 whole frames of 1920 x 1080, so number 2071 is at byte 0 again. `frameSize`
    // must not exceed `m_size`, or this divides by zero.
    return Common::BufferHandle(
        new Common::Buffer(m_bytes + number % (m_size / frameSize) * frameSize, frameSize));
}
