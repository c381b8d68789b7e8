#include "application/drive_benchmark/drives.h"

#include "common/system/ask_in_background.h"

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

struct Answer {
    QStorageInfo drive;
    bool isFolder = false;
};

/// Qt's list asks each drive at once.
QStringList mountPoints() {
    QStringList paths{"/"};
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> mounts(setmntent("/proc/self/mounts", "re"),
                                                                 endmntent);
    mntent mount;
    char line[4096];
    while (mounts && getmntent_r(mounts.get(), &mount, line, sizeof(line)))
        paths += QFile::decodeName(mount.mnt_dir);
    return paths;
}

Answer answerFor(const QString& path) {
    QString existing = path;
    while (!QFileInfo::exists(existing))
        existing = QFileInfo(existing).path();
    return {QStorageInfo(existing), QFileInfo(path).isDir()};
}

/// Of those that answer.
std::map<QString, Answer> ask(const QStringList& paths) {
    std::map<QString, std::future<Answer>> asked;
    for (const QString& path : paths)
        if (!asked.count(path))
            asked[path] = Common::askInBackground([path] { return answerFor(path); });
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    std::map<QString, Answer> answers;
    for (auto& [path, answer] : asked)
        if (answer.wait_until(end) == std::future_status::ready)
            answers[path] = answer.get();
    return answers;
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
    std::map<QString, Answer> answers = ask(paths + folders);

    QVector<Drive> found;
    QList<QByteArray> devices;
    for (const QString& path : paths) {
        const QStorageInfo drive = answers[path].drive;
        if (!takesRecordings(drive) || devices.contains(drive.device()))
            continue;
        devices += drive.device();
        const auto hasFolder = [&](const QString& folder) {
            return answers[folder].isFolder && answers[folder].drive.device() == drive.device();
        };
        const auto folder = std::find_if(folders.begin(), folders.end(), hasFolder);
        found += Drive{drive.rootPath(), folder == folders.end() ? drive.rootPath() : *folder,
                       answers[recordings].drive.device() == drive.device()};
    }
    return found;
}

} // namespace Ostrel
