#pragma once

#include <QIcon>

namespace Ostrel {

/// Returns one of the program's icons by its file name in `:/images/icons/`. Each file is read only once,
/// because every camera has a dozen icons.
QIcon loadIcon(const QString& file);

} // namespace Ostrel
