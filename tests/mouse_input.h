#pragma once

#include <QTest>
#include <QWheelEvent>
#include <QWidget>
#include <QWindow>

/// Mouse input that users make by accident

/// Clicks twice at the same position, as fast as in a double click. The first click may move something else
/// to that position.
inline void doubleClick(const QWidget& target) {
    QWidget* const window = target.window();
    QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {},
                       target.mapTo(window, target.rect().center()));
}

/// Returns false if the control ignores the mouse wheel, so that the page that contains it can scroll.
inline bool takesWheel(QWidget& control) {
    QWheelEvent event({5, 5}, control.mapToGlobal({5, 5}), {}, {0, 120}, Qt::NoButton, Qt::NoModifier,
                      Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&control, &event);
    return event.isAccepted();
}
