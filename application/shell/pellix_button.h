#pragma once

#include <QPushButton>

namespace Ostrel {

/// A large square button that only shows an icon.
class PellixButton : public QPushButton {
public:
    PellixButton(const QString& iconFile, const QString& toolTip, int size, bool checkable);
};

} // namespace Ostrel
