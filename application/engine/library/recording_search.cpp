#include "application/engine/library/recording_search.h"

#include "application/engine/announce.h"
#include "application/engine/library/recording_files.h"
#include "application/engine/recording/file_sink.h"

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

bool isReady(const auto& answer) {
    return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

} // namespace

RecordingSearch::Recordings RecordingSearch::look(const QString& path, const Reader& reader) {
    const QFileInfo given(path);
    return describe(given.isFile()
                        ? QFileInfoList{given}
                        : QDir(path).entryInfoList({reader->fileNamePattern()}, QDir::Files, QDir::Name),
                    reader);
}

RecordingSearch::RecordingSearch(std::function<void(const Results&)> listLate)
    : m_listLate(std::move(listLate)) {
    m_awaitsLate.setInterval(betweenLooks);
    QObject::connect(&m_awaitsLate, &QTimer::timeout, [this] {
        const Results late = found({});
        warnOfSilentDrives();
        if (!late.empty())
            m_listLate(late);
    });
}

void RecordingSearch::begin(const QString& directory, const Reader& reader) {
    const std::shared_future<void> change = m_changes[QDir::cleanPath(directory)];
    // One that runs already would list what is about to go, and leave out what is known.
    if (const auto running = m_searches.find(directory);
        running != m_searches.end() && running->second.known.empty() && (!change.valid() || isReady(change)))
        return;
    m_searches[directory] = {directory, Common::askInBackground([directory, change, reader] {
                                 if (change.valid())
                                     change.wait();
                                 return describe(findRecordingFiles(directory, *reader), reader);
                             })};
}

void RecordingSearch::begin(const QString& directory, const QString& path, const Reader& reader) {
    m_searches[path] = {directory, Common::askInBackground([path, reader] { return look(path, reader); })};
    m_awaitsLate.start();
}

bool RecordingSearch::Result::isKnown(QString file) const {
    // There may be thousands of files, and of what is known.
    while (!file.isEmpty() && !known.contains(file))
        file.truncate(file.lastIndexOf('/'));
    return !file.isEmpty();
}

void RecordingSearch::know(const QString& path) {
    for (auto& [searched, asked] : m_searches)
        if (searched == asked.directory && isIn(QDir(searched).absolutePath(), path))
            asked.known.insert(path);
}

RecordingSearch::Results RecordingSearch::found(std::chrono::milliseconds patience) {
    const Clock::time_point end = Clock::now() + patience;
    Results results;
    // From the end: what was looked for by itself comes before the directory around it.
    for (auto search = m_searches.end(); search != m_searches.begin();) {
        auto& [searched, asked] = *--search;
        asked.isLate |=
            asked.found.wait_until(asked.isLate ? Clock::now() : end) != std::future_status::ready;
        if (!isReady(asked.found))
            continue;
        if (searched != asked.directory)
            know(searched);
        results.insert(results.begin(), {searched, asked.directory, asked.found.get(), asked.known});
        search = m_searches.erase(search);
    }
    m_searches.empty() ? m_awaitsLate.stop() : m_awaitsLate.start();
    return results;
}

void RecordingSearch::warnOfSilentDrives() {
    for (auto& [searched, asked] : m_searches)
        if (Clock::now() > asked.begin + beforeWarning && !std::exchange(asked.isTold, true))
            announce(Common::Log::Warning, "The drive of the review directory \"" +
                                               asked.directory.toStdString() +
                                               "\" doesn't answer. Its recordings are listed when it does.");
}

} // namespace Ostrel
