#pragma once

#include "application/engine/application.h"
#include "application/engine/library/recordings_manager.h"

#include <vector>

namespace Ostrel {

/// The review directories: the folders that are searched for recordings, according to the settings.
class ReviewFolders {
public:
    struct Changes {
        /// By their indices.
        std::vector<int> removed;
        std::vector<QString> added;
    };
    /// A folder that stays keeps its index.
    Changes update(const Application::Settings& settings);

    const RecordingsManager::ReviewDirectories& all() const { return m_folders; }
    /// -1: it is none.
    int indexOf(const QString& path) const;
    /// Empty when there is none.
    QString pathOf(int index) const;
    /// And for nothing else.
    bool isForExports(int index) const;
    /// The innermost one that holds the file; empty when none does.
    QString pathAround(const QString& file) const;

private:
    RecordingsManager::ReviewDirectories m_folders;
    int m_nextIndex = 0;
};

} // namespace Ostrel
