#pragma once

#include "application/engine/application.h"
#include "application/engine/library/recordings_manager.h"

#include <vector>

namespace Ostrel {

/// The review directories: the folders that are searched for recordings, according to the settings.
class ReviewFolders {
public:
    struct Changes {
        /// Indices of the removed directories.
        std::vector<int> removed;
        std::vector<QString> added;
    };
    /// Applies the settings and returns what has changed. Directories that stay keep their index.
    Changes update(const Application::Settings& settings);

    const RecordingsManager::ReviewDirectories& all() const { return m_folders; }
    /// Returns -1 if `path` isn't a review directory.
    int indexOf(const QString& path) const;
    /// Returns an empty string if there is no such directory.
    QString pathOf(int index) const;
    /// Returns true if this directory is used only for exports.
    bool isForExports(int index) const;
    /// Returns the innermost review directory that contains the file, or an empty string if there is none.
    QString pathAround(const QString& file) const;

private:
    RecordingsManager::ReviewDirectories m_folders;
    int m_nextIndex = 0;
};

} // namespace Ostrel
