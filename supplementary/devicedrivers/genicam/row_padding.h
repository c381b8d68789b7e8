#pragma once

#include <cstddef>
#include <cstdint>

/// Bytes that some cameras send behind each row of an image, as its leader tells. The program's images have
/// none.
struct RowPadding {
    std::uint32_t rows = 0;
    std::uint32_t bytes = 0;

    /// None where that makes no sense for an image of `imageSize` bytes without it.
    static RowPadding ofImage(std::uint32_t rows, std::uint32_t bytes, std::size_t imageSize);

    /// All of an image's. What stands behind the last row nobody needs.
    std::size_t size() const { return rows != 0 ? std::size_t(rows - 1) * bytes : 0; }
    /// From an image of `imageSize` bytes without it.
    void remove(std::uint8_t* image, std::size_t imageSize) const;

    bool operator==(const RowPadding&) const = default;
};
