#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <vector>

/// The reference: lossless FFV1 with its fastest settings, on one thread.
class Ffv1 {
public:
    Ffv1(int width, int height);

    /// Compresses a monochrome picture. The packet is valid until the next call.
    const AVPacket& compress(const std::vector<std::uint8_t>& picture);
    /// Returns the first row of the restored picture.
    const std::uint8_t* restore(const AVPacket& packet);

private:
    AVCodecContext& open(const AVCodec* codec, Common::AvPointer<AVCodecContext>& context);

    const int m_width, m_height;
    Common::AvPointer<AVCodecContext> m_encoder, m_decoder;
    const Common::AvPointer<AVFrame> m_picture, m_restored;
    const Common::AvPointer<AVPacket> m_packet;
};
