/*
 * Supplies the pictures of a simulated camera by taking them from an AVI file and converting them
 * to the wanted format and size. The file is read at the first request, and its compressed
 * pictures stay in memory. A stored JPEG that already fits is returned as it is; otherwise it's
 * decoded, scaled and then either encoded again or converted to raw pixels. One mutex covers a
 * whole request, because the clip and the decoder are shared between calls.
 */
#include "tests/supplementary/devicedrivers/dshowcam/simulation/clip_pictures.h"

#include "common/ffmpeg/pixel_converter.h"

#include <filesystem>
#include <mutex>
#include <stdexcept>

#include <linux/videodev2.h>

using Common::AvPointer;
using Common::checkAllocated;

namespace {

using Bytes = std::vector<std::uint8_t>;

void check(bool isFine) {
    if (!isFine)
        throw std::runtime_error("The test clip can't be used.");
}

// Serves both the decoder and the encoder. With one thread, a picture comes out right after it was
// sent. Frame threading would delay it, so that the single receive call in `decoded` or `encoded`
// would fail.
AvPointer<AVCodecContext> jpegCodec(const AVCodec* codec, int width, int height) {
    AvPointer<AVCodecContext> context(checkAllocated(avcodec_alloc_context3(codec)));
    context->width = width;
    context->height = height;
    context->pix_fmt = AV_PIX_FMT_YUVJ420P;
    context->time_base = {1, 30};
    context->thread_count = 1;
    check(avcodec_open2(context.get(), codec, nullptr) >= 0);
    return context;
}

std::vector<Bytes> readClip() {
    const std::string path =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "data" / "fox.avi";
    AVFormatContext* context = nullptr;
    check(avformat_open_input(&context, path.c_str(), nullptr, nullptr) >= 0);
    const AvPointer<AVFormatContext> file(context);
    const AvPointer<AVPacket> packet(checkAllocated(av_packet_alloc()));
    std::vector<Bytes> pictures;
    // The bytes are copied before `av_packet_unref` releases them. Each packet has to be a
    // complete JPEG picture, as `decoded` gets nothing else.
    for (; av_read_frame(file.get(), packet.get()) >= 0; av_packet_unref(packet.get()))
        pictures.emplace_back(packet->data, packet->data + packet->size);
    check(!pictures.empty());
    return pictures;
}

AvPointer<AVFrame> decoded(const Bytes& jpeg) {
    static const auto decoder = jpegCodec(avcodec_find_decoder(AV_CODEC_ID_MJPEG), 640, 480);
    // FFmpeg may read beyond the end of its input, so zeros follow the picture. The size of the
    // packet doesn't count them.
    Bytes padded(jpeg);
    padded.resize(jpeg.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    const AvPointer<AVPacket> packet(checkAllocated(av_packet_alloc()));
    packet->data = padded.data();
    packet->size = static_cast<int>(jpeg.size());
    AvPointer<AVFrame> frame(checkAllocated(av_frame_alloc()));
    check(avcodec_send_packet(decoder.get(), packet.get()) >= 0 &&
          avcodec_receive_frame(decoder.get(), frame.get()) >= 0);
    return frame;
}

/// Scales a picture. Like the original, the result uses the full range of values.
AvPointer<AVFrame> scaled(const AVFrame& from, int width, int height) {
    AvPointer<AVFrame> to(checkAllocated(av_frame_alloc()));
    to->format = AV_PIX_FMT_YUVJ420P;
    to->color_range = AVCOL_RANGE_JPEG;
    to->width = width;
    to->height = height;
    check(av_frame_get_buffer(to.get(), 0) >= 0);
    // Both sides are declared as the same format, although the values use the full range. This way
    // only the size changes and the range isn't converted.
    const AvPointer<SwsContext> scaler(
        checkAllocated(sws_getContext(from.width, from.height, AV_PIX_FMT_YUV420P, width, height,
                                      AV_PIX_FMT_YUV420P, SWS_BILINEAR, nullptr, nullptr, nullptr)));
    check(sws_scale(scaler.get(), from.data, from.linesize, 0, from.height, to->data, to->linesize) >= 0);
    return to;
}

Bytes encoded(const AVFrame& frame) {
    const auto encoder = jpegCodec(avcodec_find_encoder(AV_CODEC_ID_MJPEG), frame.width, frame.height);
    const AvPointer<AVPacket> packet(checkAllocated(av_packet_alloc()));
    check(avcodec_send_frame(encoder.get(), &frame) >= 0 &&
          avcodec_receive_packet(encoder.get(), packet.get()) >= 0);
    return {packet->data, packet->data + packet->size};
}

} // namespace

Bytes clipPicture(std::uint32_t pixelFormat, int width, int height, std::uint64_t number) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    static const std::vector<Bytes> clip = readClip();
    // The clip repeats: with 100 pictures, number 250 yields picture 50.
    const Bytes& jpeg = clip[number % clip.size()];
    if (pixelFormat == V4L2_PIX_FMT_MJPEG && width == 640 && height == 480)
        return jpeg;
    const auto picture = scaled(*decoded(jpeg), width, height);
    if (pixelFormat == V4L2_PIX_FMT_MJPEG)
        return encoded(*picture);

    const bool isGray = pixelFormat == V4L2_PIX_FMT_GREY;
    // Rows have no padding here. A row of 640 pixels takes 640 bytes in gray and 1280 in YUYV.
    const int stride = width * (isGray ? 1 : 2);
    Bytes bytes(std::size_t(stride) * height);
    std::uint8_t* const pixels = bytes.data();
    Common::PixelConverter converter(isGray ? AV_PIX_FMT_GRAY8 : AV_PIX_FMT_YUYV422);
    check(converter.convert(*picture, &pixels, &stride));
    return bytes;
}
