#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <vector>

/// The yardstick: FFV1 as fast as it goes without loss, on one thread.
class Ffv1 {
public:
    Ffv1(int width, int height);

    /// A monochrome picture; the packet stays with this object until the next one.
    const AVPacket& compress(const std::vector<std::uint8_t>& picture);
    /// The restored picture's first row.
    const std::uint8_t* restore(const AVPacket& packet);

private:
    AVCodecContext& open(const AVCodec* codec, Common::AvPointer<AVCodecContext>& context);

    const int m_width, m_height;
    Common::AvPointer<AVCodecContext> m_encoder, m_decoder;
    const Common::AvPointer<AVFrame> m_picture, m_restored;
    const Common::AvPointer<AVPacket> m_packet;
};
