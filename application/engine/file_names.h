#pragma once

#include <QString>
#include <QStringList>

namespace Ostrel {

/// The name as one component of a path: cameras may be called "a/b" or "..".
QString toFileName(const QString& name);
/// The same for several cameras that get their files side by side: a name that an earlier one
/// has taken already, or differs from only in case, gets "_2", "_3", … Long ones are cut.
QStringList uniqueFileNames(const QStringList& names);

} // namespace Ostrel
