/*
 * Paints a strip of fixed thickness that stretches along its orientation, and calls the callback
 * on a plain left click. The text is laid out the same way for both orientations: for a vertical
 * strip the painter is rotated, so that the code still works on a horizontal rectangle.
 */
#include "application/shell/pane_banner.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>

namespace Ostrel {

PaneBanner::PaneBanner(Qt::Orientation orientation, const QString& name, const QString& toolTip,
                       std::function<void()> showPane)
    : m_orientation(orientation), m_name(name), m_showPane(std::move(showPane)) {
    constexpr int thickness = 30;
    if (orientation == Qt::Vertical) {
        setFixedWidth(thickness);
        setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    } else {
        setFixedHeight(thickness);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    }
    setToolTip(toolTip);
}

void PaneBanner::mousePressEvent(QMouseEvent* event) {
    // Clicks with a modifier key held do nothing. The callback must not be empty, because calling
    // an empty std::function throws.
    if (event->button() == Qt::LeftButton && event->modifiers() == Qt::NoModifier)
        m_showPane();
}

void PaneBanner::paintEvent(QPaintEvent*) {
    const bool isVertical = m_orientation == Qt::Vertical;
    QPainter painter(this);
    QLinearGradient gradient(0, 0, width(), height());
    gradient.setColorAt(isVertical ? 0 : 1, Qt::white);
    gradient.setColorAt(isVertical ? 1 : 0, Qt::darkGray);
    painter.fillRect(rect(), gradient);
    // The outline is drawn one pixel beyond the rectangle's width and height, so without this its
    // right and bottom edges would be cut off.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));

    QFont font = QApplication::font();
    font.setPointSize(20);
    font.setItalic(true);
    painter.setFont(font);
    QRect strip(QPoint(), isVertical ? size().transposed() : size());
    if (isVertical) {
        // Moves the origin to the bottom left corner and lets x run upward. A banner of 30 x 400
        // is then drawn as a strip of 400 x 30, of which the margins leave 360 for the text.
        painter.translate(0, height());
        painter.rotate(-90);
    }
    strip.adjust(20, 0, -20, 0);
    painter.drawText(strip, Qt::AlignCenter,
                     QFontMetrics(font).elidedText(m_name, Qt::ElideRight, strip.width()));
}

} // namespace Ostrel
