/*
 * Builds the list of drives that can hold recordings. It reads the mount points from the system's
 * mount table, queries each path in the background under one shared deadline, then filters out
 * unsuitable drives and repeated devices. The recordings folder and the home folder are queried
 * together with the mount points, so that they can be matched to a drive by its device.
 */
#include "application/drive_benchmark/drives.h"

#include "common/system/run_in_background.h"

#include <QDir>
#include <QFileInfo>
#include <QStorageInfo>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <future>
#include <map>
#include <memory>

#include <mntent.h>

namespace Ostrel {

namespace {

struct PathInfo {
    QStorageInfo drive;
    bool isFolder = false;
};

/// Returns the mount points without accessing the drives. Qt's own list would query each drive.
QStringList mountPoints() {
    QStringList paths{"/"};
    // If the table can't be opened, this is null: the loop below is skipped and only "/" is
    // returned.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> mounts(setmntent("/proc/self/mounts", "re"),
                                                                 endmntent);
    mntent mount;
    char line[4096];
    while (mounts && getmntent_r(mounts.get(), &mount, line, sizeof(line)))
        paths += QFile::decodeName(mount.mnt_dir);
    return paths;
}

PathInfo queryPath(const QString& path) {
    QString existing = path;
    // The folder may not exist yet, so its drive is taken to be that of the nearest existing
    // parent.
    while (!QFileInfo::exists(existing))
        existing = QFileInfo(existing).path();
    return {QStorageInfo(existing), QFileInfo(path).isDir()};
}

/// Returns the information for all paths whose drives respond within a second.
std::map<QString, PathInfo> queryPaths(const QStringList& paths) {
    std::map<QString, std::future<PathInfo>> queries;
    for (const QString& path : paths)
        if (!queries.count(path))
            queries[path] = Common::runInBackground([path] { return queryPath(path); });
    // One deadline for all queries keeps the total wait at about a second, however many drives
    // hang.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    std::map<QString, PathInfo> infos;
    for (auto& [path, query] : queries)
        if (query.wait_until(end) == std::future_status::ready)
            infos[path] = query.get();
    return infos;
}

bool takesRecordings(const QStorageInfo& drive) {
    static const QList<QByteArray> inMemory{"tmpfs", "devtmpfs", "ramfs"};
    return drive.isRoot() || (drive.isValid() && drive.isReady() && !drive.isReadOnly() &&
                              drive.bytesTotal() > 0 && !inMemory.contains(drive.fileSystemType()));
}

} // namespace

QVector<Drive> drives(const QString& recordingsFolder) {
    const QString recordings = QDir::cleanPath(QDir().absoluteFilePath(recordingsFolder));
    const QStringList paths = mountPoints(), folders{recordings, QDir::homePath()};
    std::map<QString, PathInfo> infos = queryPaths(paths + folders);

    QVector<Drive> found;
    QList<QByteArray> devices;
    for (const QString& path : paths) {
        // A path without an answer gets a default entry here, whose invalid drive is then
        // rejected.
        const QStorageInfo drive = infos[path].drive;
        if (!takesRecordings(drive) || devices.contains(drive.device()))
            continue;
        devices += drive.device();
        const auto hasFolder = [&](const QString& folder) {
            return infos[folder].isFolder && infos[folder].drive.device() == drive.device();
        };
        const auto folder = std::find_if(folders.begin(), folders.end(), hasFolder);
        // A recordings folder that doesn't exist yet still marks its drive, but the benchmark then
        // uses the home folder or the mount point.
        found += Drive{drive.rootPath(), folder == folders.end() ? drive.rootPath() : *folder,
                       infos[recordings].drive.device() == drive.device()};
    }
    return found;
}

} // namespace Ostrel
