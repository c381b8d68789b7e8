/*
 * Exports one camera's recording with two threads: one reads and converts frames, the other writes
 * them through the export filter and passes the pictures on to listeners. A queue joins them. The
 * constructor settles the frame range and opens the output, and `start` launches both threads.
 * When the writer has completed the file, a queued signal leads back to the object's own thread,
 * which joins both and emits `sigFinished`. A failure in either thread is announced once and kept
 * for that signal.
 */
#include "application/engine/operations/export.h"

#include "application/engine/announce.h"
#include "application/engine/application.h"
#include "application/engine/hosting/camera_conversion.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/export_file_names.h"
#include "application/engine/operations/export_queue.h"
#include "application/engine/operations/frame_receivers.h"
#include "application/engine/review/recordings_manager.h"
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
    // Has to be declared before `isNative`, whose initialiser asks the filter for its label:
    // members are initialised in the order of declaration.
    const ExportFilterWrapper::Handle filter;
    const int instance;
    const bool timestampsOnly;
    /// Frames go into the native format as they were recorded.
    const bool isNative;
    /// Set once more by the thread that reads, before its first frame.
    std::atomic<std::uint64_t> firstFrame = 0;
    // Included in the export. It is fixed before the threads start, so both can read it without a
    // lock.
    std::uint64_t lastFrame = 0;

    // Of the thread that reads
    std::thread reader;
    // Empty when frames are exported without conversion.
    std::unique_ptr<ConversionSequence> conversion;
    void read();
    std::uint64_t firstNeeded();
    ExportedFrame readFrame(std::uint64_t number);

    ExportQueue queue;

    // Of the thread that writes
    std::thread writer;
    std::optional<ExportFileNames> names;
    FrameReceivers receivers;
    void write();
    void writeFrame(const ExportedFrame& frame);

    std::atomic<bool> hasFailed = false;
    /// Reports the exception being handled, unless another was reported before.
    void fail();

    // Joins both threads, so it may run only once after a start, and in neither of them.
    void wait();
};

Export::Export(const ExportSettingsHandle& request, CameraKey camera,
               const Lumetra::ExportFilter::CameraDataHandle& stream, int instance, bool timestampsOnly)
    : m_impl(new Impl(*request, camera, *stream, instance, timestampsOnly)) {}

// All of this runs before there is a thread, so a failure reaches the caller as an exception and
// not through `sigFinished`.
Export::Impl::Impl(const ExportSettings& request, CameraKey key,
                   const Lumetra::ExportFilter::CameraData& stream, int instance, bool timestampsOnly)
    : camera(theApplication->cameraManager()->reviewCamera(key)),
      filter(request.filter),
      instance(instance),
      timestampsOnly(timestampsOnly),
      isNative(ExportFilterManager::isNativeFormat(filter->label())) {
    const std::string failure =
        Common::text("Unable to start export for camera \"", stream.name.toStdString(), '"');
    // Zero ticks mean that the request sets no limit: the stream's own first or last time is taken
    // instead.
    const Common::Timestamp start = request.startTime.ticks() ? request.startTime : stream.firstTime;
    const Common::Timestamp stop = request.stopTime.ticks() ? request.stopTime : stream.lastTime;
    std::uint64_t first = 0;
    if (!camera->frameNumberAtTime(start, &first, nullptr) ||
        !camera->frameNumberAtTime(stop, &lastFrame, nullptr))
        Common::raiseUnlogged(failure + ". Its frames can't be found.");
    firstFrame = first;
    // Keeps the range from running backwards. With a first frame of 120 and a stop time that leads
    // to frame 100, the last one becomes 120 and a single frame is exported.
    lastFrame = std::max(first, lastFrame);

    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    const Common::Conversion::Sequence steps = camera->pictureConversion();
    // Native exports keep what was recorded and timestamps have no picture, so neither needs the
    // conversion steps.
    if (!isNative && !timestampsOnly && !steps.empty()) {
        conversion = std::make_unique<CameraConversion>(key, steps);
        conversion->setRecordingStart(recording->start);
        conversion->outputDataType(camera->recordedDataType(false));
    }

    names.emplace(request, *recording, stream, lastFrame);
    if (!QDir().mkpath(names->folder()))
        Common::raiseUnlogged(failure + ". Export folder could not be created.");
    // The instance number ties this output to the later writes and to `closeInstance` in `write`.
    if (!filter->addInstance(names->output(), request.oneFramePerFile, instance))
        Common::raiseUnlogged(failure + ". The existing file was kept.");
}

Export::~Export() {
    // Not joinable means that the export was never started, or that `finish` has joined the
    // threads already.
    if (m_impl->writer.joinable()) {
        m_impl->queue.abandon();
        m_impl->receivers.close();
        // The writer may be waiting for an answer about a file, that only this thread can bring.
        m_impl->filter->cancelWriting();
        m_impl->wait();
    }
}

