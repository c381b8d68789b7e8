#include "supplementary/devicedrivers/virtcam/avi_source.h"

#include "common/ffmpeg/messages.h"
#include "common/ffmpeg/pixel_converter.h"
#include "common/system/raise.h"
#include "supplementary/devicedrivers/common/problem.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <chrono>

namespace VirtualCamera {

using Common::AvPointer;
using Common::checkAllocated;
using DeviceDriver::Problem;

namespace {

/// Files with larger pictures are damaged, and decoding them could use up the computer's memory.
constexpr std::int64_t maxPixels = 1 << 28;

[[noreturn]] void raiseOpenError(const std::string& path, int result) {
    const char* reason = "A disk error occurred while opening the file";
    if (result == AVERROR_INVALIDDATA || result == AVERROR_EOF)
        reason = "Corrupt file or unrecognized format";
    else if (result == AVERROR(ENOMEM))
        reason = "Insufficient memory";
    else if (result == AVERROR(EIO))
        reason = "A disk error occurred while reading the file";
    throw Problem{Common::text("Can't Open AVI File: \"", path, "\"\nReason: ", reason)};
}

[[noreturn]] void raiseMissingCodec(std::uint32_t code) {
    std::string name = code == 0 ? "None" : "Rle8";
    if (code > 1) {
        for (int i = 0; i < 4; ++i) {
            const int character = code >> 8 * i & 0xFF;
            name[i] = character < 128 && std::isprint(character) ? static_cast<char>(character) : '?';
        }
    }
    throw Problem{"Rivora is unable to read the video data\n"
                  "stream of this .AVI file.  Please ensure that\n"
                  "the Compression Method: " +
                      name +
                      " is present\n"
                      "on your system",
                  "Unable to read file"};
}

constexpr std::array<std::uint32_t, 256> grays = [] {
    std::array<std::uint32_t, 256> colors{};
    for (std::uint32_t i = 0; i < colors.size(); ++i)
        colors[i] = i * 0x010101;
    return colors;
}();

} // namespace

struct AviSource::Impl {
    AvPointer<AVFormatContext> file;
    const AVStream* stream = nullptr;
    AvPointer<AVCodecContext> decoder;
    AvPointer<AVPacket> packet{checkAllocated(av_packet_alloc())};
    AvPointer<AVFrame> received{checkAllocated(av_frame_alloc())};
    /// The latest decoded picture.
    AvPointer<AVFrame> decoded{checkAllocated(av_frame_alloc())};
    AvPointer<AVFrame> converted{checkAllocated(av_frame_alloc())};
    /// Frame index of the next packet, unless frames are missing before it.
    std::int64_t nextFrameIndex = 0;
    /// How many more times to repeat the latest picture, to replace pictures that are missing in the file.
    std::int64_t repeatsLeft = 0;
    bool isAtEnd = false;
    const std::atomic<bool>* stop = nullptr;
    std::chrono::steady_clock::time_point readingSince;

    Common::PixelConverter converter{AV_PIX_FMT_BGR24};

