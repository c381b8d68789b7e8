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
/// Of the machine's memory, in percent: frames on their way to the drive are no backlog.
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

    // In the main thread
    void decideOnMemory();
    bool endReceiving(bool abort);

    void keepFrames();
    Lumetra::ExportFilter::EventMarkers markersWithin() const;

    Record& record;
    /// Let go when the files are closed: their drivers stay open as long as somebody holds them.
    RecordedCameras cameras;
    const boost::shared_ptr<FileSink> sink;
    const Common::Timestamp startTime;
    const bool inMemory;
    std::atomic<int> memoryLimit;
    std::atomic<std::uint64_t> memoryLimitMB;

    // Of the main thread.
    std::map<CameraKey, boost::shared_ptr<FrameSource>> sources;
    bool isStopped = false;
    bool isClosed = false;
    /// Known at the stop.
    bool staysInMemory = false;
    /// Writes the queue: from the start, or in memory mode from the stop on.
    std::thread writer;
    /// Taken in the main thread before the writer starts the sink with them.
    CameraDescriptions descriptions;
    CameraCompressors compressors;
    /// Of whoever starts the sink, then of the writer.
    bool sinkStarted = false;
    /// The writer's: the cameras that the format has begun with.
    std::set<CameraKey> begun;
    std::chrono::steady_clock::time_point lastWakeUp;

    FrameStore store;

    mutable std::mutex mutex;
    std::condition_variable changed;
    // Guarded by the mutex.
    /// `stop` ends `Receiving`. The writer then writes out what is queued; a failure or `stop(true)`
    /// begins `Closing`, in which it writes no frame any more and completes the files. What stays in
    /// memory, and what has nothing to write out, is `Finished` with the stop.
    enum { Receiving, WritingOut, Closing, Finished } phase = Receiving;
    /// In memory mode it has all frames until the files are complete, for an error may show as late as
    /// that.
    RecordQueue queue;
    /// Of a recording in memory.
    Lumetra::ExportFilter::EventMarkers markers;
    /// The files are open, and have them: later ones go there at once.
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

/// As they are now; those in memory as their first frame is, for they may have changed since. What a
/// camera compresses itself doesn't tell.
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
    // Released only after the lock.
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
            // Nobody has asked the drive yet.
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
    // Here, for the drive may take its time.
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

/// Waits for one; empty at the end.
CameraFrame::Handle Record::Impl::nextFrame() {
    constexpr std::chrono::milliseconds betweenWakeUps(1);
    std::unique_lock lock(mutex);
    if (phase == Receiving && queue.waiting() == 0) {
        // A fast camera would wake this thread for each frame.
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
    // Released only after the lock.
    CameraFrame::Handle written;
    std::lock_guard lock(mutex);
    if (phase != Closing)
        written = queue.endNext();
}

void Record::Impl::fail(const std::string& reason) {
    RecordQueue::Frames lost;
    {
        std::lock_guard lock(mutex);
        // The user has given up before.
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
    // First, for it may make this the running recording: its start clears the status line.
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

/// For their review. Called with the mutex held.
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
    // It may wait for an answer that the user gives in this thread.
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

/// True when that has finished the recording.
bool Record::Impl::endReceiving(bool abort) {
    // Released only after the lock.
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
    // Somebody may have deleted it meanwhile.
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
    // The user is to read why it failed, not what follows from it.
    if (!failure.empty())
        isReported ? Common::report(Common::Log::Warning, failure) : showMessage(Common::Log::Error, failure);
}

// What it is and does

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
        // Whatever becomes of the files: if they fail, the frames stay in memory, and with them this one.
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

// The frames that it keeps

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

/// Called with the mutex held.
Lumetra::ExportFilter::EventMarkers Record::Impl::markersWithin() const {
    const RecordQueue::Frames& frames = queue.frames();
    if (frames.empty())
        return {};
    const auto timeOf = [](const CameraFrame::Handle& frame) {
        return std::uint64_t(frame->frame()->getTimestamp().ticks());
    };
    const auto [first, last] = std::ranges::minmax(frames | std::views::transform(timeOf));
    // The frames of earlier ones may have made room for others.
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
