#include "application/shell/bottom_pane_banner.h"

#include "application/shell/video_window.h"

#include <QMouseEvent>
#include <QPainter>

namespace Ostrel {

BottomPaneBanner::BottomPaneBanner(VideoWindow* window) : m_window(window) {
    setFixedHeight(30);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setToolTip("Click to show Pellix tools");
}

void BottomPaneBanner::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && event->modifiers() == Qt::NoModifier)
        m_window->setBottomPaneVisible(true);
}

void BottomPaneBanner::paintEvent(QPaintEvent*) {
    QPainter(this).drawText(rect(), Qt::AlignCenter, "Pellix Tools");
}

} // namespace Ostrel
