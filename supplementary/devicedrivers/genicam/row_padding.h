#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

/// Bytes that some cameras send behind each row of an image, as its leader tells. The program's images have
/// none.
struct RowPadding {
    std::uint32_t rows = 0;
    std::uint32_t bytes = 0;

    /// Of a GigE Vision leader; USB3 Vision's have the same behind their own beginning, in the other order of
    /// bytes. None where it makes no sense for an image of `imageSize` bytes without it.
    static RowPadding ofLeader(std::span<const std::uint8_t> leader, std::endian order,
                               std::size_t imageSize);

    /// All of an image's. What stands behind the last row nobody needs.
    std::size_t size() const { return rows != 0 ? std::size_t(rows - 1) * bytes : 0; }
    /// Copies the image's `imageSize` bytes without it; `target` may be the image itself.
    void remove(const std::uint8_t* image, std::uint8_t* target, std::size_t imageSize) const;

    bool operator==(const RowPadding&) const = default;
};
