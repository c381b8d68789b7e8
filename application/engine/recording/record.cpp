#include "application/engine/recording/record.h"

#include "application/engine/recording/destination_check.h"
#include "application/engine/recording/frame_store.h"
#include "application/engine/recording/memory_use.h"
#include "application/engine/recording/record_queue.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"
#include "interfaces/event_markers.h"

#include <boost/make_shared.hpp>

#include <QDir>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <ranges>
#include <thread>

namespace Ostrel {

namespace {

constexpr std::uint64_t bytesPerMegabyte = 1 << 20;
/// Part of the computer's memory that the queue may always use, in percent. Such a small number of frames is
/// just on its way to the drive and no backlog.
constexpr int minQueuePercent = 1;

Application::RecordSettings currentSettings() {
    return theApplication ? theApplication->recordSettings() : Application::RecordSettings();
}

bool keepsMemoryForReview() {
    return currentSettings().MemoryOnRecordStop == Application::RecordSettings::KeepForReview;
}

} // namespace

struct Record::Impl {
    Impl(Record& record, const RecordedCameras& cameras, const boost::shared_ptr<FileSink>& sink,
         Common::Timestamp startTime, const Application::RecordSettings& settings)
        : record(record),
          cameras(cameras),
          sink(sink),
          startTime(startTime),
          inMemory(settings.UseMemoryRecording),
          queue(inMemory, physicalMemory().total / 100 * minQueuePercent) {
        setLimits(settings);
    }

    void setLimits(const Application::RecordSettings& settings) {
        memoryLimit = settings.MemoryLimit;
        memoryLimitMB = settings.MemoryLimitMB;
    }
    void describeCameras();
    void startSink();

    // On the acquisition threads
    void receive(const CameraFrame::Handle& frame);

    // On the recording thread
    void run();
    void writeMarkers();
    CameraFrame::Handle nextFrame();
    void write(const CameraFrame::Handle& next);
    void endWriting();
    void fail(const std::string& reason);
    void closeFiles();

    // On the main thread
    void decideOnMemory();
    bool endReceiving(bool abort);

    void keepFrames();
    Lumetra::ExportFilter::EventMarkers markersWithin() const;

    Record& record;
    /// Released by `close`, because the cameras' drivers stay open as long as these pointers exist.
    RecordedCameras cameras;
    const boost::shared_ptr<FileSink> sink;
    const Common::Timestamp startTime;
    const bool inMemory;
    std::atomic<int> memoryLimit;
    std::atomic<std::uint64_t> memoryLimitMB;

    // Main thread only
    std::map<CameraKey, boost::shared_ptr<FrameSource>> sources;
    bool isStopped = false;
    bool isClosed = false;
    /// Set by `stop`.
    bool staysInMemory = false;
    /// Writes the queued frames. In memory mode, it doesn't start until `stop` is called.
    std::thread writer;
    /// Set on the main thread before the sink is started with them.
    CameraDescriptions descriptions;
    CameraCompressors compressors;
    /// Used only on the thread that starts the sink, and then on the recording thread.
    bool sinkStarted = false;
    /// The cameras whose first frame was written. Used on the recording thread only.
    std::set<CameraKey> begun;
    std::chrono::steady_clock::time_point lastWakeUp;

    FrameStore store;

    mutable std::mutex mutex;
    std::condition_variable changed;
    // Protected by `mutex`

