#pragma once

#include "application/engine/blocking_work.h"
#include "application/engine/recording_info.h"

#include <QDir>
#include <QSet>
#include <QTimer>

#include <functional>
#include <map>
#include <vector>

namespace Ostrel {

class FileSink;

/// Searches the review directories for recordings in the background, because their drives may be slow or
/// disconnected. Recordings that are found late are reported by a callback, so that they can still be listed.
/// Main thread only.
///
/// Code that renames or deletes the files of recordings must use `changeFiles`, because searches wait for
/// these changes.
class RecordingSearch {
public:
    using Recordings = std::vector<boost::shared_ptr<RecordingInfo>>;
    using Reader = boost::shared_ptr<FileSink>;
    struct Result {
        /// A review directory, or one recording in it.
        QString searched;
        QString directory;
        Recordings recordings;
        /// Files and folders of which the list knows better than a directory's search.
        QSet<QString> known;

        bool isKnown(QString file) const;
    };
    using Results = std::vector<Result>;

    /// The file, or all of the format in the folder. For a thread that may wait.
    static Recordings recordingsAt(const QString& path, const Reader& reader);
    /// The folder may be the file itself.
    static bool isIn(const QString& folder, const QString& file) {
        return (file + '/').startsWith(folder + '/');
    }

    explicit RecordingSearch(std::function<void(const Results&)> onLateResults);

    /// In a review directory.
    void start(const QString& directory, const Reader& reader);
    /// For one recording in it, a file or a folder.
    void start(const QString& directory, const QString& path, const Reader& reader);
    /// What the list is told otherwise. A directory's search that runs may have come there too early.
    void markKnown(const QString& path);
    /// What has been found by then; the rest comes late.
    Results found(std::chrono::milliseconds timeout);

    /// Does something with files below a folder, as `runWithProgress`. What was given up may still happen:
    /// whoever searches the folder then finds what has become of them.
    template <typename Change>
    [[nodiscard]] auto changeFiles(const QString& what, const QString& folder, Change change) {
        const auto end = std::make_shared<std::promise<void>>();
        const auto previousChange =
            std::exchange(m_changes[QDir::cleanPath(folder)], end->get_future().share());
        return runWithProgress(what, [end, previousChange, change] {
            if (previousChange.valid())
                previousChange.wait();
            return change();
        });
    }

private:
    struct Search {
        QString directory;
        std::future<Recordings> found;
        QSet<QString> known = {};
        std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
        /// It was waited for in vain.
        bool isLate = false;
        bool isReported = false;
    };

    void warnOfUnresponsiveDrives();

    const std::function<void(const Results&)> m_onLateResults;
    /// By what is searched.
    std::map<QString, Search> m_searches;
    std::map<QString, std::shared_future<void>> m_changes;
    QTimer m_pollTimer;
};

} // namespace Ostrel
