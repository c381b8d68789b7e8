/*
 * Passes the pictures of a camera through a short queue to a thread that encodes them and writes
 * the packets to the file. The constructor creates the encoder and rejects formats it can't take,
 * `start` opens it and launches the thread, and `finish` ends the queue and waits for the thread.
 * Between these two calls, the file and the encoding itself belong to that thread, and both sides
 * exchange pictures, the end and an error only under `mutex`.
 */
#include "software/file_export_filters/mp4/video_export_lib.h"

#include "common/data/video_data_type.h"
#include "common/ffmpeg/messages.h"
#include "common/system/raise.h"
#include "common/video_processor/row_bands.h"
#include "software/file_export_filters/mp4/encoder_picture.h"
#include "software/file_export_filters/mp4/mp4_settings.h"
#include "software/file_export_filters/mp4/video_encoder.h"
#include "software/file_export_filters/mp4/video_file.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

using namespace Common;

namespace {

// Bounds the memory for converted pictures. When three are waiting, `push` blocks, which slows the
// caller down to the encoder's speed.
constexpr std::size_t maxQueueLength = 3;

bool canExport(const DataTypeHandle& type, const QString& codec) {
    switch (getVideoFormat(type)) {
    case VideoFormat::Monochrome:
    case VideoFormat::BayerGrbg:
    case VideoFormat::BayerGbrg:
    case VideoFormat::BayerRggb:
    case VideoFormat::BayerBggr:
        return getBitDepth(type) >= 8 && getBitDepth(type) <= 16;
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
    case VideoFormat::Rgb48:
    case VideoFormat::CbYCr422Bt601:
    case VideoFormat::CbYCr422Bt709:
        return true;
    case VideoFormat::YCbCr422Bt601:
    case VideoFormat::YCbCr422Bt709:
    case VideoFormat::Yuv422:
        // Accepted only for H.265, which is why `checkFormat` can suggest another codec for these
        // formats.
        return Mp4Settings::isH265Codec(codec);
    default:
        return false;
    }
}

std::string sizeText(std::uint32_t width, std::uint32_t height) {
    return text(width, " x ", height);
}

} // namespace

struct VideoExportLib::Impl {
    Impl(const ExportSettingsStore& settings, const DataTypeHandle& type);

    void checkFormat(const DataTypeHandle& type) const;
    void tryEncoder(const ExportSettingsStore& settings) const;
    void push(AvPointer<AVFrame> picture);
    void join();

    // On the encoding thread
    void run();
    AvPointer<AVFrame> nextPicture();
    /// Encodes a picture. Null ends the stream.
    void encode(AVFrame* picture);

    const QString codec;
    const bool runsAsTaken;
    std::uint32_t width = 0, height = 0; ///< size of the frames
    AvPointer<AVCodecContext> encoder;
    std::unique_ptr<Mp4::VideoFile> file;
    std::thread thread;

    // Used only on the encoding thread
    AvPointer<AVPacket> packet{checkAllocated(av_packet_alloc())};
    std::int64_t encodedFrames = 0;

    std::mutex mutex;
    std::condition_variable changed;
    // Protected by `mutex`.
    std::deque<AvPointer<AVFrame>> queue;
    bool isEnded = false;
    /// Why the encoding thread has stopped, or empty if there was no error.
    std::string failure;
    // Keeps `finish` from throwing an error that `push` has already thrown.
    bool isFailureReported = false;
};

VideoExportLib::VideoExportLib(const ExportSettingsStore& settings, const DataTypeHandle& type)
    : m_impl(std::make_unique<Impl>(settings, type)) {}

VideoExportLib::Impl::Impl(const ExportSettingsStore& settings, const DataTypeHandle& type)
    : codec(settings.value(Mp4Settings::codec).toString()),
      runsAsTaken(settings.value(Mp4Settings::frameRate).toDouble() <= 0) {
    logMessagesOfFfmpeg();
    const DataTypeHandle picture = Mp4::pictureType(type);
    width = getWidth(picture);
    height = getHeight(picture);
    const bool needsEvenSize = Mp4Settings::isH264Codec(codec) || Mp4Settings::isH265Codec(codec);
    const std::uint32_t step = needsEvenSize ? 2 : 1;
    // Rounds down to even numbers: 1025 columns become 1025 / 2 * 2 = 1024, while MPEG-4 keeps all
    // 1025. A single row becomes 0, which `openVideoEncoder` reports.
    encoder = Mp4::makeVideoEncoder(settings, int(width / step * step), int(height / step * step));
    checkFormat(picture);
    const VideoFormat format = getVideoFormat(picture);
    // Replaces the BT.601 matrix set by `makeVideoEncoder`. This must happen before `start` opens
    // the encoder.
    if (format == VideoFormat::YCbCr422Bt709 || format == VideoFormat::CbYCr422Bt709)
        encoder->colorspace = AVCOL_SPC_BT709;
    if (runsAsTaken)
        tryEncoder(settings);
}

/// Throws if the encoder can't encode these pictures. With the frame rate 0, `start` is only called after
/// several frames, when their rate is known. That can take more than an hour, which is too late for an error.
void VideoExportLib::Impl::tryEncoder(const ExportSettingsStore& settings) const {
    // Low enough not to cause an error itself.
    constexpr double frameRate = 1;
    // A separate encoder, because a context can't be opened a second time and `start` needs the
    // real frame rate.
    const auto trial = Mp4::makeVideoEncoder(settings, encoder->width, encoder->height);
    Mp4::openVideoEncoder(*trial, codec, frameRate);
}

