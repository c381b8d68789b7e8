#include "application/engine/export/export.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/frame_layout.h"
#include "application/engine/cameras/frame_receivers.h"
#include "application/engine/export/export_file_names.h"
#include "application/engine/export/export_queue.h"
#include "application/engine/hosting/camera_conversion.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

#include <QDir>
#include <QThread>

#include <atomic>
#include <thread>

namespace Ostrel {

using ConversionSequence = Bastra::DataConversionWrapper::Sequence;

struct Export::Impl {
    Impl(const ExportSettings& request, CameraKey key, const Lumetra::ExportFilter::CameraData& stream,
         int instance, bool timestampsOnly);

    const CameraHandle camera;
    const ExportFilterWrapper::Handle filter;
    const int instance;
    const bool timestampsOnly;
    /// True for the native format, which stores frames as they were recorded.
    const bool isNative;
    /// True if one file contains all frames, and they must have the same size and pixel format.
    const bool holdsOneSize;
    /// The reading thread may change this before it reads the first frame.
    std::atomic<std::uint64_t> firstFrame = 0;
    std::uint64_t lastFrame = 0;

    // For the reading thread
    std::thread reader;
    std::unique_ptr<ConversionSequence> conversion;
    void read();
    std::uint64_t firstNeeded();
    std::optional<ExportedFrame> readFrame(std::uint64_t number);
    /// The data type of the first frame. If `holdsOneSize` is true, the others must have the same size and
    /// pixel format.
    Common::DataTypeHandle dataType;
    /// Counts a skipped frame, and keeps the reason for the first one.
    void skipFrame(const std::string& why);
    std::uint64_t skippedFrames = 0;
    std::string reason;

    ExportQueue queue;

    // For the writing thread
    std::thread writer;
    std::optional<ExportFileNames> names;
    FrameReceivers receivers;
    void write();
    void writeFrame(const ExportedFrame& frame);

    std::atomic<bool> hasFailed = false;
    /// Reports the exception being handled, unless another was reported before.
    void fail();
};

Export::Export(const ExportSettingsHandle& request, CameraKey camera,
               const Lumetra::ExportFilter::CameraDataHandle& stream, int instance, bool timestampsOnly)
    : m_impl(new Impl(*request, camera, *stream, instance, timestampsOnly)) {}

Export::Impl::Impl(const ExportSettings& request, CameraKey key,
                   const Lumetra::ExportFilter::CameraData& stream, int instance, bool timestampsOnly)
    : camera(theApplication->cameraManager()->reviewCamera(key)),
      filter(request.filter),
      instance(instance),
      timestampsOnly(timestampsOnly),
      isNative(ExportFilterManager::isNativeFormat(filter->label())),
      holdsOneSize(!request.oneFramePerFile &&
                   (filter->capabilities() & Lumetra::ExportFilter::OneSizePerFile) != 0) {
    const std::string failure =
        Common::text("Unable to start export for camera \"", stream.name.toStdString(), '"');
    // Don't look up frames by time if the range starts or ends with the recording: several frames may have
    // the same first time, and times may decrease where the clock was set back.
    std::uint64_t first = 0;
    lastFrame = stream.frameCount - 1;
    if ((request.startTime > stream.firstTime &&
         !camera->frameNumberAtTime(request.startTime, &first, nullptr)) ||
        (request.stopTime.ticks() && request.stopTime < stream.lastTime &&
         !camera->frameNumberAtTime(request.stopTime, &lastFrame, nullptr)))
        Common::raiseUnlogged(failure + ". Its frames can't be found.");
    // If the clock was set back during the recording, the frame at the end of the range can come before the
    // one at its start. Export all frames then, which is more than the user has asked for.
    if (lastFrame < first) {
        first = 0;
        lastFrame = stream.frameCount - 1;
    }
    firstFrame = first;

    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    const Common::Conversion::Sequence steps = camera->exportConversionWithDecoding();
    if (!isNative && !timestampsOnly && !steps.empty()) {
        conversion = std::make_unique<CameraConversion>(key, steps);
        conversion->setRecordingStart(recording->start);
        conversion->outputDataType(camera->recordedDataType(false));
    }

    names.emplace(request, *recording, stream, lastFrame);
    if (!QDir().mkpath(names->folder()))
        Common::raiseUnlogged(failure + ". Export folder could not be created.");
    if (!filter->addInstance(names->output(), request.oneFramePerFile, instance))
        Common::raiseUnlogged(failure + ". The existing file was kept.");
}

Export::~Export() {
    if (m_impl->writer.joinable()) {
        abort();
        m_impl->writer.join();
    }
}

void Export::abort() {
    m_impl->queue.closeAndDiscard();
    m_impl->receivers.close();
    m_impl->receivers.removeAll();
    // The writing thread may be waiting for the user's answer about an existing file, which only the main
    // thread can provide.
    m_impl->filter->cancelWriting();
}

void Export::start() {
    const auto finish = [this] {
        m_impl->writer.join();
        emit sigFinished(m_impl->camera->key(), m_impl->hasFailed           ? Outcome::Failed
                                                : m_impl->skippedFrames > 0 ? Outcome::Incomplete
                                                                            : Outcome::Complete);
    };
    connect(this, &Export::sigWritten, this, finish, Qt::QueuedConnection);
    m_impl->reader = std::thread([this] {
        QThread::currentThread()->setObjectName("Export:RetrieveStation: " + m_impl->camera->name());
        m_impl->read();
    });
    m_impl->writer = std::thread([this] {
        QThread::currentThread()->setObjectName("Export:WriteStation: " + QString::number(m_impl->instance));
        m_impl->write();
        // The reading thread may be waiting for an unresponsive drive, so never join it on the main thread.
        m_impl->reader.join();
        emit sigWritten({});
    });
}

void Export::stop() {
    m_impl->queue.close();
    m_impl->receivers.close();
}

void Export::addFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.add(receiver);
}

