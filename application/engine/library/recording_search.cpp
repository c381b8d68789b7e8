#include "application/engine/library/recording_search.h"

#include "application/engine/library/recording_files.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

using Clock = std::chrono::steady_clock;

namespace {

constexpr std::chrono::milliseconds betweenLooks(100);
constexpr std::chrono::seconds beforeWarning(5);

RecordingSearch::Recordings describe(const QFileInfoList& files, const RecordingSearch::Reader& reader) {
    RecordingSearch::Recordings found;
    for (const QFileInfo& file : files) {
        FileInfo description;
        description.name = description.key = file.baseName();
        description.size = file.size();
        description.path = file.absoluteFilePath();
        found.push_back(boost::make_shared<RecordingInfo>(description));
        found.back()->reader = reader;
    }
    return found;
}

bool isReady(const auto& future) {
    return future.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

} // namespace

RecordingSearch::Recordings RecordingSearch::recordingsAt(const QString& path, const Reader& reader) {
    const QFileInfo given(path);
    return describe(given.isFile()
                        ? QFileInfoList{given}
                        : QDir(path).entryInfoList({reader->fileNamePattern()}, QDir::Files, QDir::Name),
                    reader);
}

RecordingSearch::RecordingSearch(std::function<void(const Results&)> onLateResults)
    : m_onLateResults(std::move(onLateResults)) {
    m_pollTimer.setInterval(betweenLooks);
    QObject::connect(&m_pollTimer, &QTimer::timeout, [this] {
        const Results late = found({});
        warnOfUnresponsiveDrives();
        if (!late.empty())
            m_onLateResults(late);
    });
}

void RecordingSearch::start(const QString& directory, const Reader& reader) {
    const std::shared_future<void> change = m_changes[QDir::cleanPath(directory)];
    // Keep the running search, unless its results would be wrong or incomplete: it may list files that are
    // just being renamed or deleted, and it ignores everything that was marked as known.
    if (const auto running = m_searches.find(directory);
        running != m_searches.end() && running->second.known.empty() && (!change.valid() || isReady(change)))
        return;
    m_searches[directory] = {directory, Common::runInBackground([directory, change, reader] {
                                 if (change.valid())
                                     change.wait();
                                 return describe(findRecordingFiles(directory, *reader), reader);
                             })};
}

void RecordingSearch::start(const QString& directory, const QString& path, const Reader& reader) {
    m_searches[path] = {directory,
                        Common::runInBackground([path, reader] { return recordingsAt(path, reader); })};
    m_pollTimer.start();
}

bool RecordingSearch::Result::isKnown(QString file) const {
    // Look up the file and the folders that contain it. Comparing it with all entries would be slow, because
    // there may be thousands of them.
    while (!file.isEmpty() && !known.contains(file))
        file.truncate(file.lastIndexOf('/'));
    return !file.isEmpty();
}

void RecordingSearch::markKnown(const QString& path) {
    for (auto& [searched, entry] : m_searches)
        if (searched == entry.directory && isIn(QDir(searched).absolutePath(), path))
            entry.known.insert(path);
}

RecordingSearch::Results RecordingSearch::found(std::chrono::milliseconds timeout) {
    const Clock::time_point end = Clock::now() + timeout;
    Results results;
    // Start at the end. This way, a search for a single recording is handled before the search of the
    // directory that contains it.
    for (auto search = m_searches.end(); search != m_searches.begin();) {
        auto& [searched, entry] = *--search;
        entry.isLate |=
            entry.found.wait_until(entry.isLate ? Clock::now() : end) != std::future_status::ready;
        if (!isReady(entry.found))
            continue;
        if (searched != entry.directory)
            markKnown(searched);
        results.insert(results.begin(), {searched, entry.directory, entry.found.get(), entry.known});
        search = m_searches.erase(search);
    }
    m_searches.empty() ? m_pollTimer.stop() : m_pollTimer.start();
    return results;
}

void RecordingSearch::warnOfUnresponsiveDrives() {
    for (auto& [searched, entry] : m_searches)
        if (Clock::now() > entry.begin + beforeWarning && !std::exchange(entry.isReported, true))
            showMessage(Common::Log::Warning,
                        "The drive of the review directory \"" + entry.directory.toStdString() +
                            "\" doesn't answer. Its recordings are listed when it does.");
}

} // namespace Ostrel
