#pragma once

#include <QEvent>
#include <QWidget>

namespace CommonQt {

/// Keeps the mouse wheel from changing a control that hasn't the focus: it scrolls the page that
/// the control stands on.
class WheelFilter : public QObject {
public:
    static void install(QWidget* control) {
        control->setFocusPolicy(Qt::StrongFocus);
        control->installEventFilter(new WheelFilter(control));
    }

    bool eventFilter(QObject* control, QEvent* event) override {
        if (event->type() != QEvent::Wheel || static_cast<QWidget*>(control)->hasFocus())
            return false;
        event->ignore();
        return true;
    }

private:
    using QObject::QObject;
};

} // namespace CommonQt
