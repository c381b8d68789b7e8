/*
 * Decodes the first frames of a clip with FFmpeg, scales them to the wanted size as 8-bit gray and
 * adds noise to the samples. Packets are read and fed to the decoder until enough pictures exist.
 * An FFmpeg call that fails raises an error, except when receiving a frame.
 */
#include "benchmarks/wavelet/clip_pictures.h"

#include "common/ffmpeg/av_pointer.h"
#include "common/system/raise.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

void check(int ffmpegResult) {
    if (ffmpegResult < 0)
        Common::raise("The test clip can't be read.");
}

} // namespace

std::vector<std::vector<std::uint8_t>> clipPictures(int width, int height, std::size_t count) {
    AVFormatContext* opened = nullptr;
    check(avformat_open_input(&opened, FOX_CLIP, nullptr, nullptr));
    // Opening allocates the context through the raw pointer, so ownership passes to the AvPointer
    // only after success.
    const Common::AvPointer<AVFormatContext> file(opened);
    check(avformat_find_stream_info(file.get(), nullptr));
    const AVCodecParameters* parameters = file->streams[0]->codecpar;
    const AVCodec* codec = avcodec_find_decoder(parameters->codec_id);
    const Common::AvPointer<AVCodecContext> decoder(Common::checkAllocated(avcodec_alloc_context3(codec)));
    check(avcodec_parameters_to_context(decoder.get(), parameters));
    check(avcodec_open2(decoder.get(), codec, nullptr));

    const Common::AvPointer<AVPacket> packet(Common::checkAllocated(av_packet_alloc()));
    const Common::AvPointer<AVFrame> frame(Common::checkAllocated(av_frame_alloc()));
    Common::AvPointer<SwsContext> scaler;
    // The fixed seed gives the same noise in every run, so compressed sizes stay comparable.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 2);
    std::vector<std::vector<std::uint8_t>> pictures;
    while (pictures.size() < count) {
        // The end of the file counts as an error too, so the clip must yield at least count
        // pictures.
        check(av_read_frame(file.get(), packet.get()));
        check(avcodec_send_packet(decoder.get(), packet.get()));
        av_packet_unref(packet.get());
        // A decoder may need several packets before it returns a picture, so the loop then reads
        // on.
        if (avcodec_receive_frame(decoder.get(), frame.get()) < 0)
            continue;
        // The source size and format are known once a frame is decoded. The scaler is then kept
        // for all later frames.
        if (!scaler)
            scaler.reset(Common::checkAllocated(
                sws_getContext(frame->width, frame->height, static_cast<AVPixelFormat>(frame->format), width,
                               height, AV_PIX_FMT_GRAY8, SWS_BICUBIC, nullptr, nullptr, nullptr)));
        std::vector<std::uint8_t>& picture = pictures.emplace_back(std::size_t(width) * height);
        std::uint8_t* const planes[] = {picture.data()};
        check(sws_scale(scaler.get(), frame->data, frame->linesize, 0, frame->height, planes, &width));
        // Clamping comes before the cast: 254 plus noise of 3 is 257, which would otherwise wrap
        // to 1.
        for (std::uint8_t& sample : picture)
            sample = static_cast<std::uint8_t>(std::clamp(std::lround(sample + noise(random)), 0L, 255L));
    }
    return pictures;
}
