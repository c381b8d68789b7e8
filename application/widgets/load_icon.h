#pragma once

#include <QIcon>

namespace Ostrel {

/// One of the program's pictures, by its name in `:/images/icons/`. Each file is read once: every camera
/// has a dozen of them.
QIcon loadIcon(const QString& file);

} // namespace Ostrel
