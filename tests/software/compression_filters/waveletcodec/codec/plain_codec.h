#pragma once

#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include <cstdint>
#include <vector>

namespace Wavelet {

/// The format written down once more, one sample and one bit after the other: what lies before the
/// trailer. A tile's longer prefixes are left to the caller.
std::vector<std::uint8_t> codePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& frame,
                                      unsigned quality, bool longerPrefix);

std::vector<std::uint8_t> restorePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& stream,
                                         bool longerPrefix);

} // namespace Wavelet
