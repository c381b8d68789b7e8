/*
 * Compresses pictures with FFmpeg's Motion JPEG encoder and stores them in an AVI file. The
 * constructor prepares the encoder, the file and the color conversion, and writes the header.
 * After that, `write` converts one picture at a time into a reused frame and passes it to
 * `Impl::encode`, which moves finished packets to the file. `finish` must be the last call,
 * because the destructor neither drains the encoder nor writes the trailer.
 */
#include "clip_writer.h"

#include "clip_layout.h"
#include "common/ffmpeg/av_pointer.h"

#include <stdexcept>
#include <string>

namespace TestClip {

using Common::AvPointer;

namespace {

// FFmpeg reports errors as negative numbers; zero and positive results pass.
void check(int result, const char* what) {
    if (result < 0) {
        char reason[AV_ERROR_MAX_STRING_SIZE];
        av_strerror(result, reason, sizeof reason);
        throw std::runtime_error(std::string(what) + ": " + reason);
    }
}

} // namespace

struct ClipWriter::Impl {
    Common::AvOutput output;
    AvPointer<AVCodecContext> encoder;
    AvPointer<SwsContext> scaler;
    AvPointer<AVFrame> frame{av_frame_alloc()};
    AvPointer<AVPacket> packet{av_packet_alloc()};

    /// Compresses a picture and writes it to the file. Null ends the stream.
    void encode(const AVFrame* picture) {
        check(avcodec_send_frame(encoder.get(), picture), "compressing a picture");
        int result;
        // One picture can yield no packet or several, so this reads until the encoder has no more.
        // `EAGAIN` then means that it wants another picture, and `AVERROR_EOF` that it is drained;
        // other codes are errors.
        while ((result = avcodec_receive_packet(encoder.get(), packet.get())) == 0) {
            packet->duration = 1;
            // The encoder counts in pictures, 1/30 s each, but writing the header may have given
            // the stream another time base. Without the conversion, the pictures could get wrong
            // times.
            av_packet_rescale_ts(packet.get(), encoder->time_base, output->streams[0]->time_base);
            check(av_interleaved_write_frame(output.get(), packet.get()), "writing a picture");
        }
        if (result != AVERROR(EAGAIN) && result != AVERROR_EOF)
            check(result, "compressing a picture");
    }
};

ClipWriter::ClipWriter(const char* path) : m_impl(new Impl) {
    AVFormatContext* output = nullptr;
    check(avformat_alloc_output_context2(&output, nullptr, "avi", path), "making the file's format");
    // Ownership passes on at once, so that the context is released if a later step throws.
    m_impl->output.reset(output);
    // Make the file identical each time: without version strings, and with only one thread.
    output->flags |= AVFMT_FLAG_BITEXACT;

    const AVCodec* const codec = avcodec_find_encoder(AV_CODEC_ID_MJPEG);
    AVCodecContext* const encoder = avcodec_alloc_context3(codec);
    m_impl->encoder.reset(encoder);
    encoder->width = width;
    encoder->height = height;
    encoder->time_base = {1, picturesPerSecond};
    encoder->pix_fmt = AV_PIX_FMT_YUV420P;
    encoder->color_range = AVCOL_RANGE_JPEG;
    // `AV_CODEC_FLAG_QSCALE` selects constant quality instead of a bit rate. The frame gets the
    // same quality below.
    encoder->flags |= AV_CODEC_FLAG_BITEXACT | AV_CODEC_FLAG_QSCALE;
    encoder->global_quality = FF_QP2LAMBDA * 3;
    encoder->thread_count = 1;
    check(avcodec_open2(encoder, codec, nullptr), "opening the encoder");

    AVStream* const stream = avformat_new_stream(output, nullptr);
    stream->time_base = encoder->time_base;
    stream->avg_frame_rate = {picturesPerSecond, 1};
    check(avcodec_parameters_from_context(stream->codecpar, encoder), "describing the stream");
    check(avio_open(&output->pb, path, AVIO_FLAG_WRITE), "opening the file");
    // The header needs the stream's parameters and the open file, so it comes after both.
    check(avformat_write_header(output, nullptr), "writing the header");

    m_impl->scaler.reset(sws_getContext(width, height, AV_PIX_FMT_BGRA, width, height, encoder->pix_fmt,
                                        SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_BITEXACT,
                                        nullptr, nullptr, nullptr));
    // Both the source and the result use the full range of values.
    const int* const matrix = sws_getCoefficients(SWS_CS_ITU601);
    // The 1 after each matrix selects the full range. Brightness stays at 0, while contrast and
    // saturation are 1.0 as 16.16 fixed-point numbers.
    sws_setColorspaceDetails(m_impl->scaler.get(), matrix, 1, matrix, 1, 0, 1 << 16, 1 << 16);
    AVFrame* const frame = m_impl->frame.get();
    frame->width = width;
    frame->height = height;
    frame->format = encoder->pix_fmt;
    frame->quality = encoder->global_quality;
    frame->pts = 0;
    check(av_frame_get_buffer(frame, 0), "making a picture");
}

ClipWriter::~ClipWriter() = default;

void ClipWriter::write(const QImage& picture) {
    AVFrame* const frame = m_impl->frame.get();
    // The encoder may still refer to the buffer of the previous picture. In that case the frame
    // gets a new one, so that picture isn't overwritten.
    check(av_frame_make_writable(frame), "making a picture");
    // The picture must have `width` x `height` pixels with the bytes in BGRA order, as the scaler
    // was set up for this and nothing is checked here.
    const std::uint8_t* const rows[] = {picture.constBits()};
    const int strides[] = {picture.bytesPerLine()};
    sws_scale(m_impl->scaler.get(), rows, strides, 0, height, frame->data, frame->linesize);
    m_impl->encode(frame);
    ++frame->pts;
}

void ClipWriter::finish() {
    m_impl->encode(nullptr);
    check(av_write_trailer(m_impl->output.get()), "ending the file");
    // Closing can write remaining buffered data, so its result is checked too.
    check(avio_closep(&m_impl->output->pb), "closing the file");
}

} // namespace TestClip
