#pragma once

#include <QEvent>
#include <QWidget>

namespace CommonQt {

/// Keeps the mouse wheel from changing a control. Install it on every control of a page that scrolls. The
/// wheel then always scrolls the page, instead of changing a control that passes under the mouse or one that
/// the user has just typed into.
class WheelFilter : public QObject {
public:
    static void install(QWidget* control) {
        control->setFocusPolicy(Qt::StrongFocus);
        control->installEventFilter(new WheelFilter(control));
    }

    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Wheel)
            return false;
        event->ignore();
        return true;
    }

private:
    using QObject::QObject;
};

} // namespace CommonQt
