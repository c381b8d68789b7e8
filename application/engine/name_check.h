#pragma once

#include <QString>

namespace Ostrel {

/// Whether the name of a camera or a group has only letters without accents, digits, spaces,
/// underscores and dashes.
bool hasOnlyNameCharacters(const QString& name);

} // namespace Ostrel
