#pragma once

#include <QTest>
#include <QWheelEvent>
#include <QWidget>
#include <QWindow>

/// What hands do in passing.

/// Two clicks at one place, as fast as a double click has them: the first may bring something else there.
inline void doubleClick(const QWidget& target) {
    QWidget* const window = target.window();
    QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {},
                       target.mapTo(window, target.rect().center()));
}

/// False when the control leaves the wheel to the page that it stands on.
inline bool takesWheel(QWidget& control) {
    QWheelEvent event({5, 5}, control.mapToGlobal({5, 5}), {}, {0, 120}, Qt::NoButton, Qt::NoModifier,
                      Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&control, &event);
    return event.isAccepted();
}
