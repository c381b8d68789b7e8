#include "application/drive_benchmark/drives.h"

#include <QDir>
#include <QFileInfo>
#include <QStorageInfo>

#include <algorithm>

namespace Ostrel {

namespace {

bool takesRecordings(const QStorageInfo& drive) {
    static const QList<QByteArray> inMemory{"tmpfs", "devtmpfs", "ramfs"};
    return drive.isRoot() || (drive.isValid() && drive.isReady() && !drive.isReadOnly() &&
                              drive.bytesTotal() > 0 && !inMemory.contains(drive.fileSystemType()));
}

QList<QStorageInfo> storages() {
    QList<QStorageInfo> found{QStorageInfo::root()};
    for (const QStorageInfo& drive : QStorageInfo::mountedVolumes()) {
        const auto isSame = [&](const QStorageInfo& other) { return other.device() == drive.device(); };
        if (takesRecordings(drive) && std::none_of(found.begin(), found.end(), isSame))
            found += drive;
    }
    return found;
}

} // namespace

QStringList drives() {
    QStringList paths;
    for (const QStorageInfo& drive : storages())
        paths += drive.rootPath();
    return paths;
}

QString driveOf(const QString& folder) {
    QString existing = QDir::cleanPath(QDir().absoluteFilePath(folder));
    while (!QFileInfo::exists(existing))
        existing = QFileInfo(existing).path();
    const QByteArray device = QStorageInfo(existing).device();
    for (const QStorageInfo& drive : storages())
        if (drive.device() == device)
            return drive.rootPath();
    return "/";
}

QString folderToTest(const QString& drive, const QString& recordings) {
    for (const QString& folder : {recordings, QDir::homePath()})
        if (!folder.isEmpty() && QFileInfo(folder).isDir() && driveOf(folder) == drive)
            return folder;
    return drive;
}

} // namespace Ostrel
