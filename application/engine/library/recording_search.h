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
        /// Files and folders that were listed or changed by other code during the search. What the search has
        /// found there may be outdated.
        QSet<QString> known;

        bool isKnown(QString file) const;
    };
    using Results = std::vector<Result>;

    /// Returns the recording in a file, or all recordings of the reader's format in a folder. Waits for the
    /// drive, so it must not be called on the main thread.
    static Recordings recordingsAt(const QString& path, const Reader& reader);
    /// Returns true if `file` is in `folder`, or if both are the same file.
    static bool isIn(const QString& folder, const QString& file) {
        return (file + '/').startsWith(folder + '/');
    }

    explicit RecordingSearch(std::function<void(const Results&)> onLateResults);

    /// Searches a review directory.
    void start(const QString& directory, const Reader& reader);
    /// Searches for one recording in a review directory. `path` is its file or folder.
    void start(const QString& directory, const QString& path, const Reader& reader);
    /// Makes running searches of review directories ignore `path`, a file or folder. Call this if the list
    /// already contains the current state of the recordings there, because such a search may have looked
    /// there too early.
    void markKnown(const QString& path);
    /// Returns the results that are available within `timeout`. The others are passed to the callback later.
    Results found(std::chrono::milliseconds timeout);

    /// Runs `change`, which changes files below `folder`, in the same way as `runWithProgress`. If the user
    /// cancels, the change may still happen later. A search of this folder waits for it, and so finds the
    /// result.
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
        /// True if the result wasn't available in time.
        bool isLate = false;
        bool isReported = false;
    };

    void warnOfUnresponsiveDrives();

    const std::function<void(const Results&)> m_onLateResults;
    /// The keys are the directories, folders or files being searched.
    std::map<QString, Search> m_searches;
    std::map<QString, std::shared_future<void>> m_changes;
    QTimer m_pollTimer;
};

} // namespace Ostrel
