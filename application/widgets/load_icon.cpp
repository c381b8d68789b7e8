#include "application/widgets/load_icon.h"

#include <QHash>

namespace Ostrel {

QIcon loadIcon(const QString& file) {
    // Never destroyed: this would need the application object, which is destroyed first.
    static auto& icons = *new QHash<QString, QIcon>;
    auto found = icons.find(file);
    if (found == icons.end())
        found = icons.insert(file, QIcon(":/images/icons/" + file));
    return *found;
}

} // namespace Ostrel