    /// `stop` ends the phase `Receiving`. In `WritingOut`, the queued frames are written. In `Closing`, which
    /// also follows a failure or `stop(true)`, no more frames are written, and the files are completed. A
    /// recording that has no recording thread, because its frames stay in memory or there are none to write,
    /// is `Finished` when it stops.
    enum { Receiving, WritingOut, Closing, Finished } phase = Receiving;
    /// In memory mode, this contains all frames until the files are complete, because an error may not appear
    /// before that.
    RecordQueue queue;
    /// The event markers of a recording in memory.
    Lumetra::ExportFilter::EventMarkers markers;
    /// True if the files are open and contain the markers. Further markers are written to them immediately.
    bool areMarkersWritten = false;
    bool hasBegun = false;
    std::uint64_t droppedFrames = 0;
    std::size_t framesAtStop = 0;
    QString recordingPath;
    bool keepsFrames = false;
    bool isKeptOpen = false;
    bool isAborted = false;
    bool hasFailed = false;
    bool failedToBegin = false;
    bool isIncomplete = false;
    bool isEmpty = true;
};

Record::Record(const RecordedCameras& cameras, const boost::shared_ptr<FileSink>& sink,
               Common::Timestamp startTime)
    : m_impl(std::make_unique<Impl>(*this, cameras, sink, startTime, currentSettings())) {
    if (theApplication)
        connect(theApplication.get(), &Application::sigSettingsChanged, this,
                [this] { m_impl->setLimits(currentSettings()); });
    if (m_impl->inMemory)
        return;
    m_impl->describeCameras();
    m_impl->startSink();
    m_impl->writer = std::thread([this] { m_impl->run(); });
}

Record::~Record() {
    close();
    if (m_impl->inMemory)
        releaseUnusedMemoryLater();
}

/// Gets the current descriptions of the cameras. In memory mode, uses the data types of the first frames,
/// because the cameras may have changed since then. This isn't possible if a camera compresses its frames
/// itself. For the native format, also opens the compression filters.
void Record::Impl::describeCameras() {
    for (const auto& [key, camera] : cameras)
        descriptions[key] = camera->description();
    std::set<CameraKey> described;
    for (const CameraFrame::Handle& frame : queue.frames())
        if (const CameraKey key = frame->cameraKey();
            described.insert(key).second && !CompressedFrame::read(*frame->frame()))
            descriptions[key].dataType = frame->frame()->getDataType();
    if (sink->isNativeFormat() && !staysInMemory)
        for (const auto& [key, camera] : cameras)
            if (auto compressor = camera->openCompressor(descriptions[key].dataType))
                compressors[key] = std::move(compressor);
}

void Record::Impl::startSink() {
    const QString path = sink->start(descriptions, startTime, std::move(compressors));
    sinkStarted = true;
    std::lock_guard lock(mutex);
    recordingPath = path;
}

// Receiving

void Record::attach(CameraKey camera, const boost::shared_ptr<FrameSource>& source) {
    if (!m_impl->isStopped && m_impl->sources.emplace(camera, source).second)
        source->addFrameListener(this);
}

bool Record::notifyFrame(CameraFrame::Handle frame) {
    if (frame->frame())
        m_impl->receive(frame);
    return true;
}

void Record::Impl::receive(const CameraFrame::Handle& frame) {
    const CameraKey camera = frame->cameraKey();
    const RecordQueue::Memory memory{usedMemoryPercent() >= memoryLimit, memoryLimitMB * bytesPerMegabyte};
    // Released after unlocking the mutex.
    RecordQueue::Frames removed;
    RecordQueue::AddResult result;
    std::uint64_t heldFrames = 0;
    bool isFirstDrop = false;
    {
        std::lock_guard lock(mutex);
        if (phase != Receiving)
            return;
        result = queue.add(frame, memory, removed);
        heldFrames = queue.frameCount(camera);
        hasBegun |= result == RecordQueue::AddResult::Added && frame->source() != CameraFrame::Preroll;
        if (result == RecordQueue::AddResult::Dropped)
            isFirstDrop = droppedFrames++ == 0;
    }
    if (!inMemory)
        changed.notify_one();
    else if (result == RecordQueue::AddResult::Added)
        emit sink->sigRecordStatus(camera, heldFrames);
    if (isFirstDrop)
        showMessage(Common::Log::Warning,
                    "Frames have been dropped during recording due to insufficient memory!");
}

std::set<CameraKey> Record::togglePause(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> toggled;
    std::lock_guard lock(m_impl->mutex);
    for (const auto& [camera, source] : m_impl->sources)
        if (cameras.count(camera)) {
            toggled.insert(camera);
            m_impl->queue.togglePause(camera);
        }
    return toggled;
}

// Writing

void Record::Impl::run() {
    try {
        if (inMemory) {
            // The drive hasn't been checked yet.
            const FileSink::Settings& format = sink->settings();
            if (const std::string problem = DestinationCheck::run(format.destination, format.format);
                !problem.empty())
                Common::raise(problem);
            sink->tryConversions(descriptions).get();
            startSink();
            writeMarkers();
        }
        while (const CameraFrame::Handle next = nextFrame()) {
            write(next);
            endWriting();
        }
    } catch (...) {
        fail(Common::currentExceptionText());
    }
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return !isKeptOpen || isAborted; });
    }
    // Close the files on this thread, because the drive may be slow.
    closeFiles();
    {
        std::lock_guard lock(mutex);
        phase = Finished;
    }
    emit record.sigFinished();
}

void Record::Impl::writeMarkers() {
    Lumetra::ExportFilter::EventMarkers written;
    {
        std::lock_guard lock(mutex);
        written = markersWithin();
        areMarkersWritten = true;
    }
    for (const auto& [time, text] : written)
        sink->addEventMarker(time, text);
}

/// Waits for the next frame to write. Returns null at the end of the recording.
CameraFrame::Handle Record::Impl::nextFrame() {
    constexpr std::chrono::milliseconds betweenWakeUps(1);
    std::unique_lock lock(mutex);
    if (phase == Receiving && queue.waiting() == 0) {
        // Wait a moment, because a fast camera would otherwise wake this thread for each frame.
        lock.unlock();
        std::this_thread::sleep_until(lastWakeUp + betweenWakeUps);
        lock.lock();
        changed.wait(lock, [this] { return phase != Receiving || queue.waiting() > 0; });
        lastWakeUp = std::chrono::steady_clock::now();
    }
    if (phase != Closing && queue.waiting() > 0)
        return queue.next();
    phase = Closing;
    return {};
}

