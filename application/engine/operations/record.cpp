#include "application/engine/operations/record.h"

#include "application/engine/announce.h"
#include "application/engine/operations/frame_store.h"
#include "application/engine/operations/memory_use.h"
#include "application/engine/settings.h"
#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

namespace Ostrel {

namespace {

constexpr std::uint64_t bytesPerMegabyte = 1 << 20;
/// Of the machine's memory, in percent: frames on their way to the drive are no backlog.
constexpr int alwaysQueuedPercent = 1;
constexpr char stayInMemory[] = " Its frames stay in memory.";

struct QueuedFrame {
    CameraFrame::Handle frame;
    std::uint64_t size = 0;
    /// Came in a pause: it is only decoded, for those after it.
    bool isPassedOver = false;
};

/// Cameras that compress their frames announce far larger ones.
std::uint64_t sizeOf(const Common::Frame& frame) {
    const Common::BufferHandle bytes = frame.getBuffer();
    return bytes ? bytes->getSize() : 0;
}

Application::RecordSettings currentSettings() {
    return theApplication ? theApplication->recordSettings() : Application::RecordSettings();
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
          staysInMemory(inMemory &&
                        settings.MemoryOnRecordStop == Application::RecordSettings::KeepForReview) {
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
    std::vector<QueuedFrame> makeRoom(std::uint64_t size);
    bool isNeededInPause(const Common::Frame& frame) const;
    bool canQueue(const CameraFrame& frame, bool hasMemory);

    // On the recording thread
    void run();
    void writeMarkers();
    QueuedFrame nextFrame();
    void write(const QueuedFrame& next);
    void removeWritten();
    void fail(const std::string& reason);
    void closeFiles();

    // In the main thread
    bool endReceiving(bool abort);
    std::deque<QueuedFrame> removeHeadless();

    std::deque<QueuedFrame> takeQueue();

    Record& record;
    /// Let go when the files are closed: their drivers stay open as long as somebody holds them.
    RecordedCameras cameras;
    const boost::shared_ptr<FileSink> sink;
    const Common::Timestamp startTime;
    const bool inMemory;
    const bool staysInMemory;
    std::atomic<int> memoryLimit;
    std::atomic<std::uint64_t> memoryLimitMB;
    const std::uint64_t alwaysQueuedBytes = physicalMemory().total / 100 * alwaysQueuedPercent;

    // Of the main thread.
    std::map<CameraKey, boost::shared_ptr<FrameSource>> sources;
    bool isStopped = false;
    bool isClosed = false;
    /// Writes the queue: from the start, or in memory mode from the stop on.
    std::thread writer;
    /// Taken in the main thread before the writer starts the sink with them.
    CameraDescriptions descriptions;
    CameraCompressors compressors;
    /// Of whoever starts the sink, then of the writer.
    bool sinkStarted = false;

    FrameStore store;

    mutable std::mutex mutex;
    std::condition_variable changed;
    // Guarded by the mutex.
    /// `Closing`: no frame is written any more, the files are being completed.
    enum { Receiving, WritingOut, Closing, Finished } phase = Receiving;
    /// The frame being written is still the first one. In memory mode all stay until the files are
    /// complete, for an error may show as late as that.
    std::deque<QueuedFrame> queue;
    std::size_t writtenInQueue = 0;
    std::uint64_t queuedBytes = 0;
    std::map<CameraKey, std::uint64_t> frameCounts;
    std::set<CameraKey> pausedCameras;
    /// Those whose last frame was dropped.
    std::set<CameraKey> droppingCameras;
    /// Of a recording in memory.
    Lumetra::ExportFilter::EventMarkers markers;
    std::uint64_t droppedFrames = 0;
    std::size_t framesAtStop = 0;
    QString recordingPath;
    bool keepsFrames = false;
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
}

void Record::Impl::describeCameras() {
    for (const auto& [key, camera] : cameras) {
        descriptions[key] = camera->description();
        if (sink->isNativeFormat() && !staysInMemory)
            if (auto compressor = camera->openCompressor())
                compressors[key] = std::move(compressor);
    }
}

void Record::Impl::startSink() {
    const QString path = sink->start(descriptions, startTime, std::move(compressors));
    sinkStarted = true;
    std::lock_guard lock(mutex);
    recordingPath = path;
}

// Receiving

void Record::attach(CameraKey camera, const boost::shared_ptr<FrameSource>& acquisition) {
    if (m_impl->isStopped)
        return;
    boost::shared_ptr<FrameSource>& source = m_impl->sources[camera];
    if (source == acquisition)
        return;
    if (source)
        source->removeFrameListener(this);
    source = acquisition;
    source->addFrameListener(this);
}

bool Record::notifyFrame(CameraFrame::Handle frame) {
    if (frame->frame())
        m_impl->receive(frame);
    return true;
}

void Record::Impl::receive(const CameraFrame::Handle& frame) {
    const CameraKey camera = frame->cameraKey();
    const std::uint64_t size = sizeOf(*frame->frame());
    const bool hasMemory = memoryLimit > usedMemoryPercent();
    // Released only after the lock.
    std::vector<QueuedFrame> discarded;
    std::uint64_t heldFrames = 0;
    bool isFirstDrop = false;
    {
        std::lock_guard lock(mutex);
        const bool isPaused = pausedCameras.count(camera) > 0;
        if (phase != Receiving || (isPaused && !isNeededInPause(*frame->frame())))
            return;
        if (inMemory) {
            const std::uint64_t limit = memoryLimitMB;
            if (!hasMemory || (limit != 0 && queuedBytes / bytesPerMegabyte >= limit))
                discarded = makeRoom(size);
            heldFrames = ++frameCounts[camera];
        }
        if (inMemory || canQueue(*frame, hasMemory)) {
            queue.push_back({frame, size, isPaused});
            queuedBytes += size;
        } else if (!isPaused) {
            isFirstDrop = droppedFrames++ == 0;
        }
    }
    if (inMemory)
        emit sink->sigRecordStatus(camera, heldFrames);
    else
        changed.notify_one();
    if (isFirstDrop)
        announce(Common::Log::Warning,
                 "Frames have been dropped during recording due to insufficient memory!");
}

/// The native format keeps H.264 as it is. Others get pictures, from the first one after the pause on.
bool Record::Impl::isNeededInPause(const Common::Frame& frame) const {
    const auto compressed = CompressedFrame::read(frame);
    return !inMemory && !sink->isNativeFormat() && compressed &&
           compressed->codec == CompressedFrame::Codec::H264;
}

/// Other programs may fill the memory: what the drive takes at once isn't dropped for them. After a gap,
/// H.264 frames are worth nothing up to the next key frame; without them the queue shrinks meanwhile.
bool Record::Impl::canQueue(const CameraFrame& frame, bool hasMemory) {
    const bool isQueued =
        (hasMemory || queuedBytes <= alwaysQueuedBytes) &&
        (!droppingCameras.count(frame.cameraKey()) || CompressedFrame::standsAlone(*frame.frame()));
    if (isQueued)
        droppingCameras.erase(frame.cameraKey());
    else
        droppingCameras.insert(frame.cameraKey());
    return isQueued;
}

/// Takes out the oldest frames until there is room for so many bytes, or none is left.
std::vector<QueuedFrame> Record::Impl::makeRoom(std::uint64_t size) {
    std::vector<QueuedFrame> discarded;
    for (std::uint64_t freed = 0; freed < size && !queue.empty(); freed += discarded.back().size) {
        discarded.push_back(std::move(queue.front()));
        queue.pop_front();
        queuedBytes -= discarded.back().size;
        --frameCounts[discarded.back().frame->cameraKey()];
    }
    return discarded;
}

std::set<CameraKey> Record::togglePause(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> toggled;
    std::lock_guard lock(m_impl->mutex);
    for (const auto& [camera, source] : m_impl->sources) {
        if (!cameras.count(camera))
            continue;
        toggled.insert(camera);
        if (!m_impl->pausedCameras.erase(camera))
            m_impl->pausedCameras.insert(camera);
    }
    return toggled;
}

// Writing

void Record::Impl::run() {
    try {
        if (inMemory) {
            startSink();
            writeMarkers();
        }
        for (QueuedFrame next = nextFrame(); next.frame; next = nextFrame()) {
            write(next);
            removeWritten();
        }
    } catch (...) {
        fail(Common::currentExceptionText());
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
    for (const auto& [time, text] : record.eventMarkers())
        sink->addEventMarker(time, text);
}

/// Waits for one; empty at the end.
QueuedFrame Record::Impl::nextFrame() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return phase != Receiving || writtenInQueue < queue.size(); });
    if (phase != Closing && writtenInQueue < queue.size())
        return queue[writtenInQueue];
    phase = Closing;
    return {};
}

void Record::Impl::write(const QueuedFrame& next) {
    if (next.isPassedOver)
        sink->passOver(next.frame);
    else if (!sink->writeFrame(next.frame))
        Common::raiseUnlogged("A frame could not be written.");
}

void Record::Impl::removeWritten() {
    // Released only after the lock.
    QueuedFrame written;
    std::lock_guard lock(mutex);
    if (phase == Closing)
        return;
    if (inMemory) {
        ++writtenInQueue;
        return;
    }
    written = std::move(queue.front());
    queue.pop_front();
    queuedBytes -= written.size;
}

void Record::Impl::fail(const std::string& reason) {
    std::deque<QueuedFrame> lost;
    {
        std::lock_guard lock(mutex);
        // The user has given up before.
        if (phase == Closing)
            return;
        phase = Closing;
        keepsFrames = inMemory;
        writtenInQueue = 0;
        if (!inMemory)
            lost = takeQueue();
    }
    const std::string consequence =
        inMemory ? stayInMemory
                 : Common::text(" Frames lost: ", std::ranges::count(lost, false, &QueuedFrame::isPassedOver),
                                '.');
    announce(Common::Log::Error, Common::text("Recording to ", sink->format().toStdString(), " has failed. ",
                                              reason, consequence));
    emit record.sigRequestStop();
}

// Ending

void Record::stop(bool abort) {
    for (auto& [camera, source] : m_impl->sources)
        if (const auto attached = std::exchange(source, nullptr))
            attached->removeFrameListener(this);
    if (!std::exchange(m_impl->isStopped, true) && m_impl->inMemory)
        m_impl->describeCameras();
    if (m_impl->endReceiving(abort))
        emit sigFinished();
    // It may wait for an answer that the user gives in this thread.
    if (abort && m_impl->writer.joinable())
        m_impl->sink->cancelWriting();
}

/// True when that has finished the recording.
bool Record::Impl::endReceiving(bool abort) {
    // Released only after the lock.
    std::deque<QueuedFrame> lost;
    std::lock_guard lock(mutex);
    if (phase >= Closing || (phase == WritingOut && !abort))
        return false;
    if (inMemory && phase == Receiving && !abort)
        lost = removeHeadless();
    const bool writesOut = !staysInMemory && !abort && !queue.empty();
    phase = writesOut ? WritingOut : writer.joinable() ? Closing : Finished;
    if (writesOut) {
        framesAtStop = queue.size();
        if (inMemory)
            writer = std::thread([this] { run(); });
    } else if (staysInMemory) {
        keepsFrames = !queue.empty();
    } else {
        lost = takeQueue();
    }
    changed.notify_one();
    return phase == Finished;
}

/// What had to make room may have been the key frame of those behind it: these would be black up to
/// the next one. For the caller to release once the mutex is free. Called with the mutex held.
std::deque<QueuedFrame> Record::Impl::removeHeadless() {
    std::map<CameraKey, std::size_t> heads;
    for (std::size_t i = 0; i < queue.size() && heads.size() < frameCounts.size(); ++i)
        if (CompressedFrame::standsAlone(*queue[i].frame->frame()))
            heads.emplace(queue[i].frame->cameraKey(), i);
    std::deque<QueuedFrame> removed, kept;
    for (std::size_t i = 0; i < queue.size(); ++i) {
        const CameraKey camera = queue[i].frame->cameraKey();
        const auto head = heads.find(camera);
        const bool isHeadless = head != heads.end() && i < head->second;
        if (isHeadless) {
            --frameCounts[camera];
            queuedBytes -= queue[i].size;
        }
        (isHeadless ? removed : kept).push_back(std::move(queue[i]));
    }
    queue.swap(kept);
    return removed;
}

/// For the caller to release once the mutex is free. Called with the mutex held.
std::deque<QueuedFrame> Record::Impl::takeQueue() {
    writtenInQueue = 0;
    queuedBytes = 0;
    frameCounts.clear();
    return std::exchange(queue, {});
}

void Record::close() {
    if (std::exchange(m_impl->isClosed, true))
        return;
    stop(true);
    if (m_impl->writer.joinable())
        m_impl->writer.join();
    m_impl->cameras.clear();
    if (m_impl->droppedFrames > 0)
        announce(Common::Log::Error,
                 Common::text(m_impl->droppedFrames, " frames have been dropped during recording!"));
}

void Record::Impl::closeFiles() {
    std::string failure;
    try {
        if (sinkStarted)
            sink->stop();
    } catch (...) {
        failure = Common::currentExceptionText();
    }

    std::deque<QueuedFrame> written;
    {
        std::lock_guard lock(mutex);
        if (!keepsFrames && !failure.empty() && !queue.empty()) {
            keepsFrames = true;
            writtenInQueue = 0;
            failure += stayInMemory;
        }
        if (!keepsFrames)
            written = takeQueue();
    }
    if (!failure.empty())
        announce(Common::Log::Error, failure);
}

// What it is and does

std::set<CameraKey> Record::cameras() const {
    std::set<CameraKey> keys;
    for (const auto& [camera, source] : m_impl->sources)
        keys.insert(camera);
    return keys;
}

bool Record::addEventMarker(std::uint64_t time, const QString& text) {
    if (!m_impl->inMemory)
        return m_impl->sink->addEventMarker(time, text);
    if (!m_impl->staysInMemory && !m_impl->sink->supportsEventMarkers())
        return false;
    std::lock_guard lock(m_impl->mutex);
    return m_impl->phase == Impl::Receiving && m_impl->markers.emplace(time, text).second;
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
    return int(m_impl->queue.size() - m_impl->writtenInQueue);
}

int Record::framesAtStop() const {
    std::lock_guard lock(m_impl->mutex);
    return int(m_impl->framesAtStop);
}

bool Record::isFinished() const {
    std::lock_guard lock(m_impl->mutex);
    return m_impl->phase == Impl::Finished;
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
    for (const QueuedFrame& queued : m_impl->queue)
        m_impl->store.add(queued.frame->cameraKey(), queued.frame->frame());
}

Lumetra::ExportFilter::EventMarkers Record::eventMarkers() const {
    std::lock_guard lock(m_impl->mutex);
    if (m_impl->queue.empty())
        return {};
    const Common::Timestamp begin = m_impl->queue.front().frame->frame()->getTimestamp();
    return {m_impl->markers.lower_bound(std::uint64_t(begin.ticks())), m_impl->markers.end()};
}

std::uint64_t Record::frameCount(CameraKey camera) const {
    std::lock_guard lock(m_impl->mutex);
    const auto found = m_impl->frameCounts.find(camera);
    return found == m_impl->frameCounts.end() ? 0 : found->second;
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
