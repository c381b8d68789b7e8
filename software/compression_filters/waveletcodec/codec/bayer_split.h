#pragma once

#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

namespace Wavelet {

/// Sorts a Bayer frame by colour: the green samples at the top, the two other colours side by side
/// below. An odd last row stays as it is.
void splitBayer(const std::uint8_t* frame, std::size_t width, std::size_t height, BayerLayout layout,
                std::uint8_t* split);

void joinBayer(const std::uint8_t* split, std::size_t width, std::size_t height, BayerLayout layout,
               std::uint8_t* frame);

} // namespace Wavelet