void Record::Impl::write(const CameraFrame::Handle& next) {
    if (!sink->writeFrame(next))
        Common::raiseUnlogged("A frame could not be written.");
    if (next->source() != CameraFrame::Preroll)
        begun.insert(next->cameraKey());
}

void Record::Impl::endWriting() {
    // Released after unlocking the mutex.
    CameraFrame::Handle written;
    std::lock_guard lock(mutex);
    if (phase != Closing)
        written = queue.endNext();
}

void Record::Impl::fail(const std::string& reason) {
    RecordQueue::Frames lost;
    {
        std::lock_guard lock(mutex);
        // The user has already aborted the recording.
        if (phase == Closing)
            return;
        phase = Closing;
        hasFailed = true;
        failedToBegin = sinkStarted && queue.next() && !begun.count(queue.next()->cameraKey());
        if (inMemory)
            keepFrames();
        else
            lost = queue.takeAll();
    }
    // Emit this before showing the error. It may make this the running recording, and the start of a
    // recording clears the status line.
    emit record.sigRequestStop();
    const std::string format = sink->format().toStdString();
    if (inMemory)
        showMessage(Common::Log::Error, Common::text("Recording to ", format, " has failed. ", reason));
    else if (failedToBegin)
        showMessage(Common::Log::Error,
                    Common::text("Unable to start recording for format '", format, "'. ", reason));
    else
        showMessage(Common::Log::Error,
                    Common::text("Recording to ", format, " has failed. Frames lost in memory: ", lost.size(),
                                 ". ", reason));
}

/// Keeps all frames for a review. Called with `mutex` locked.
void Record::Impl::keepFrames() {
    queue.rewind();
    keepsFrames = queue.waiting() > 0;
}

// Ending

void Record::stop(bool abort) {
    for (auto& [camera, source] : m_impl->sources)
        if (const auto attached = std::exchange(source, nullptr))
            attached->removeFrameListener(this);
    if (!std::exchange(m_impl->isStopped, true) && m_impl->inMemory)
        m_impl->decideOnMemory();
    if (m_impl->endReceiving(abort))
        emit sigFinished();
    // The recording thread may be waiting for an answer that the user gives on this thread.
    if (abort && m_impl->writer.joinable())
        m_impl->sink->cancelWriting();
}

void Record::Impl::decideOnMemory() {
    staysInMemory = keepsMemoryForReview();
    {
        std::lock_guard lock(mutex);
        queue.restoreNeededFrames();
    }
    describeCameras();
}

/// Returns true if the recording has finished as a result.
bool Record::Impl::endReceiving(bool abort) {
    // Released after unlocking the mutex.
    RecordQueue::Frames lost;
    std::lock_guard lock(mutex);
    isAborted = isAborted || abort;
    changed.notify_one();
    if (phase >= Closing || (phase == WritingOut && !abort))
        return false;
    const bool writesOut = !staysInMemory && !abort && queue.waiting() > 0;
    phase = writesOut ? WritingOut : writer.joinable() ? Closing : Finished;
    if (writesOut) {
        framesAtStop = queue.waiting();
        if (inMemory)
            writer = std::thread([this] { run(); });
    } else if (staysInMemory) {
        keepFrames();
    } else {
        lost = queue.takeAll();
    }
    return phase == Finished;
}

void Record::close() {
    if (std::exchange(m_impl->isClosed, true))
        return;
    stop(true);
    if (m_impl->writer.joinable())
        m_impl->writer.join();
    m_impl->cameras.clear();
    if (m_impl->droppedFrames > 0)
        showMessage(Common::Log::Error,
                    Common::text(m_impl->droppedFrames, " frames have been dropped during recording!"));
}

void Record::abandon() {
    m_impl->isClosed = true;
    m_impl->writer.detach();
    m_impl->cameras.clear();
}

void Record::Impl::closeFiles() {
    std::string failure;
    try {
        if (sinkStarted)
            sink->stop();
    } catch (...) {
        failure = Common::currentExceptionText();
    }
    // The files may have been deleted during the recording, so also check the folder.
    const bool isNothingThere = !sinkStarted || sink->removeEmpty() || QDir(record.recordingPath()).isEmpty();

    RecordQueue::Frames released;
    bool isReported = false;
    {
        std::lock_guard lock(mutex);
        isReported = hasFailed;
        isIncomplete = !failure.empty();
        isEmpty = isNothingThere;
        if (!keepsFrames && !failure.empty() && !queue.frames().empty())
            keepFrames();
        if (!keepsFrames)
            released = queue.takeAll();
    }
    // Show the user why the recording failed, but not the errors that follow from that.
    if (!failure.empty())
        isReported ? Common::report(Common::Log::Warning, failure) : showMessage(Common::Log::Error, failure);
}

