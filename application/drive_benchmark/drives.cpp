#include "application/drive_benchmark/drives.h"

#include <QDir>
#include <QFileInfo>
#include <QMap>
#include <QStorageInfo>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <memory>
#include <mutex>
#include <thread>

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

/// Of those that answer. Each is asked by a thread of its own: for some it may never return.
QMap<QString, Answer> ask(QStringList paths) {
    struct Answers {
        std::mutex mutex;
        std::condition_variable arrived;
        QMap<QString, Answer> all;
    };
    const auto answers = std::make_shared<Answers>();
    paths.removeDuplicates();
    for (const QString& path : paths)
        std::thread([answers, path] {
            const Answer answer = answerFor(path);
            const std::lock_guard lock(answers->mutex);
            answers->all.insert(path, answer);
            answers->arrived.notify_one();
        }).detach();
    std::unique_lock lock(answers->mutex);
    answers->arrived.wait_for(lock, std::chrono::seconds(1),
                              [&] { return answers->all.size() == paths.size(); });
    return answers->all;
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
    const QMap<QString, Answer> answers = ask(paths + folders);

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
