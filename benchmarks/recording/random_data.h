#pragma once

#include "common/data/buffer.h"

#include <cstdint>
#include <string>

/// Random bytes in a file in memory, which is gone with this program: `dd` copies the file, and frames lie in
/// its pages.
class RandomData {
public:
    explicit RandomData(std::uint64_t size);
    ~RandomData();
    RandomData(const RandomData&) = delete;
    RandomData& operator=(const RandomData&) = delete;

    /// For other programs, while this one runs.
    std::string path() const;
    std::uint64_t size() const { return m_size; }
    /// The frame of that number, begun again from the first bytes when they are used up.
    Common::BufferHandle frame(std::uint64_t number, std::uint64_t frameSize) const;

private:
    const std::uint64_t m_size;
    const int m_file;
    std::uint8_t* m_bytes;
};
