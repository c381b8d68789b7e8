#include "supplementary/devicedrivers/genicam/row_padding.h"

#include <QtEndian>

#include <cstring>

RowPadding RowPadding::fromLeader(std::span<const std::uint8_t> leader, std::endian order,
                                  std::size_t imageSize) {
    constexpr std::size_t typeOffset = 2, rowsOffset = 20, paddingOffset = 32, maxExcess = 1 << 20;
    constexpr std::uint16_t image = 1, typeBits = 0x3FFF;
    const auto read = [&]<typename Number>(Number, std::size_t offset) {
        return order == std::endian::big ? qFromBigEndian<Number>(&leader[offset])
                                         : qFromLittleEndian<Number>(&leader[offset]);
    };
    if (leader.size() < paddingOffset + sizeof(std::uint16_t) ||
        (read(std::uint16_t(), typeOffset) & typeBits) != image)
        return {};
    const RowPadding padding{read(std::uint32_t(), rowsOffset), read(std::uint16_t(), paddingOffset)};
    const bool isSensible =
        padding.rows != 0 && imageSize % padding.rows == 0 && padding.size() <= imageSize + maxExcess;
    return isSensible ? padding : RowPadding();
}

bool RowPadding::isEarlyEnd(std::uint32_t sentRows, std::size_t receivedBytes, std::size_t imageSize) const {
    if (sentRows == 0 || sentRows >= rows)
        return false;
    // The padding after the last row may be missing.
    return receivedBytes + bytes >= sentSize(sentRows, imageSize);
}

std::size_t RowPadding::sentSize(std::uint32_t sentRows, std::size_t imageSize) const {
    return sentRows * (imageSize / rows + bytes);
}

void RowPadding::clearUnsentRows(std::uint8_t* image, std::uint32_t sentRows, std::size_t imageSize) const {
    const std::size_t sent = sentSize(sentRows, imageSize);
    std::memset(image + sent, 0, imageSize + size() - sent);
}

void RowPadding::remove(const std::uint8_t* image, std::uint8_t* target, std::size_t imageSize) const {
    const std::size_t row = imageSize / rows;
    for (std::size_t i = 0; i < rows; ++i)
        std::memmove(target + i * row, image + i * (row + bytes), row);
}
