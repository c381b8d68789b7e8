#pragma once

#include <algorithm>
#include <cstdint>

/// How the payload of a picture is divided into transfers: `transferCount` transfers of the same size, and
/// then the rest.
struct U3VTransferLayout {
    std::uint32_t transferSize = 0;
    std::uint32_t transferCount = 0;
    std::uint32_t finalSize1 = 0;
    std::uint32_t finalSize2 = 0;

    static std::uint64_t roundUp(std::uint64_t size, std::uint32_t alignment) {
        return (size + alignment - 1) / alignment * alignment;
    }
    /// If `maxTransferSize` is 0, the whole payload is one transfer.
    static U3VTransferLayout forPayload(std::uint64_t payload, std::uint32_t maxTransferSize,
                                        std::uint32_t alignment) {
        U3VTransferLayout layout;
        const std::uint64_t size = roundUp(std::min<std::uint64_t>(payload, maxTransferSize), alignment);
        if (size != 0 && payload >= size) {
            layout.transferSize = std::uint32_t(size);
            layout.transferCount = std::uint32_t(payload / size);
        }
        layout.finalSize1 = std::uint32_t(
            roundUp(payload - std::uint64_t(layout.transferSize) * layout.transferCount, alignment));
        return layout;
    }

    std::uint64_t total() const {
        return std::uint64_t(transferSize) * transferCount + finalSize1 + finalSize2;
    }
};
