#include "application/engine/recording/finished_recording.h"

#include "application/engine/library/recording_search.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/name_check.h"
#include "application/engine/questions.h"
#include "application/engine/recording/memory_file_sink.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>

#include <algorithm>

namespace Ostrel {

namespace {

/// Returns an empty string if the recording keeps its name.
QString askForName(const QString& name) {
    const std::optional<QString> entry = Questions::instance().enterText(
        "Rename Recording", "Please enter a new base name for the recording(s)", name);
    // Remove spaces at the end of the name, because other systems can't read such file names.
    if (!entry || entry->trimmed() == name)
        return {};
    if (isValidName(*entry))
        return entry->trimmed();
    showMessage(Common::Log::Warning,
                Common::text("Failed to rename file \"", name.toStdString(),
                             "\". Invalid name entered. Recording names must only contain numbers, letters, "
                             "spaces, underscores, or dashes."),
                renameTopic);
    return {};
}

/// One format's part of the recording, with its folder.
struct Part {
    boost::shared_ptr<Record> record;
    QString path;
};

bool isComplete(const Part& part) {
    return !part.record->hasFailed() && !part.record->isIncomplete();
}

/// Updates the list of recordings once the drive responds. This is also needed for files that no longer
/// exist, because a search may have listed them during the recording.
void listLater(FileSink& recorder, const QString& path) {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    if (recorder.supportsReview())
        recordings.addWhenDriveResponds(path, recordings.readerFor(recorder.settings()),
                                        recorder.settings().destination);
}

/// Returns false if the user doesn't wait for a drive. The names of the files are unknown in that case.
bool rename(std::vector<Part>& parts, const QString& name) {
    // All formats with the same destination are in one folder. The first format that is renamed also renames
    // this folder, and so moves the files that can't be renamed. These must come last.
    std::stable_partition(parts.begin(), parts.end(),
                          [](const Part& part) { return !part.record->sink()->oneFramePerFile(); });
    RecordingSearch& search = theApplication->recordingsManager()->search();
    for (Part& part : parts) {
        const QString destination = part.record->sink()->settings().destination;
        const auto path = search.changeFiles("Renaming the recording", destination, [part, name] {
            FileSink& recorder = *part.record->sink();
            if (!recorder.oneFramePerFile() || !QFileInfo::exists(part.path))
                return recorder.rename(name);
            showMessage(Common::Log::Warning,
                        "Cannot rename recording formats that create one file per frame.");
            return part.path;
        });
        if (!path)
            return false;
        if (*path != part.path)
            listLater(*part.record->sink(), part.path);
        part.path = *path;
    }
    return true;
}

template <typename Action>
void attempt(const Action& action) {
    try {
        action();
    } catch (...) {
        showMessage(Common::Log::Error, Common::currentExceptionText());
    }
}

} // namespace

boost::shared_ptr<Record> keptInMemory(const Records& records) {
    boost::shared_ptr<Record> kept;
    for (const auto& record : records) {
        // If one format can't store a camera's images, another one may have written them.
        const bool isElsewhere =
            record->failedToBegin() && std::any_of(records.begin(), records.end(), [](const auto& other) {
                return !other->hasFailed() && !other->keepsFrames();
            });
        // The records contain the same frames, but some may have removed more of them to free memory. Keep
        // the one with the most frames.
        if (record->keepsFrames() && !isElsewhere && (!kept || record->queuedFrames() > kept->queuedFrames()))
            kept = record;
    }
    return kept;
}

RegisteredRecording registerRecording(const Records& records, bool isLast,
                                      const std::set<boost::shared_ptr<Record>>& abandoned) {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    std::vector<Part> parts;
    for (const auto& record : records)
        if (!record->isEmpty())
            parts.push_back({record, record->recordingPath()});
        else
            listLater(*record->sink(), record->recordingPath());
    const boost::shared_ptr<Record> kept = keptInMemory(records);
    // If a format has failed, its error was already shown. Its files may be on a disconnected drive, so it is
    // unknown whether the recording is empty.
    const bool areComplete = std::ranges::none_of(
        records, [](const auto& record) { return record->hasFailed() || record->isIncomplete(); });
    if (isLast && parts.empty() && !kept && !records.empty() && areComplete)
        showMessage(Common::Log::Warning, "Nothing has been recorded.");
    if (kept && (kept->hasFailed() || kept->isIncomplete()))
        showMessage(Common::Log::Warning, "The recording's frames stay in memory.");
    const bool isStillWritten = std::ranges::any_of(parts, [&](const Part& part) {
        return std::ranges::any_of(abandoned, [&](const auto& other) {
            return QFileInfo(other->recordingPath()).path() == QFileInfo(part.path).path();
        });
    });
    if (isLast && !parts.empty() && !isStillWritten && theApplication->settings().UseNamedRecordings) {
        const QString name = askForName(parts.front().record->sink()->defaultRecordingName());
        if (!name.isEmpty() && !rename(parts, name)) {
            // The files are listed once the drive responds.
            parts.clear();
            recordings.loadRecordings({});
        }
    }
    RegisteredRecording result{parts.empty() ? QString() : QFileInfo(parts.front().path).path(),
                               kept != nullptr};
    // If several parts have the same name, only the first one is listed, so start with the complete ones.
    std::stable_partition(parts.begin(), parts.end(), isComplete);
    bool isFirst = true;
    for (const Part& part : parts)
        attempt([&] {
            FileSink& recorder = *part.record->sink();
            if (!recorder.supportsReview())
                return;
            const bool isCopy = !std::exchange(isFirst, false);
            const bool isOpened = !isCopy && !kept && !part.record->isIncomplete();
            if (isLast)
                recordings.addRecording(part.path, recordings.readerFor(recorder.settings()), isOpened,
                                        recordings.reviewDirectoryIndex(recorder.settings().destination),
                                        isCopy);
            // Also update the complete copies, because a search may have listed any of them during the
            // recording.
            else if (!isCopy || isComplete(part))
                listLater(recorder, part.path);
            result.canBeReviewed = true;
        });
    if (kept)
        attempt([&] {
            recordings.addMemoryRecording(boost::make_shared<MemoryFileSink>(kept), kept->startTime(),
                                          isLast);
        });
    return result;
}

void cleanUpRecording(const Records& records) {
    std::set<QString> recordingFolders;
    for (const auto& record : records)
        // A format without any files has already removed its folder.
        if (const QString path = record->recordingPath(); !path.isEmpty() && QFileInfo::exists(path))
            recordingFolders.insert(QFileInfo(path).path());
    for (const QString& path : recordingFolders) {
        if (!Questions::instance().ask(QCoreApplication::applicationName(),
                                       "The recording failed to properly start.  Would you like to delete "
                                       "any files found in the directory '" +
                                           path + "'?",
                                       false))
            continue;
        for (const auto& record : records) {
            QDir files(record->recordingPath());
            if (QFileInfo(files.path()).path() != path)
                continue;
            for (const QString& file : files.entryList({record->sink()->fileNamePattern()}, QDir::Files))
                files.remove(file);
        }
        // `rmdir` only removes folders that are empty now.
        const QDir folder(path);
        for (const QString& format : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            folder.rmdir(format);
        QDir().rmdir(path);
    }
}

} // namespace Ostrel
