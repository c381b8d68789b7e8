#include "application/engine/library/open_recording.h"

#include "application/engine/announce.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/settings.h"

#include <QCoreApplication>
#include <QFileInfo>

#include <future>

namespace Ostrel {

namespace {

/// Takes over what the file tells of its streams and events.
void describe(RecordingInfo& recording) {
    const auto streams = recording.reader->cameraData();
    if (!streams)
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

/// One that was never closed may have to be searched for its frames: the window goes on meanwhile. Empty
/// when the user gives that up.
std::optional<bool> openServingEvents(FileSink& reader, const QString& path) {
    std::future<bool> isOpen =
        std::async(std::launch::async, [&reader, &path] { return reader.openForReading(path); });
    if (isOpen.wait_for(std::chrono::milliseconds(500)) == std::future_status::ready)
        return isOpen.get();
    const auto progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Cancel");
    progress->update("Looking for the frames of \"" + QFileInfo(path).fileName() + "\" ...", 0, 0);
    bool isGivenUp = false;
    while (isOpen.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready) {
        QCoreApplication::processEvents();
        if (progress->isCancelled()) {
            // Its drive may take its time all the same.
            reader.closeReading();
            isGivenUp = true;
        }
    }
    return isGivenUp ? std::nullopt : std::optional(isOpen.get());
}

} // namespace

bool OpenRecording::open(const boost::shared_ptr<RecordingInfo>& recording) {
    if (const auto former = std::exchange(m_recording, nullptr))
        former->reader->closeReading();

    FileSink& reader = *recording->reader;
    const std::string path = recording->path.toStdString();
    // One in memory has none.
    if (!recording->path.isEmpty() && !QFile::exists(recording->path))
        Common::raiseUnlogged("Failed to open recording file.\n\nFile does not exist.");
    if (!reader.supportsReview())
        Common::raiseUnlogged("Can't open recording file:\n\n" + path +
                              "\n\nReview is not supported for this file type.");
    const std::optional<bool> isOpen = openServingEvents(reader, recording->path);
    if (!isOpen)
        return false;
    if (!*isOpen)
        Common::raiseUnlogged("Failed to open recording file \"" + path + "\"");
    m_recording = recording;
    if (recording->start == Common::Timestamp())
        describe(*recording);

    CameraManager& cameras = *theApplication->cameraManager();
    cameras.clearReviewCameras();
    if (recording->cameraData)
        for (const auto& stream : *recording->cameraData)
            cameras.addReviewCamera(stream, recording->reader);
    return true;
}

void OpenRecording::close() {
    if (const auto closed = std::exchange(m_recording, nullptr))
        closed->reader->closeReading();
    theApplication->cameraManager()->clearReviewCameras();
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
    // Another one may be open since the question.
    const boost::shared_ptr<RecordingInfo> recording = m_recording;
    if (!recording || recording->events.contains(time))
        return {};
    if (!recording->reader->addEventMarker(std::uint64_t(time.ticks()), text)) {
        announce(Common::Log::Warning,
                 "The event marker can't be stored in recording \"" + recording->name.toStdString() + "\".");
        return {};
    }
    recording->events.emplace(time, text);
    return text;
}

void OpenRecording::removeEvent(Common::Timestamp time) {
    if (!m_recording || !m_recording->events.contains(time))
        return;
    if (m_recording->reader->removeEventMarker(std::uint64_t(time.ticks())))
        m_recording->events.erase(time);
    else
        announce(Common::Log::Warning, "The event marker can't be removed from recording \"" +
                                           m_recording->name.toStdString() + "\".");
}

std::optional<QString> OpenRecording::eventName(Common::Timestamp time) const {
    if (!m_recording)
        return {};
    const auto event = m_recording->events.find(time);
    return event == m_recording->events.end() ? std::nullopt : std::optional(event->second);
}

} // namespace Ostrel
