#pragma once

#include <QFrame>

namespace Ostrel {

/// What the left, right and bottom panes of a video window have in common: their frame.
class WindowPane : public QFrame {
    Q_OBJECT

public:
    WindowPane();
};

} // namespace Ostrel