    bool isInterrupted() const;
    void open(const std::string& path);
    void openDecoder(const std::string& path);
    bool readPacket();
    std::optional<Picture> picture();
};

/// Returns true if the camera was stopped and `next` has taken more than 100 ms. Shorter reads may finish, so
/// that no picture is lost. But a damaged file can have gigabytes of garbage before the next picture.
bool AviSource::Impl::isInterrupted() const {
    return stop && *stop && std::chrono::steady_clock::now() - readingSince > std::chrono::milliseconds(100);
}

void AviSource::Impl::open(const std::string& path) {
    AVFormatContext* context = checkAllocated(avformat_alloc_context());
    context->interrupt_callback = {
        [](void* self) -> int { return static_cast<const Impl*>(self)->isInterrupted(); }, this};
    // Open only this local file, even if its name or content refers to something else.
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file", 0);
    const int result =
        avformat_open_input(&context, ("file:" + path).c_str(), av_find_input_format("avi"), &options);
    av_dict_free(&options);
    if (result < 0)
        raiseOpenError(path, result);
    file.reset(context);

    for (unsigned i = 0; i < file->nb_streams; ++i) {
        if (!stream && file->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO)
            stream = file->streams[i];
        else
            file->streams[i]->discard = AVDISCARD_ALL;
    }
    const AVCodecParameters* video = stream ? stream->codecpar : nullptr;
    if (!video || video->width <= 0 || video->height <= 0 ||
        std::int64_t(video->width) * video->height > maxPixels)
        raiseOpenError(path, AVERROR_INVALIDDATA);
}

void AviSource::Impl::openDecoder(const std::string& path) {
    const AVCodec* const codec = avcodec_find_decoder(stream->codecpar->codec_id);
    if (!codec)
        raiseMissingCodec(stream->codecpar->codec_tag);
    decoder.reset(checkAllocated(avcodec_alloc_context3(codec)));
    decoder->max_pixels = maxPixels;
    int result = avcodec_parameters_to_context(decoder.get(), stream->codecpar);
    if (result >= 0)
        result = avcodec_open2(decoder.get(), codec, nullptr);
    if (result == AVERROR(ENOMEM))
        raiseOpenError(path, result);
    if (result < 0)
        raiseMissingCodec(stream->codecpar->codec_tag);
}

/// Reads the next packet of the video, and counts the missing frames before it. Returns false at the end of
/// the file.
bool AviSource::Impl::readPacket() {
    do {
        av_packet_unref(packet.get());
        if (av_read_frame(file.get(), packet.get()) < 0)
            return false;
        // Skip empty packets, because the decoder would take them for the end of the video.
    } while (packet->stream_index != stream->index || packet->size == 0);
    const std::int64_t frameIndex = std::max(nextFrameIndex, packet->dts);
    repeatsLeft = frameIndex - nextFrameIndex;
    nextFrameIndex = frameIndex + 1;
    return true;
}

std::optional<AviSource::Picture> AviSource::Impl::picture() {
    const AVFrame& from = *decoded;
    if (!from.data[0])
        return {};
    if (from.format == AV_PIX_FMT_BGR24)
        return Picture{from.data[0], from.linesize[0], from.width, from.height, nullptr};
    if (from.format == AV_PIX_FMT_PAL8) {
        const auto* palette = reinterpret_cast<const std::uint32_t*>(from.data[1]);
        const bool isMissing = std::all_of(palette, palette + 256, [](auto color) { return color == 0; });
        return Picture{from.data[0], from.linesize[0], from.width, from.height,
                       isMissing ? grays.data() : palette};
    }

    AVFrame& to = *converted;
    if (to.width != from.width || to.height != from.height) {
        av_frame_unref(&to);
        to.width = from.width;
        to.height = from.height;
        to.format = AV_PIX_FMT_BGR24;
        if (av_frame_get_buffer(&to, 0) < 0) {
            av_frame_unref(&to);
            return {};
        }
    }
    if (!converter.convert(from, to.data, to.linesize))
        return {};
    return Picture{to.data[0], to.linesize[0], to.width, to.height, nullptr};
}

AviSource::AviSource(const std::string& path) : m_impl(std::make_unique<Impl>()) {
    Common::logMessagesOfFfmpeg();
    m_impl->open(path);
    m_impl->openDecoder(path);
}

AviSource::~AviSource() = default;

int AviSource::width() const {
    return m_impl->stream->codecpar->width;
}
int AviSource::height() const {
    return m_impl->stream->codecpar->height;
}
double AviSource::rate() const {
    const AVRational base = m_impl->stream->time_base;
    return base.num > 0 && base.den > 0 ? av_q2d(av_inv_q(base)) : 0;
}
bool AviSource::isAtEnd() const {
    return m_impl->isAtEnd;
}

std::optional<AviSource::Picture> AviSource::next(const std::atomic<bool>& stop) {
    Impl& impl = *m_impl;
    impl.stop = &stop;
    impl.readingSince = std::chrono::steady_clock::now();
    while (!stop) {
        if (impl.repeatsLeft > 0 && impl.decoded->data[0]) {
            --impl.repeatsLeft;
            return impl.picture();
        }
        int result = avcodec_receive_frame(impl.decoder.get(), impl.received.get());
        if (result >= 0) {
            av_frame_unref(impl.decoded.get());
            av_frame_move_ref(impl.decoded.get(), impl.received.get());
            return impl.picture();
        }
        impl.isAtEnd = result == AVERROR_EOF;
        if (result != AVERROR(EAGAIN))
            return {};
        if (impl.packet->size == 0) {
            if (!impl.readPacket())
                // At the end of the file, the decoder may still hold some pictures. This makes it return
                // them.
                avcodec_send_packet(impl.decoder.get(), nullptr);
            continue;
        }
        result = avcodec_send_packet(impl.decoder.get(), impl.packet.get());
        av_packet_unref(impl.packet.get());
        if (result < 0)
            return {};
    }
    return {};
}

void AviSource::rewind() {
    Impl& impl = *m_impl;
    avcodec_flush_buffers(impl.decoder.get());
    av_packet_unref(impl.packet.get());
    impl.nextFrameIndex = impl.repeatsLeft = 0;
    impl.isAtEnd = false;
    av_seek_frame(impl.file.get(), impl.stream->index, 0, AVSEEK_FLAG_BACKWARD);
}

} // namespace VirtualCamera
