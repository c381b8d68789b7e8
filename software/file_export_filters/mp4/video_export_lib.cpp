#include "software/file_export_filters/mp4/video_export_lib.h"

#include "common/data/video_data_type.h"
#include "common/ffmpeg/messages.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/video_processor/row_bands.h"
#include "software/file_export_filters/mp4/encoder_picture.h"
#include "software/file_export_filters/mp4/mp4_settings.h"
#include "software/file_export_filters/mp4/room_for_index.h"
#include "software/file_export_filters/mp4/video_encoder.h"

#include <QFile>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

using namespace Common;

namespace {

constexpr std::size_t longestQueue = 3;

bool canExport(const DataTypeHandle& type, const QString& codec) {
    switch (getVideoFormat(type)) {
    case VideoFormat::Monochrome:
    case VideoFormat::BayerGrbg:
    case VideoFormat::BayerGbrg:
    case VideoFormat::BayerRggb:
    case VideoFormat::BayerBggr:
        return getBitDepth(type) <= 16;
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
    case VideoFormat::Rgb48:
    case VideoFormat::CbYCr422Bt601:
    case VideoFormat::CbYCr422Bt709:
        return true;
    case VideoFormat::YCbCr422Bt601:
    case VideoFormat::YCbCr422Bt709:
    case VideoFormat::Yuv422:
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
    void openFile(const QString& path);
    void push(AvPointer<AVFrame> picture);
    void join();
    /// Its index makes the file whole. The reason when that fails.
    std::string completeFile();

    // On the encoding thread
    void run();
    AvPointer<AVFrame> nextPicture();
    /// Null ends the stream.
    void encode(AVFrame* picture);

    const QString codec;
    std::uint32_t width = 0, height = 0; ///< of the frames
    AvPointer<AVCodecContext> encoder;
    QByteArray path;
    AvOutput file;
    std::thread thread;

    // Of the encoding thread
    AvPointer<AVPacket> packet{avAllocated(av_packet_alloc())};
    std::int64_t encodedFrames = 0;
    std::uint64_t writtenFrames = 0;

    std::mutex mutex;
    std::condition_variable changed;
    // Guarded by the mutex.
    std::deque<AvPointer<AVFrame>> queue;
    bool isEnded = false;
    /// Why the encoding thread has given up; empty while all is well.
    std::string failure;
    bool isFailureTold = false;
};

VideoExportLib::VideoExportLib(const ExportSettingsStore& settings, const DataTypeHandle& type)
    : m_impl(std::make_unique<Impl>(settings, type)) {}

VideoExportLib::Impl::Impl(const ExportSettingsStore& settings, const DataTypeHandle& type)
    : codec(settings.value(Mp4Settings::codec).toString()) {
    logMessagesOfFfmpeg();
    const DataTypeHandle picture = Mp4::pictureType(type);
    width = getWidth(picture);
    height = getHeight(picture);
    const bool needsEvenSize = Mp4Settings::isH264Codec(codec) || Mp4Settings::isH265Codec(codec);
    const std::uint32_t step = needsEvenSize ? 2 : 1;
    encoder = Mp4::makeVideoEncoder(settings, int(width / step * step), int(height / step * step));
    checkFormat(picture);
}

void VideoExportLib::Impl::checkFormat(const DataTypeHandle& type) const {
    if (!canExport(type, codec))
        raiseUnlogged(text("Video format \"", type->toString(),
                           "\" not supported. Please convert the video to another format or choose a "
                           "different codec."));
}

VideoExportLib::~VideoExportLib() {
    try {
        finish();
    } catch (...) {
        // Nobody is left who could be told.
    }
}

bool VideoExportLib::isCropped() const {
    return m_impl->encoder->width != int(m_impl->width) || m_impl->encoder->height != int(m_impl->height);
}

void VideoExportLib::start(const QString& path, double frameRate) {
    Mp4::openVideoEncoder(*m_impl->encoder, m_impl->codec, frameRate);
    m_impl->openFile(path);
    m_impl->thread = std::thread([this] { m_impl->run(); });
}

void VideoExportLib::Impl::openFile(const QString& name) {
    path = QFile::encodeName(name);
    AVFormatContext* context = nullptr;
    if (avformat_alloc_output_context2(&context, nullptr, "mp4", path) < 0)
        raiseUnlogged("Unable to start export.");
    AvOutput output(context);
    AVStream* const stream = avAllocated(avformat_new_stream(context, nullptr));
    stream->time_base = encoder->time_base;
    stream->avg_frame_rate = encoder->framerate;
    if (avcodec_parameters_from_context(stream->codecpar, encoder.get()) < 0)
        throw std::bad_alloc();
    if (encoder->codec_id == AV_CODEC_ID_HEVC)
        stream->codecpar->codec_tag = MKTAG('h', 'v', 'c', '1'); // some players refuse FFmpeg's own choice

    int error = avio_open(&context->pb, path, AVIO_FLAG_WRITE);
    if (error < 0)
        raiseUnlogged(text("Unable to open file \"", name.toStdString(), "\" for export (", error, ")."));
    error = avformat_write_header(context, nullptr);
    if (error < 0)
        QFile::remove(name);
    if (error < 0 && encoder->codec_id == AV_CODEC_ID_RAWVIDEO)
        raiseUnlogged(
            "Exporting uncompressed video to MPEG-4 is not supported. Choose another video format.");
    if (error == AVERROR(EACCES)) // some network drives only tell now
        raiseUnlogged(
            "Failed to write headers. Please try running your application again as an administrator.");
    if (error < 0)
        raiseUnlogged(text("Unable to write headers to file. ", Mp4::errorText(error)));
    file = std::move(output);
}

void VideoExportLib::writeFrame(const FrameHandle& frame) {
    const DataTypeHandle type = Mp4::pictureType(VideoProcessor::videoType(frame));
    m_impl->checkFormat(type);
    if (getWidth(type) != m_impl->width || getHeight(type) != m_impl->height)
        raiseUnlogged(text("The pictures have changed from ", sizeText(m_impl->width, m_impl->height), " to ",
                           sizeText(getWidth(type), getHeight(type)), "."));
    AvPointer<AVFrame> picture = Mp4::encoderPicture(frame, m_impl->encoder->pix_fmt);
    picture->width = m_impl->encoder->width;
    picture->height = m_impl->encoder->height;
    m_impl->push(std::move(picture));
}

void VideoExportLib::Impl::push(AvPointer<AVFrame> picture) {
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return queue.size() < longestQueue || !failure.empty(); });
    if (!failure.empty()) {
        isFailureTold = true;
        raiseUnlogged(failure);
    }
    queue.push_back(std::move(picture));
    changed.notify_all();
}

