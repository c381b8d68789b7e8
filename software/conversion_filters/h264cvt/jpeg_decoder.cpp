/*
 * Turns one complete JPEG file at a time into a picture by passing it through FFmpeg's MJPEG
 * decoder, with a packet and a frame that are reused for each call.
 */
#include "software/conversion_filters/h264cvt/jpeg_decoder.h"

#include "common/ffmpeg/messages.h"
#include "common/system/raise.h"

#include <algorithm>

namespace Common::ConversionFilter {

JpegDecoder::JpegDecoder()
    : m_file(avAllocated(av_packet_alloc())), m_picture(avAllocated(av_frame_alloc())) {
    logMessagesOfFfmpeg();
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    m_codec.reset(avAllocated(avcodec_alloc_context3(codec)));
    m_codec->thread_count = 1; // more hold pictures back
    if (avcodec_open2(m_codec.get(), codec, nullptr) < 0)
        raise("Could not open the JPEG decoder.");
}

const AVFrame* JpegDecoder::decode(std::span<const std::uint8_t> file) {
    // The packet comes from av_new_packet because decoders may read a little beyond the data, and
    // this function adds the padding for that.
    if (av_new_packet(m_file.get(), int(file.size())) < 0)
        throw std::bad_alloc();
    std::copy(file.begin(), file.end(), m_file->data);
    avcodec_send_packet(m_codec.get(), m_file.get());
    av_packet_unref(m_file.get());
    return avcodec_receive_frame(m_codec.get(), m_picture.get()) >= 0 ? m_picture.get() : nullptr;
}

} // namespace Common::ConversionFilter
