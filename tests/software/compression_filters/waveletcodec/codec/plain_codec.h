#pragma once

#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include <cstdint>
#include <vector>

namespace Wavelet {

/// Compresses a frame with a second, simple implementation of the codec's format, which handles one sample
/// and one bit at a time. Returns the bits without the trailer. The caller must know whether the frame needs
/// the longer prefixes.
std::vector<std::uint8_t> codePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& frame,
                                      unsigned quality, bool longerPrefix);

std::vector<std::uint8_t> restorePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& stream,
                                         bool longerPrefix);

} // namespace Wavelet