void VideoExportLib::finish() {
    if (!m_impl->thread.joinable())
        return;
    m_impl->join();
    std::string problem = m_impl->isFailureTold ? std::string() : m_impl->failure;
    const std::string reason = m_impl->completeFile();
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
    thread.join();
}

std::string VideoExportLib::Impl::completeFile() {
    const int written = av_write_trailer(file.get());
    const int closed = avio_closep(&file->pb);
    file.reset();
    if (written < 0 || closed < 0)
        return Mp4::errorText(written < 0 ? written : closed);
    QFile onDrive(QFile::decodeName(path));
    return onDrive.open(QIODevice::ReadOnly) ? File::sync(onDrive.handle())
                                             : onDrive.errorString().toStdString();
}

// The encoding thread

void VideoExportLib::Impl::run() {
    try {
        while (const AvPointer<AVFrame> picture = nextPicture())
            encode(picture.get());
        encode(nullptr);
    } catch (...) {
        std::lock_guard lock(mutex);
        failure = currentExceptionText();
        changed.notify_all();
    }
}

/// Waits for one; null at the end.
AvPointer<AVFrame> VideoExportLib::Impl::nextPicture() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return isEnded || !queue.empty(); });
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
    if (picture)
        picture->pts = encodedFrames;
    if (avcodec_send_frame(encoder.get(), picture) < 0)
        fail();
    ++encodedFrames;
    int error;
    while ((error = avcodec_receive_packet(encoder.get(), packet.get())) >= 0) {
        Mp4::keepRoomForIndex(path, std::uint64_t(avio_tell(file->pb)), std::uint64_t(packet->size),
                              ++writtenFrames);
        packet->duration = 1; // else players leave the last one out
        av_packet_rescale_ts(packet.get(), encoder->time_base, file->streams[0]->time_base);
        error = av_write_frame(file.get(), packet.get());
        av_packet_unref(packet.get());
        if (error < 0)
            fail(' ' + Mp4::errorText(error));
    }
    if (error != AVERROR(EAGAIN) && error != AVERROR_EOF)
        fail();
}
