/*
 * Tests names against a small set of ASCII characters and rejects blank ones.
 */
#include "application/engine/name_check.h"

#include <algorithm>

namespace Ostrel {

bool isValidName(const QString& name) {
    return !name.trimmed().isEmpty() && std::ranges::all_of(name, [](QChar character) {
        // `isLetterOrNumber` alone would also accept letters such as é.
        return character.unicode() < 128 &&
               (character.isLetterOrNumber() || QStringLiteral("_- ").contains(character));
    });
}

} // namespace Ostrel
