#pragma once

#include <QString>
#include <QStringList>

namespace Ostrel {

/// Turns any name into a valid file or folder name, because cameras may be called "a/b" or "..".
QString toFileName(const QString& name);
/// Returns a different file name for each camera, because their files may be in the same folder. If two names
/// are equal or differ only in case, "_2", "_3" and so on is appended. Long names are shortened.
QStringList uniqueFileNames(const QStringList& names);

} // namespace Ostrel
