#pragma once

#include <memory>
#include <new>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

namespace Common {

struct AvRelease {
    void operator()(AVBufferRef* buffer) const { av_buffer_unref(&buffer); }
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    /// Only for files opened for reading.
    void operator()(AVFormatContext* file) const { avformat_close_input(&file); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};

/// Owns an object of the video libraries.
template <typename T>
using AvPointer = std::unique_ptr<T, AvRelease>;

/// Owns a file opened for writing, and closes it.
struct AvCloseOutput {
    void operator()(AVFormatContext* file) const {
        avio_closep(&file->pb);
        avformat_free_context(file);
    }
};
using AvOutput = std::unique_ptr<AVFormatContext, AvCloseOutput>;

/// Throws if the libraries have returned null because there isn't enough memory.
template <typename T>
T* checkAllocated(T* object) {
    return object ? object : throw std::bad_alloc();
}

} // namespace Common
