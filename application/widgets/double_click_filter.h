#pragma once

#include <QEvent>
#include <QWidget>

namespace Ostrel {

/// Makes one click of a double click, for a button whose second click would undo the first or remove more.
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
