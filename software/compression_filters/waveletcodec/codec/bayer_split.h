#pragma once

#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

namespace Wavelet {

/// Sorts the samples of a Bayer frame by color: green at the top, the two other colors side by side below it.
/// If the number of rows is odd, the last one isn't changed.
void splitBayer(const std::uint8_t* frame, std::size_t width, std::size_t height, BayerLayout layout,
                std::uint8_t* split);

void joinBayer(const std::uint8_t* split, std::size_t width, std::size_t height, BayerLayout layout,
               std::uint8_t* frame);

} // namespace Wavelet
