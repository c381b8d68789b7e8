#pragma once

#include <QString>
#include <QStringList>

namespace Ostrel {

/// Where the drives are mounted that recordings can go to: each once, "/" among them.
QStringList drives();
/// The one of them that has the folder, which needn't be there yet.
QString driveOf(const QString& folder);
/// A folder of the drive that the user may write to: that of the recordings or the user's own,
/// if they lie there.
QString folderToTest(const QString& drive, const QString& recordings);

} // namespace Ostrel
