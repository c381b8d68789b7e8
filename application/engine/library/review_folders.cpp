/*
 * Keeps the folders to search in one map, keyed by path, in which each folder has a numeric index
 * that stays the same across updates. `update` builds a new map from the settings, compares it
 * with `m_folders` to find what was removed or added, and then replaces it. The lookups read that
 * map, so they answer according to the last call of `update`.
 */
#include "application/engine/library/review_folders.h"

#include "application/engine/settings.h"

#include <QDir>

#include <algorithm>

namespace Ostrel {

ReviewFolders::Changes ReviewFolders::update(const Application::Settings& settings) {
    RecordingsManager::ReviewDirectories folders;
    std::vector<QString> order;
    // A path that is added for several reasons gets a single entry. If recordings and exports both
    // go to `D:/Rec`, it appears once in `order`, and its `kinds` hold both.
    const auto add = [&](RecordingsManager::DirectoryKind kind, const QString& path) {
        if (path.isEmpty())
            return;
        const auto [entry, isNew] = folders.try_emplace(path);
        if (isNew)
            order.push_back(path);
        if (!entry->second.kinds.contains(kind))
            entry->second.kinds += kind;
    };
    // The folder of a new recording format is searched unless the user disables it.
    for (const FileSink::Settings& format : settings.Record.FileSinkSettings)
        if (settings.Review.RecordDirs.value(format.destination, true))
            add(RecordingsManager::RecordDirectory, format.destination);
    if (settings.Review.ExportDirEnable)
        add(RecordingsManager::ExportDirectory, settings.Export.Folder.isEmpty()
                                                    ? Application::directory(Application::Export)
                                                    : settings.Export.Folder);
    const QMap<QString, bool>& userFolders = settings.Review.UserReviewDirs;
    for (auto folder = userFolders.begin(); folder != userFolders.end(); ++folder)
        if (folder.value())
            add(RecordingsManager::UserDirectory, folder.key());

    // This must happen before `m_folders` is replaced, because the indices of removed folders are
    // found only there.
    Changes changes;
    for (const auto& [path, folder] : m_folders)
        if (!folders.contains(path))
            changes.removed.push_back(folder.index);
    for (const QString& path : order) {
        const auto known = m_folders.find(path);
        // `m_nextIndex` only grows, so an index is not given to a second folder. If the folder
        // with index 1 of 0 and 1 is removed and added again later, it gets 2.
        folders[path].index = known != m_folders.end() ? known->second.index : m_nextIndex++;
        if (known == m_folders.end())
            changes.added.push_back(path);
    }
    m_folders = std::move(folders);
    return changes;
}

int ReviewFolders::indexOf(const QString& path) const {
    const auto folder = m_folders.find(path);
    return folder == m_folders.end() ? -1 : folder->second.index;
}

QString ReviewFolders::pathOf(int index) const {
    const auto folder =
        std::ranges::find(m_folders, index, [](const auto& entry) { return entry.second.index; });
    return folder == m_folders.end() ? QString() : folder->first;
}

bool ReviewFolders::isForExports(int index) const {
    const auto folder = m_folders.find(pathOf(index));
    // The comparison is with the whole list, so a folder that also receives recordings or was
    // added by the user doesn't count. An unknown index leads to an empty path, which `update`
    // doesn't store, and so to false.
    return folder != m_folders.end() &&
           folder->second.kinds == QVector<int>{RecordingsManager::ExportDirectory};
}

QString ReviewFolders::pathAround(const QString& file) const {
    QString innermost;
    for (const auto& [path, folder] : m_folders) {
        const QString absolute = QDir(path).absolutePath();
        // The slash keeps `D:/Rec` from matching `D:/Rec2/a`. Of two folders that both contain the
        // file, the longer path is the inner one.
        if (file.startsWith(absolute + '/') && absolute.size() > innermost.size())
            innermost = absolute;
    }
    return innermost;
}

} // namespace Ostrel
