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
    static RowPadding fromLeader(std::span<const std::uint8_t> leader, std::endian order,
                                 std::size_t imageSize);

    /// Returns the size of an image's padding in bytes. The padding after the last row isn't included,
    /// because it isn't needed.
    std::size_t size() const { return rows != 0 ? std::size_t(rows - 1) * bytes : 0; }

    // Line scan cameras end an image early when their trigger ends. The trailer then has the number of rows
    // that they sent, `sentRows`. `imageSize` is the size of the whole image without padding, in bytes.

    /// Returns true if `sentRows` is less than the whole image, and `receivedBytes` is enough for these rows.
    /// Some of the rows may still be missing: chunk data may follow them, and some trailers have one row too
    /// few. So the caller must check that everything the camera sent has arrived.
    bool isEarlyEnd(std::uint32_t sentRows, std::size_t receivedBytes, std::size_t imageSize) const;
    /// Returns the size of the first `sentRows` rows including their padding, in bytes. Call this and
    /// `clearUnsentRows` only if `isEarlyEnd` returned true.
    std::size_t sentSize(std::uint32_t sentRows, std::size_t imageSize) const;
    /// Makes everything after the first `sentRows` rows of `image` black. `image` still has its padding.
    void clearUnsentRows(std::uint8_t* image, std::uint32_t sentRows, std::size_t imageSize) const;

    /// Copies the image to `target` without its padding. `imageSize` is the size without padding, in bytes.
    /// `target` may be the same as `image`.
    void remove(const std::uint8_t* image, std::uint8_t* target, std::size_t imageSize) const;

    bool operator==(const RowPadding&) const = default;
};
