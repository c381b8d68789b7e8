#pragma once

#include <QString>
#include <QVector>

namespace Ostrel {

/// A drive that recordings can go to.
struct Drive {
    /// Where it is mounted.
    QString path;
    /// One on it that the user may write to: that of the recordings or the user's own, if they
    /// lie there.
    QString folder;
    bool hasRecordings = false;
};

/// Each once, "/" among them. The folder of the recordings needn't be there yet. Takes up to a
/// second: a network drive that is gone gives no answer, and is left out.
QVector<Drive> drives(const QString& recordingsFolder);

} // namespace Ostrel