void Export::start() {
    // Runs in this object's thread. Joining comes first, so both threads are done when the
    // listeners of `sigFinished` are called.
    const auto finish = [this] {
        m_impl->wait();
        emit sigFinished(m_impl->camera->key(), m_impl->hasFailed);
    };
    // The writer emits `sigWritten` from its own thread and can't join itself, hence the queued
    // connection. With `this` as context, the call is dropped when the export is destroyed first;
    // the destructor joins then.
    connect(this, &Export::sigWritten, this, finish, Qt::QueuedConnection);
    m_impl->reader = std::thread([this] {
        QThread::currentThread()->setObjectName("Export:RetrieveStation: " + m_impl->camera->name());
        m_impl->read();
    });
    m_impl->writer = std::thread([this] {
        QThread::currentThread()->setObjectName("Export:WriteStation: " + QString::number(m_impl->instance));
        m_impl->write();
        emit sigWritten({});
    });
}

void Export::stop() {
    // Only asks for the end and returns at once. `sigFinished` follows when the writer has closed
    // its file.
    m_impl->queue.close();
    m_impl->receivers.close();
}

void Export::Impl::wait() {
    reader.join();
    writer.join();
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
        // Moves the start back to a key frame if need be, so `firstFrame()` may return a smaller
        // number from then on than before the start.
        if (isNative && !timestampsOnly)
            firstFrame = firstNeeded();
        std::uint64_t number = firstFrame;
        // The frame is pushed before its number is compared, which includes `lastFrame` itself. A
        // refused push ends the reading early.
        while (queue.push(readFrame(number)) && number < lastFrame)
            ++number;
    } catch (...) {
        fail();
    }
    // Also after a failure, for the writer would otherwise wait for further frames.
    queue.close();
}

/// The native format keeps H.264 as it is, whose pictures can only be shown from a key frame on.
std::uint64_t Export::Impl::firstNeeded() {
    // Walks back from the requested frame. If that is 57 and the nearest key frame before it is
    // 50, it reads 57, 56 and so on down to 50 and returns 50. If the counters of 53 and 52 don't
    // follow each other, it gives up at 52 and returns 57.
    std::uint64_t number = firstFrame;
    std::optional<std::uint64_t> next;
    for (;; --number) {
        const Common::FrameHandle frame = camera->readFrame(number, false);
        const auto compressed = frame ? CompressedFrame::read(*frame) : std::nullopt;
        // Where the recording was interrupted, nothing before helps.
        if (!compressed || compressed->codec != CompressedFrame::Codec::H264 ||
            (next && compressed->counter + 1 != *next))
            return firstFrame;
        if (compressed->isKeyFrame)
            return number;
        // The number is unsigned and would wrap below zero. Looking at the queue lets `stop` cut a
        // long walk short.
        if (number == 0 || queue.isClosed())
            return firstFrame;
        // Counter of the later frame, which the one before it must precede by exactly one.
        next = compressed->counter;
    }
}

ExportedFrame Export::Impl::readFrame(std::uint64_t number) {
    ExportedFrame frame{number, {}, {}};
    if (timestampsOnly) {
        // Frames are numbered from 0 here and from 1 in messages: number 0 is reported as frame 1.
        if (!camera->frameTime(number, &frame.time))
            Common::raiseUnlogged(Common::text("The time of frame ", number + 1, " can't be read."));
        // The image stays empty, so `writeFrame` has nothing to deliver to the receivers.
        return frame;
    }
    frame.image = camera->readFrame(number, !isNative);
    if (!frame.image)
        Common::raiseUnlogged(Common::text("Frame ", number + 1, " can't be read."));
    if (conversion)
        conversion->process(frame.image);
    if (!frame.image)
        Common::raiseUnlogged(Common::text("Frame ", number + 1, " can't be converted."));
    frame.time = frame.image->getTimestamp();
    return frame;
}

// Writing

void Export::Impl::write() {
    try {
        while (const std::optional<ExportedFrame> frame = queue.pop())
            writeFrame(*frame);
    } catch (...) {
        fail();
        // Nobody takes frames out from here on, so the reader must not go on filling the queue.
        queue.abandon();
    }
    // A separate block, so that the filter's instance is closed even when writing has failed.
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
    // Listeners get a frame only after it was written. The flag marks the last one of the range,
    // so an export that is stopped early may end without it.
    if (frame.image)
        receivers.deliver(
            boost::make_shared<const CameraFrame>(CameraFrame::Export, frame.image, camera->key()),
            frame.number == lastFrame);
}

void Export::Impl::fail() {
    // Reader and writer may fail at the same time: the atomic exchange lets just the first of them
    // announce its reason.
    if (!hasFailed.exchange(true))
        announce(Common::Log::Error, Common::text("Export of camera \"", camera->name().toStdString(),
                                                  "\" failed. ", Common::currentExceptionText()));
}

} // namespace Ostrel
