#include "application/engine/library/open_recording.h"

#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"

#include <QFileInfo>

#include <algorithm>
#include <atomic>

namespace Ostrel {

namespace {

/// Reads the streams and events from the file. This is repeated if another computer has recorded more frames
/// since the last time.
void describe(RecordingInfo& recording) {
    const auto streams = recording.reader->cameraData();
    const auto frameCount = [](const auto& stream) { return stream->frameCount; };
    if (!streams || (recording.cameraData &&
                     std::ranges::equal(*streams, *recording.cameraData, {}, frameCount, frameCount)))
        return;
    recording.cameraData = streams;
    for (const auto& stream : *streams) {
        if (stream->frameCount == 0)
            continue;
        const bool isFirst = recording.start == Common::Timestamp();
        recording.start = isFirst ? stream->firstTime : std::min(recording.start, stream->firstTime);
        recording.stop = std::max(recording.stop, stream->lastTime);
    }
    Lumetra::ExportFilter::EventMarkers events;
    recording.reader->eventMarkers(events);
    for (const auto& [time, name] : events)
        recording.events.emplace(Common::Timestamp(std::int64_t(time)), name);
}

} // namespace

OpenRecording::~OpenRecording() {
    closeInBackground();
    if (m_isClosed.valid())
        m_isClosed.wait_for(fileCloseTimeout);
}

bool OpenRecording::open(const boost::shared_ptr<RecordingInfo>& recording) {
    closeInBackground();
    // Create a new reader, because the previous one may still be waiting for its drive.
    if (const auto reader = recording->reader->createReader())
        recording->reader = reader;
    const boost::shared_ptr<FileSink> reader = recording->reader;
    const QString path = recording->path;
    if (!reader->supportsReview())
        Common::raiseUnlogged("Can't open recording file:\n\n" + path.toStdString() +
                              "\n\nReview is not supported for this file type.");
    // If the file was never closed, it may have to be searched for its frames.
    const QString what = "Looking for the frames of \"" + QFileInfo(path).fileName() + '"';
    const auto isClosed = path == m_closedPath ? m_isClosed : std::shared_future<void>();
    const auto isAborted = std::make_shared<std::atomic<bool>>(false);
    const bool isOpen = runWithProgress(what, [reader, path, isClosed, isAborted] {
        if (isClosed.valid())
            isClosed.wait();
        // A recording in memory has no file.
        if (!path.isEmpty() && !QFile::exists(path))
            Common::raiseUnlogged("Failed to open recording file.\n\nFile does not exist.");
        if (!reader->openForReading(path))
            Common::raiseUnlogged("Failed to open recording file \"" + path.toStdString() + "\"");
        if (*isAborted)
            reader->closeReading();
    });
    if (!isOpen) {
        *isAborted = true;
        // This interrupts the search for frames.
        Common::runInBackground([reader] { reader->closeReading(); });
        return false;
    }
    m_recording = recording;
    m_conversions = std::make_shared<StoredConversions>(reader);
    describe(*recording);

    CameraManager& cameras = *theApplication->cameraManager();
    cameras.clearReviewCameras();
    if (!recording->cameraData)
        return true;
    for (const auto& stream : *recording->cameraData) {
        const CameraHandle camera = cameras.reviewCamera(cameras.addReviewCamera(stream, reader));
        QObject::connect(camera.get(), &Camera::sigRecordedConversionChanged, camera.get(),
                         [conversions = m_conversions](const auto& stream) { conversions->store(stream); });
    }
    return true;
}

void OpenRecording::close() {
    closeInBackground();
    theApplication->cameraManager()->clearReviewCameras();
}

void OpenRecording::closeInBackground() {
    const auto closed = std::exchange(m_recording, nullptr);
    // Always release the conversions, because they hold the reader, and with it the frames of a recording in
    // memory.
    const auto stored = std::exchange(m_conversions, nullptr);
    if (!closed)
        return;
    if (closed->path.isEmpty()) {
        closed->reader->closeReading();
        return;
    }
    m_closedPath = closed->path;
    m_isClosed = Common::runInBackground([reader = closed->reader, conversions = stored->areStored()] {
                     conversions.wait();
                     reader->closeReading();
                 }).share();
}

// Event markers

std::optional<QString> OpenRecording::addEvent(Common::Timestamp time, const std::optional<QString>& name) {
    if (!m_recording)
        return {};
    QString text = name.value_or("");
    if (!name && theApplication->settings().UseNamedEvents) {
        const std::optional<QString> entry =
            Questions::instance().enterText("Add New Event", "Please enter a name for this event", "");
        if (!entry)
            return {};
        text = *entry;
    }
    // Another recording may have been opened while the question was shown.
    const boost::shared_ptr<RecordingInfo> recording = m_recording;
    if (!recording || recording->events.contains(time))
        return {};
    const std::optional<bool> isStored =
        runWithProgress("Storing the event", [reader = recording->reader, ticks = std::uint64_t(time.ticks()),
                                              text] { return reader->addEventMarker(ticks, text); });
    // The user has canceled, but the marker may still be stored later.
    if (!isStored)
        return {};
    if (!*isStored) {
        showMessage(Common::Log::Warning, "The event marker can't be stored in recording \"" +
                                              recording->name.toStdString() + "\".");
        return {};
    }
    recording->events.emplace(time, text);
    return text;
}

void OpenRecording::removeEvent(Common::Timestamp time) {
    const boost::shared_ptr<RecordingInfo> recording = m_recording;
    if (!recording || !recording->events.contains(time))
        return;
    const std::optional<bool> isRemoved = runWithProgress(
        "Removing the event", [reader = recording->reader, ticks = std::uint64_t(time.ticks())] {
            return reader->removeEventMarker(ticks);
        });
    // The user has canceled, but the marker may still be removed later.
    if (!isRemoved)
        return;
    if (*isRemoved)
        recording->events.erase(time);
    else
        showMessage(Common::Log::Warning, "The event marker can't be removed from recording \"" +
                                              recording->name.toStdString() + "\".");
}

std::optional<QString> OpenRecording::eventName(Common::Timestamp time) const {
    if (!m_recording)
        return {};
    const auto event = m_recording->events.find(time);
    return event == m_recording->events.end() ? std::nullopt : std::optional(event->second);
}

} // namespace Ostrel
