#pragma once

#include <QString>

namespace Ostrel {

/// Whether a camera, a group or a recording can have this name: letters without accents, digits,
/// spaces, underscores and dashes, and not spaces alone.
bool isValidName(const QString& name);

/// Of a camera's name: with the recording's it makes those of files, which may have 255 characters.
constexpr int longestName = 100;

} // namespace Ostrel
