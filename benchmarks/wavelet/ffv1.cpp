/*
 * Wraps an FFV1 encoder and decoder from FFmpeg for single gray pictures. The constructor opens
 * the encoder first, because the decoder needs the header that the encoder produces. After that, a
 * picture goes in through compress and its packet goes to restore, both reusing the same frames
 * and packet.
 */
#include "benchmarks/wavelet/ffv1.h"

#include "common/system/raise.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <cstring>

namespace {

void check(int ffmpegResult) {
    if (ffmpegResult < 0)
        Common::raise("FFV1 did not work.");
}

} // namespace

Ffv1::Ffv1(int width, int height)
    : m_width(width),
      m_height(height),
      m_picture(Common::checkAllocated(av_frame_alloc())),
      m_restored(Common::checkAllocated(av_frame_alloc())),
      m_packet(Common::checkAllocated(av_packet_alloc())) {
    m_picture->format = AV_PIX_FMT_GRAY8;
    m_picture->width = width;
    m_picture->height = height;
    // The buffer is sized from the format, width and height, so these must be set first.
    check(av_frame_get_buffer(m_picture.get(), 0));

    AVCodecContext& encoder = open(avcodec_find_encoder(AV_CODEC_ID_FFV1), m_encoder);
    encoder.level = 3;
    // These options belong to the codec's private data and take effect only if set before the
    // codec is opened.
    check(av_opt_set_int(encoder.priv_data, "coder", 0, 0));
    check(av_opt_set_int(encoder.priv_data, "context", 0, 0));
    check(avcodec_open2(&encoder, nullptr, nullptr));

    AVCodecContext& decoder = open(avcodec_find_decoder(AV_CODEC_ID_FFV1), m_decoder);
    // The context frees its extradata with FFmpeg's allocator, so the copy must come from there
    // too. FFmpeg also requires zeroed padding behind it, because its readers may run past the
    // end.
    decoder.extradata = static_cast<std::uint8_t*>(
        av_mallocz(std::size_t(encoder.extradata_size) + AV_INPUT_BUFFER_PADDING_SIZE));
    std::memcpy(Common::checkAllocated(decoder.extradata), encoder.extradata, encoder.extradata_size);
    decoder.extradata_size = encoder.extradata_size;
    check(avcodec_open2(&decoder, nullptr, nullptr));
}

// Only allocates and configures the context. The caller still has to call avcodec_open2, after
// setting further options.
AVCodecContext& Ffv1::open(const AVCodec* codec, Common::AvPointer<AVCodecContext>& context) {
    context.reset(Common::checkAllocated(avcodec_alloc_context3(codec)));
    context->width = m_width;
    context->height = m_height;
    context->pix_fmt = AV_PIX_FMT_GRAY8;
    context->time_base = {1, 60};
    context->thread_count = 1;
    return *context;
}

const AVPacket& Ffv1::compress(const std::vector<std::uint8_t>& picture) {
    // The encoder may still hold a reference to the last picture. In that case this gives the
    // frame a buffer of its own before it is overwritten.
    check(av_frame_make_writable(m_picture.get()));
    // Copies row by row, since FFmpeg may pad its rows beyond the width.
    for (int y = 0; y < m_height; ++y)
        std::memcpy(m_picture->data[0] + y * m_picture->linesize[0], &picture[std::size_t(y) * m_width],
                    m_width);
    ++m_picture->pts;
    check(avcodec_send_frame(m_encoder.get(), m_picture.get()));
    // Expects a packet for each picture at once. An encoder that held pictures back would make
    // this raise.
    check(avcodec_receive_packet(m_encoder.get(), m_packet.get()));
    return *m_packet;
}

const std::uint8_t* Ffv1::restore(const AVPacket& packet) {
    check(avcodec_send_packet(m_decoder.get(), &packet));
    check(avcodec_receive_frame(m_decoder.get(), m_restored.get()));
    // Points into m_restored, so the next call to restore invalidates it.
    return m_restored->data[0];
}
