#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

/// The rows of an image as its leader describes them. Some cameras send padding after each row, which the
/// program's images don't have.
struct RowPadding {
    /// 0 if the leader doesn't describe an image of the expected size.
    std::uint32_t rows = 0;
    /// Padding after each row, in bytes.
    std::uint32_t bytes = 0;

    /// Reads a GigE Vision leader. A USB3 Vision leader has the same fields after its own header, in the
    /// other byte order. `imageSize` is the expected size of the image without padding, in bytes.
    static RowPadding ofLeader(std::span<const std::uint8_t> leader, std::endian order,
                               std::size_t imageSize);

    /// All of an image's. What stands behind the last row nobody needs.
    std::size_t size() const { return rows != 0 ? std::size_t(rows - 1) * bytes : 0; }
    /// Returns true if the camera ended the image early, as line scan cameras do when their trigger ends, and
    /// nothing was lost: `receivedBytes` are exactly the first `sentRows` rows. `sentRows` is the number of
    /// rows in the trailer, and `imageSize` the size of the whole image without padding, in bytes.
    bool isEarlyEnd(std::uint32_t sentRows, std::size_t receivedBytes, std::size_t imageSize) const;
    /// Copies the image's `imageSize` bytes without it; `target` may be the image itself.
    void remove(const std::uint8_t* image, std::uint8_t* target, std::size_t imageSize) const;

    bool operator==(const RowPadding&) const = default;
};
