#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <tuple>

namespace Common {

/// Writes pictures in other pixels, by each picture's own colour space and range.
class PixelConverter {
public:
    explicit PixelConverter(AVPixelFormat to) : m_to(to) {}

    /// Into planes of the picture's size; a negative stride turns it upside down. False when there is
    /// no way between the two formats.
    bool convert(const AVFrame& from, std::uint8_t* const* planes, const int* strides);

private:
    void prepare(const AVFrame& from);

    const AVPixelFormat m_to;
    AvPointer<SwsContext> m_scaler;
    /// Rows with room behind them, for widths that the scaler would write beyond.
    AvPointer<AVFrame> m_padded;
    /// Width, height, pixel format, colour space and range that the scaler was made for.
    std::tuple<int, int, AVPixelFormat, int, bool> m_source;
};

} // namespace Common