// State

bool Record::isInMemory() const {
    return m_impl->inMemory;
}

bool Record::hasBegun() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->hasBegun;
}

std::set<CameraKey> Record::cameras() const {
    std::set<CameraKey> keys;
    for (const auto& [camera, source] : m_impl->sources)
        keys.insert(camera);
    return keys;
}

bool Record::addEventMarker(std::uint64_t time, const QString& text) {
    if (!m_impl->inMemory)
        return m_impl->sink->addEventMarker(time, text);
    if (!keepsMemoryForReview() && !m_impl->sink->supportsEventMarkers())
        return false;
    {
        std::lock_guard lock(m_impl->mutex);
        if (m_impl->phase == Impl::Finished && !m_impl->isKeptOpen)
            return false;
        // Always keep the marker: if the files fail, the frames stay in memory, and the marker belongs to
        // them.
        const bool isNew = m_impl->markers.emplace(time, text).second;
        if (m_impl->keepsFrames || (m_impl->phase <= Impl::WritingOut && !m_impl->areMarkersWritten))
            return isNew;
    }
    return m_impl->sink->addEventMarker(time, text);
}

void Record::keepOpen(bool isKeptOpen) {
    std::lock_guard lock(m_impl->mutex);
    m_impl->isKeptOpen = isKeptOpen;
    m_impl->changed.notify_one();
}

const boost::shared_ptr<FileSink>& Record::sink() const {
    return m_impl->sink;
}

QString Record::recordingPath() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->recordingPath;
}

Common::Timestamp Record::startTime() const {
    return m_impl->startTime;
}

int Record::queuedFrames() const {
    std::lock_guard lock(m_impl->mutex);
    return int(m_impl->queue.waiting());
}

int Record::framesAtStop() const {
    std::lock_guard lock(m_impl->mutex);
    return int(m_impl->framesAtStop);
}

bool Record::isEmpty() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->isEmpty;
}

bool Record::isFinished() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->phase == Impl::Finished;
}

bool Record::hasFailed() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->hasFailed;
}

bool Record::isIncomplete() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->isIncomplete;
}

bool Record::failedToBegin() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->failedToBegin;
}

bool Record::keepsFrames() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->keepsFrames;
}

bool Record::checkMemoryLimit(bool force, double* usedPercent) {
    const Application::RecordSettings settings = currentSettings();
    const bool isChecked = force || !settings.UseMemoryRecording;
    const double used = isChecked ? usedMemoryPercent() : 0;
    if (usedPercent)
        *usedPercent = used;
    return !isChecked || used < settings.MemoryLimit;
}

// Reading the frames kept in memory

void Record::prepareForReading() {
    std::lock_guard lock(m_impl->mutex);
    m_impl->store.clear();
    for (const CameraFrame::Handle& frame : m_impl->queue.frames())
        m_impl->store.add(frame->cameraKey(), frame->frame());
}

Lumetra::ExportFilter::EventMarkers Record::eventMarkers() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->markersWithin();
}

/// Called with `mutex` locked.
Lumetra::ExportFilter::EventMarkers Record::Impl::markersWithin() const {
    const RecordQueue::Frames& frames = queue.frames();
    if (frames.empty())
        return {};
    const auto timeOf = [](const CameraFrame::Handle& frame) {
        return std::uint64_t(frame->frame()->getTimestamp().ticks());
    };
    const auto [first, last] = std::ranges::minmax(frames | std::views::transform(timeOf));
    // Skip earlier markers if their frames were removed to free memory.
    const auto begin = queue.hasRemovedFrames() ? markers.lower_bound(first) : markers.begin();
    return Lumetra::clampToRecording({begin, markers.end()}, first, last);
}

std::uint64_t Record::frameCount(CameraKey camera) const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->queue.frameCount(camera);
}

Lumetra::ExportFilter::CameraDataList Record::memoryCameraData() const {
    return m_impl->store.cameraData(m_impl->descriptions);
}

Common::FrameHandle Record::memoryFrame(CameraKey camera, std::uint64_t frameNumber) {
    return m_impl->store.frame(camera, frameNumber);
}

bool Record::memoryFrameTime(CameraKey camera, std::uint64_t frameNumber, Common::Timestamp* time) {
    return m_impl->store.frameTime(camera, frameNumber, time);
}

bool Record::memoryFrameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* frameNumber,
                                     Common::Timestamp* frameTime) {
    return m_impl->store.frameNumberAtTime(camera, time, frameNumber, frameTime);
}

} // namespace Ostrel
