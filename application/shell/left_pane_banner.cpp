#include "application/shell/left_pane_banner.h"

#include "application/shell/video_window.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>

namespace Ostrel {

LeftPaneBanner::LeftPaneBanner(VideoWindow* window) : m_window(window) {
    setFixedWidth(30);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    setToolTip("Click to show cameras and groups");
}

void LeftPaneBanner::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && event->modifiers() == Qt::NoModifier)
        m_window->setLeftPaneVisible(true);
}

void LeftPaneBanner::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    QLinearGradient gradient(0, 0, width(), height());
    gradient.setColorAt(0, Qt::white);
    gradient.setColorAt(1, Qt::darkGray);
    painter.fillRect(rect(), gradient);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));

    // Upward, in the middle of the banner.
    QFont font = QApplication::font();
    font.setPointSize(20);
    font.setItalic(true);
    painter.setFont(font);
    const QFontMetrics metrics(font);
    const QString text = metrics.elidedText("Cameras and Groups", Qt::ElideRight, height() - 40);
    painter.translate(0.8 * width(), height());
    painter.rotate(-90);
    painter.drawText(std::max(0, (height() - metrics.horizontalAdvance(text)) / 2), 0, text);
}

} // namespace Ostrel
