#pragma once

#include "common/data/buffer.h"

#include <cstdint>
#include <string>

/// Random bytes in a file that exists only in memory, as long as this program runs. `dd` copies the file, and
/// frames use its memory pages.
class RandomData {
public:
    explicit RandomData(std::uint64_t size);
    ~RandomData();
    RandomData(const RandomData&) = delete;
    RandomData& operator=(const RandomData&) = delete;

    /// Returns a path for other programs, which is valid while this program runs.
    std::string path() const;
    std::uint64_t size() const { return m_size; }
    /// Returns the frame with this number. If all bytes have been used, continues with the first ones.
    Common::BufferHandle frame(std::uint64_t number, std::uint64_t frameSize) const;

private:
    const std::uint64_t m_size;
    const int m_file;
    std::uint8_t* m_bytes;
};