void VideoExportLib::Impl::checkFormat(const DataTypeHandle& type) const {
    if (canExport(type, codec))
        return;
    const bool otherCodecHelps = canExport(type, "H.265");
    raiseUnlogged(text("Video format \"", type->toString(), "\" not supported. Please ",
                       otherCodecHelps ? "convert the video to another format or choose a different codec."
                                       : "choose another pixel type in the camera's settings."));
}

VideoExportLib::~VideoExportLib() {
    try {
        finish();
    } catch (...) {
        // No caller could handle the error.
    }
}

bool VideoExportLib::isCropped() const {
    return m_impl->encoder->width != int(m_impl->width) || m_impl->encoder->height != int(m_impl->height);
}

bool VideoExportLib::breaksLevel() const {
    return Mp4::breaksLevel(*m_impl->encoder);
}

void VideoExportLib::start(const QString& path, double frameRate) {
    // The order matters: the file's header needs the data of an opened encoder, and the thread
    // uses both. If one of the first two steps throws, there is no thread, and `finish` does
    // nothing.
    Mp4::openVideoEncoder(*m_impl->encoder, m_impl->codec, frameRate);
    m_impl->file = std::make_unique<Mp4::VideoFile>(path, *m_impl->encoder);
    m_impl->thread = std::thread([this] { m_impl->run(); });
}

void VideoExportLib::writeFrame(const FrameHandle& frame) {
    const DataTypeHandle type = Mp4::pictureType(VideoProcessor::videoType(frame));
    m_impl->checkFormat(type);
    if (getWidth(type) != m_impl->width || getHeight(type) != m_impl->height)
        raiseUnlogged(text("The pictures have changed from ", sizeText(m_impl->width, m_impl->height), " to ",
                           sizeText(getWidth(type), getHeight(type)), "."));
    AvPointer<AVFrame> picture = Mp4::encoderPicture(frame, m_impl->encoder->pix_fmt);
    // Crops the picture without copying it: the encoder just doesn't read the last column or row.
    picture->width = m_impl->encoder->width;
    picture->height = m_impl->encoder->height;
    // Carries the time of the picture to `encode`, which replaces it with the number of the frame.
    picture->pts = frame->getTimestamp().ticks();
    m_impl->push(std::move(picture));
}

void VideoExportLib::Impl::push(AvPointer<AVFrame> picture) {
    std::unique_lock lock(mutex);
    // A failed thread no longer empties the queue, so waiting for room alone could block forever.
    changed.wait(lock, [this] { return queue.size() < maxQueueLength || !failure.empty(); });
    if (!failure.empty()) {
        isFailureReported = true;
        raiseUnlogged(failure);
    }
    queue.push_back(std::move(picture));
    changed.notify_all();
}

void VideoExportLib::finish() {
    if (!m_impl->thread.joinable())
        return;
    m_impl->join();
    // An encoding error takes precedence over one from completing the file, which is still
    // attempted. If `push` has already thrown the former, only the latter is reported.
    std::string problem = m_impl->isFailureReported ? std::string() : m_impl->failure;
    const std::string reason = m_impl->file->complete();
    m_impl->file.reset();
    if (problem.empty() && !reason.empty())
        problem = "The file can't be completed. " + reason;
    if (!problem.empty())
        raiseUnlogged(problem);
}

void VideoExportLib::Impl::join() {
    {
        std::lock_guard lock(mutex);
        isEnded = true;
        changed.notify_all();
    }
    // The lock has been released by now. Otherwise, the thread couldn't take it in `nextPicture`,
    // and neither would continue.
    thread.join();
}

// The encoding thread

void VideoExportLib::Impl::run() {
    try {
        while (const AvPointer<AVFrame> picture = nextPicture())
            encode(picture.get());
        encode(nullptr);
    } catch (...) {
        // An exception that left the thread would terminate the program. The text must not be
        // empty, as that means success.
        std::lock_guard lock(mutex);
        failure = currentExceptionText();
        changed.notify_all();
    }
}

/// Waits for the next picture. Returns null at the end.
AvPointer<AVFrame> VideoExportLib::Impl::nextPicture() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return isEnded || !queue.empty(); });
    // The end only counts once the queue is empty: if two pictures are waiting when `join` is
    // called, both are still encoded.
    if (queue.empty())
        return nullptr;
    AvPointer<AVFrame> picture = std::move(queue.front());
    queue.pop_front();
    changed.notify_all();
    return picture;
}

void VideoExportLib::Impl::encode(AVFrame* picture) {
    const auto fail = [&](const std::string& reason = {}) {
        raiseUnlogged(text("Unable to send frame ", encodedFrames, " to encoder.", reason));
    };
    if (picture) {
        // Must come before the time is overwritten below, and before the encoder gets the picture.
        if (runsAsTaken)
            file->addPicture(Timestamp(picture->pts));
        // The encoder's time base is the duration of one frame, so at 25 frames per second, the
        // number 50 stands for 2 s.
        picture->pts = encodedFrames;
    }
    if (avcodec_send_frame(encoder.get(), picture) < 0)
        fail();
    ++encodedFrames;
    int error;
    // One picture can yield no packet or several. EAGAIN means that the encoder needs another
    // picture, AVERROR_EOF that it is empty after the null.
    while ((error = avcodec_receive_packet(encoder.get(), packet.get())) >= 0) {
        error = file->write(*packet, !picture);
        av_packet_unref(packet.get());
        if (error < 0)
            fail(' ' + Mp4::errorText(error));
    }
    if (error != AVERROR(EAGAIN) && error != AVERROR_EOF)
        fail();
}
