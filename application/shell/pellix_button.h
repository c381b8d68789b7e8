#pragma once

#include <QPushButton>

namespace Ostrel {

/// A large square button that shows an icon only.
class PellixButton : public QPushButton {
public:
    PellixButton(const QString& iconFile, const QString& toolTip, int size, bool checkable);
};

} // namespace Ostrel
