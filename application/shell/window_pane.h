#pragma once

#include <QFrame>

namespace Ostrel {

/// The base class of a video window's left, right and bottom panes, which defines their frame.
class WindowPane : public QFrame {
    Q_OBJECT

public:
    WindowPane();
};

} // namespace Ostrel
