#include "common/ffmpeg/h264_decoder.h"

#include "common/ffmpeg/messages.h"
#include "common/system/raise.h"

#include <algorithm>
#include <limits>
#include <utility>

extern "C" {
#include <libavutil/opt.h>
}

namespace Common {

H264Decoder::H264Decoder(int threads, const char* name)
    : m_unit(checkAllocated(av_packet_alloc())),
      m_picture(checkAllocated(av_frame_alloc())),
      m_next(checkAllocated(av_frame_alloc())) {
    logMessagesOfFfmpeg();
    const AVCodec* const codec = avcodec_find_decoder_by_name(name);
    m_codec.reset(checkAllocated(avcodec_alloc_context3(codec)));
    m_codec->flags |= AV_CODEC_FLAG_LOW_DELAY;
    m_codec->thread_type = FF_THREAD_SLICE; // threads for whole frames would delay pictures
    m_codec->thread_count = threads;
    av_opt_set_int(m_codec.get(), "async_depth", 1, AV_OPT_SEARCH_CHILDREN); // hardware would delay them, too
    if (avcodec_open2(m_codec.get(), codec, nullptr) < 0)
        raise("Could not open the H.264 decoder.");
}

void H264Decoder::reset() {
    avcodec_flush_buffers(m_codec.get());
    // A damaged stream may have changed the delay of the pictures or their colors.
    m_codec->has_b_frames = 0;
    m_codec->color_range = AVCOL_RANGE_UNSPECIFIED;
    m_codec->colorspace = AVCOL_SPC_UNSPECIFIED;
}

const AVFrame* H264Decoder::finish() {
    avcodec_send_packet(m_codec.get(), nullptr); // fails if it has already been sent
    return avcodec_receive_frame(m_codec.get(), m_picture.get()) >= 0 ? m_picture.get() : nullptr;
}

const AVFrame* H264Decoder::decode(const std::uint8_t* unit, std::size_t length, std::int64_t time) {
    // An empty packet would end the stream.
    if (length == 0 || length > std::size_t(std::numeric_limits<int>::max() - AV_INPUT_BUFFER_PADDING_SIZE))
        return nullptr;
    if (av_new_packet(m_unit.get(), int(length)) < 0)
        throw std::bad_alloc();
    std::copy_n(unit, length, m_unit->data);
    m_unit->pts = time;
    avcodec_send_packet(m_codec.get(), m_unit.get()); // a damaged unit has no picture
    av_packet_unref(m_unit.get());
    // Take all pictures that are ready, because the decoder would reject the next unit otherwise.
    bool found = false;
    while (avcodec_receive_frame(m_codec.get(), m_next.get()) >= 0) {
        std::swap(m_picture, m_next);
        found = true;
    }
    return found ? m_picture.get() : nullptr;
}

} // namespace Common
