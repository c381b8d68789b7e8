#pragma once

#include <QString>

namespace Ostrel {

/// Returns true if a camera, group or recording can have this name. Valid names contain only unaccented
/// letters, digits, spaces, underscores and dashes, and not just spaces.
bool isValidName(const QString& name);

} // namespace Ostrel
