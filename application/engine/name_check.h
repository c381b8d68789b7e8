#pragma once

#include <QString>

namespace Ostrel {

/// Whether a camera, a group or a recording can have this name: letters without accents, digits,
/// spaces, underscores and dashes, and not spaces alone.
bool isValidName(const QString& name);

} // namespace Ostrel
