/*
 * Produces small H.264 streams in memory with x264, for tests that need pictures that can be
 * decoded. A test sets the fields it cares about and calls `units`, which opens a new encoder,
 * sends the pictures one by one and collects the packets after each, then drains the encoder. No
 * state is kept between calls.
 */
#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

extern "C" {
#include <libavutil/opt.h>
}

/// An access unit with its parameter sets, as sent by a camera.
using AccessUnit = std::vector<std::uint8_t>;

/// Encodes gray pictures.
struct H264Stream {
    int width = 320, height = 240;
    int pictures = 5;
    int keyFrames = 250; // number of pictures from one to the next
    int bPictures = 0;
    // The result is cut to 8 bits, so the default wraps around from picture 22 on: 260 becomes 4.
    int (*luma)(int picture) = [](int picture) { return 40 + 10 * picture; };
    /// Further options for x264, each preceded by a colon.
    std::string options = "";
    bool hasFullRange = false;

    std::vector<AccessUnit> units() const {
        using namespace Common;
        const AVCodec* const codec = avcodec_find_encoder_by_name("libx264");
        const AvPointer<AVCodecContext> encoder(checkAllocated(avcodec_alloc_context3(codec)));
        encoder->width = width;
        encoder->height = height;
        encoder->pix_fmt = AV_PIX_FMT_YUV420P;
        encoder->time_base = {1, 25};
        encoder->gop_size = keyFrames;
        encoder->max_b_frames = bPictures;
        encoder->thread_count = 1;
        // B-pictures refer to later pictures, so the encoder must hold some back, which
        // contradicts the tuning for zero latency.
        av_opt_set(encoder->priv_data, "tune", bPictures ? "psnr" : "zerolatency", 0);
        // Without scene cut detection, no key frames are added between those that `keyFrames` asks
        // for.
        const std::string parameters = "scenecut=0:b-adapt=0:log-level=none" + options;
        av_opt_set(encoder->priv_data, "x264-params", parameters.c_str(), 0);
        // This only marks the range in the stream. The values of the pixels stay the same.
        encoder->color_range = hasFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_UNSPECIFIED;
        if (avcodec_open2(encoder.get(), codec, nullptr) < 0)
            throw std::runtime_error("x264 can't be opened");

        // Packets arrive in decoding order, so with B-pictures, the index of a unit isn't the
        // number of its picture.
        std::vector<AccessUnit> all;
        const AvPointer<AVPacket> packet(checkAllocated(av_packet_alloc()));
        const auto takeUnits = [&] {
            while (avcodec_receive_packet(encoder.get(), packet.get()) == 0)
                all.emplace_back(packet->data, packet->data + packet->size);
        };
        for (int n = 0; n < pictures; ++n) {
            const AvPointer<AVFrame> picture(checkAllocated(av_frame_alloc()));
            picture->width = width;
            picture->height = height;
            picture->format = encoder->pix_fmt;
            av_frame_get_buffer(picture.get(), 0);
            for (int plane = 0; plane < 3; ++plane)
                std::fill_n(picture->data[plane],
                            picture->linesize[plane] * (plane ? (height + 1) / 2 : height),
                            std::uint8_t(plane ? 128 : luma(n)));
            picture->pts = n;
            avcodec_send_frame(encoder.get(), picture.get());
            takeUnits();
        }
        // A null frame ends the stream, and the encoder then releases the pictures it still holds.
        avcodec_send_frame(encoder.get(), nullptr);
        takeUnits();
        return all;
    }
};
