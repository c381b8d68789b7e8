#include "application/engine/name_check.h"

#include <algorithm>

namespace Ostrel {

bool hasOnlyNameCharacters(const QString& name) {
    return std::ranges::all_of(name, [](QChar character) {
        return character.unicode() < 128 &&
               (character.isLetterOrNumber() || QStringLiteral("_- ").contains(character));
    });
}

} // namespace Ostrel
