#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <tuple>

namespace Common {

/// Converts pictures to another pixel format, taking the color space and range of each picture into account.
class PixelConverter {
public:
    explicit PixelConverter(AVPixelFormat to) : m_to(to) {}

    /// Writes the picture to `planes`, which must have space for it. Negative strides turn it upside down.
    /// Returns false if there is no conversion between the two formats.
    bool convert(const AVFrame& from, std::uint8_t* const* planes, const int* strides);

private:
    void prepare(const AVFrame& from);

    const AVPixelFormat m_to;
    AvPointer<SwsContext> m_scaler;
    /// A picture with extra space at the end of each row, for widths where the scaler writes beyond the row.
    AvPointer<AVFrame> m_padded;
    /// Width, height, pixel format, color space and range that the scaler was made for.
    std::tuple<int, int, AVPixelFormat, int, bool> m_source;
};

} // namespace Common
