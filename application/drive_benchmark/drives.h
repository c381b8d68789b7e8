#pragma once

#include <QString>
#include <QVector>

namespace Ostrel {

/// A drive on which recordings can be stored.
struct Drive {
    /// Where the drive is mounted.
    QString path;
    /// Where the benchmark writes its file. This is the recordings folder or the user's home folder if one of
    /// them is on this drive, because the user may not be allowed to write to the mount point. Otherwise, it
    /// is the mount point.
    QString folder;
    bool hasRecordings = false;
};

/// Returns the drives, each of them once, always including "/". `recordingsFolder` doesn't have to exist yet.
/// This takes up to a second: drives that don't respond by then, such as unreachable network drives, are left
/// out of the list.
QVector<Drive> drives(const QString& recordingsFolder);

} // namespace Ostrel