void Export::removeFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.remove(receiver);
}

std::uint64_t Export::firstFrame() const {
    return m_impl->firstFrame;
}

std::uint64_t Export::lastFrame() const {
    return m_impl->lastFrame;
}

// Reading

void Export::Impl::read() {
    try {
        if (isNative && !timestampsOnly)
            firstFrame = firstNeeded();
        for (std::uint64_t number = firstFrame; number <= lastFrame && !queue.isClosed(); ++number)
            if (const std::optional<ExportedFrame> frame = readFrame(number))
                queue.push(*frame);
    } catch (...) {
        fail();
    }
    queue.close();
    if (skippedFrames > 0)
        showMessage(Common::Log::Error,
                    Common::text("Export of camera \"", camera->name().toStdString(), "\" is incomplete. ",
                                 skippedFrames, skippedFrames == 1 ? " frame was" : " frames were",
                                 " left out: ", reason));
}

/// Returns the first frame that must be exported so that `firstFrame` can be decoded. The native format
/// stores H.264 frames as they are, and they can only be decoded from a key frame on. If a camera refreshes
/// its picture bit by bit, the picture isn't complete until the next key frame, so the export must start one
/// key frame earlier.
std::uint64_t Export::Impl::firstNeeded() {
    std::uint64_t first = firstFrame;
    std::optional<std::uint64_t> next;
    bool isSecond = false;
    for (std::uint64_t number = firstFrame;; --number) {
        const Common::FrameHandle frame = camera->readFrame(number, false);
        const auto compressed = frame ? CompressedFrame::read(*frame) : std::nullopt;
        // If the recording was interrupted here, earlier frames don't help.
        if (!compressed || !compressed->usesInterFrameCompression() ||
            (next && compressed->counter + 1 != *next))
            return first;
        if (compressed->isKeyFrame) {
            first = number;
            if (std::exchange(isSecond, true) || !compressed->startsGradualRefresh())
                return first;
        }
        if (number == 0 || queue.isClosed())
            return first;
        next = compressed->counter;
    }
}

/// Returns nothing if the frame can't be read or doesn't fit into the file. The export then continues,
/// because the other frames may be fine.
std::optional<ExportedFrame> Export::Impl::readFrame(std::uint64_t number) {
    ExportedFrame frame{number, {}, {}};
    try {
        if (timestampsOnly ? !camera->frameTime(number, &frame.time)
                           : !(frame.image = camera->readFrame(number, !isNative)))
            Common::raiseUnlogged(Common::text("Frame ", number + 1, " is damaged."));
    } catch (...) {
        skipFrame(Common::currentExceptionText());
        return {};
    }
    if (timestampsOnly)
        return frame;
    if (conversion)
        conversion->process(frame.image);
    if (!frame.image)
        Common::raiseUnlogged(Common::text("Frame ", number + 1, " can't be converted."));
    const Common::DataTypeHandle type = frame.image->getDataType();
    if (!dataType)
        dataType = type;
    // The camera's settings were changed during the recording.
    if (holdsOneSize && type && !haveSameLayout(type, dataType)) {
        skipFrame(Common::text("Frame ", number + 1,
                               " has another size or pixel format than the first one. To export the others, "
                               "select them on the time line."));
        return {};
    }
    frame.time = frame.image->getTimestamp();
    return frame;
}

void Export::Impl::skipFrame(const std::string& why) {
    if (skippedFrames++ == 0)
        reason = why;
}

// Writing

void Export::Impl::write() {
    try {
        while (const std::optional<ExportedFrame> frame = queue.pop())
            writeFrame(*frame);
    } catch (...) {
        fail();
        queue.closeAndDiscard();
    }
    try {
        if (!filter->closeInstance(instance))
            Common::raiseUnlogged("Its file can't be completed.");
    } catch (...) {
        fail();
    }
}

void Export::Impl::writeFrame(const ExportedFrame& frame) {
    const QString path = names->nextFrame(frame.number, frame.time);
    const bool isWritten = timestampsOnly
                               ? filter->writeTimestamp(path, std::uint64_t(frame.time.ticks()), instance)
                               : filter->writeFrame(path, frame.image, instance);
    if (!isWritten)
        Common::raiseUnlogged(Common::text("Frame ", frame.number + 1, " can't be written."));
    if (frame.image)
        receivers.deliver(
            boost::make_shared<const CameraFrame>(CameraFrame::Export, frame.image, camera->key()),
            frame.number == lastFrame);
}

void Export::Impl::fail() {
    if (!hasFailed.exchange(true))
        showMessage(Common::Log::Error, Common::text("Export of camera \"", camera->name().toStdString(),
                                                     "\" failed. ", Common::currentExceptionText()));
}

} // namespace Ostrel
