#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <span>

namespace Common::ConversionFilter {

class JpegDecoder {
public:
    JpegDecoder();

    /// Null when it can't be read; else it holds until the next call.
    const AVFrame* decode(std::span<const std::uint8_t> file);

private:
    AvPointer<AVCodecContext> m_codec;
    AvPointer<AVPacket> m_file;
    AvPointer<AVFrame> m_picture;
};

} // namespace Common::ConversionFilter
