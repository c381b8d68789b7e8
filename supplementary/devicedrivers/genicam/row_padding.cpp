#include "supplementary/devicedrivers/genicam/row_padding.h"

#include <cstring>

RowPadding RowPadding::ofImage(std::uint32_t rows, std::uint32_t bytes, std::size_t imageSize) {
    constexpr std::size_t largest = 1 << 20;
    const RowPadding padding{rows, bytes};
    const bool isSensible =
        padding.size() != 0 && imageSize % rows == 0 && padding.size() <= imageSize + largest;
    return isSensible ? padding : RowPadding();
}

void RowPadding::remove(std::uint8_t* image, std::size_t imageSize) const {
    if (size() == 0)
        return;
    const std::size_t row = imageSize / rows;
    for (std::size_t i = 1; i < rows; ++i)
        std::memmove(image + i * row, image + i * (row + bytes), row);
}
