#pragma once

#include <QEvent>
#include <QWidget>

namespace Ostrel {

/// Treats a double click on a button as a single click. Install it on buttons whose second click would undo
/// the first one, such as "Start Export", or would remove one more item.
class DoubleClickFilter : public QObject {
public:
    static void install(QWidget* button) { button->installEventFilter(new DoubleClickFilter(button)); }

    bool eventFilter(QObject*, QEvent* event) override {
        return event->type() == QEvent::MouseButtonDblClick;
    }

private:
    using QObject::QObject;
};

} // namespace Ostrel
