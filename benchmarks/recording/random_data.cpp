#include "benchmarks/recording/random_data.h"

#include "common/system/raise.h"

#include <algorithm>
#include <cstdlib>
#include <random>

#include <sys/mman.h>
#include <unistd.h>

namespace {

/// Shows bytes that belong to somebody else.
class Window : public Common::Buffer {
public:
    Window(std::uint8_t* bytes, std::uint64_t size) : Buffer(size), m_bytes(bytes) {}

protected:
    std::uint8_t* allocateData(std::uint64_t) override { return m_bytes; }

private:
    std::uint8_t* const m_bytes;
};

} // namespace

RandomData::RandomData(std::uint64_t size)
    : m_path("/dev/shm/ostrel_benchmark_" + std::to_string(getpid())), m_size(size) {
    std::FILE* file = std::fopen(m_path.c_str(), "w+");
    if (!file || ftruncate(fileno(file), off_t(size)) != 0)
        Common::raise("There is no room in /dev/shm.");
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_POPULATE, fileno(file), 0);
    std::fclose(file);
    if (memory == MAP_FAILED)
        Common::raise("There is no room in memory.");
    m_bytes = static_cast<std::uint8_t*>(memory);
    auto* words = reinterpret_cast<std::uint64_t*>(m_bytes);
    std::generate_n(words, size / sizeof *words, std::mt19937_64(1));
}

RandomData::~RandomData() {
    munmap(m_bytes, m_size);
    unlink(m_path.c_str());
}

Common::BufferHandle RandomData::frame(std::uint64_t number, std::uint64_t frameSize) const {
    return Common::BufferHandle(new Window(m_bytes + number % (m_size / frameSize) * frameSize, frameSize));
}
