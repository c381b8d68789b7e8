#pragma once

#include <QEvent>
#include <QWidget>

namespace CommonQt {

/// Keeps the mouse wheel from changing a control: it scrolls the page that the control stands on, also
/// behind somebody who has just typed a number there.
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
