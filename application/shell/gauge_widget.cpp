/*
 * Paints a half-circle gauge with a red needle for the value and a gray one for the limit. The
 * setters only store their argument and request a repaint, so several changes can share one
 * paintEvent(). The dial's size is computed from the widget's size on each repaint.
 */
#include "application/shell/gauge_widget.h"

#include <QPainter>

#include <cmath>

namespace Ostrel {

// The value starts at the minimum, so the needle points to the left until setValue() is called.
GaugeWidget::GaugeWidget(int height, const QString& title, double minimum, double maximum, double limit,
                         const QString& unit)
    : m_height(height),
      m_title(title),
      m_minimum(minimum),
      m_maximum(maximum),
      m_unit(unit),
      m_limit(limit),
      m_value(minimum) {}

void GaugeWidget::setValue(double value) {
    m_value = value;
    update();
}

void GaugeWidget::setLimit(double limit) {
    if (limit == m_limit)
        return;
    m_limit = limit;
    update();
}

void GaugeWidget::setDecimals(int decimals) {
    if (decimals == m_decimals)
        return;
    m_decimals = decimals;
    update();
}

QSize GaugeWidget::sizeHint() const {
    return {100, m_height};
}

void GaugeWidget::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::black, 2));
    painter.setBrush(Qt::white);
    painter.drawRect(rect());

    QFont titleFont = font();
    titleFont.setPointSize(12);
    painter.setFont(titleFont);
    painter.drawText(QRect(1, 1, width() - 1, height() - 1), Qt::AlignLeft, m_title);
    painter.setFont(font());
    painter.translate(8, 28);

    const int side = std::min(width(), height()) - 20;
    const QRect dial(0, 0, side, side);
    const int middle = dial.bottom() / 2;
    // Qt counts angles in sixteenths of a degree, counterclockwise from the right, so this is the
    // upper half of the circle.
    painter.drawArc(dial, 0, 180 * 16);
    painter.drawLine(0, middle, side, middle);

    const auto drawNeedle = [&](double value, Qt::GlobalColor color) {
        // The minimum gives 0 and points left, the maximum gives pi and points right, so the two
        // must differ. With a range of 0 to 200 and a side of 80, the value 50 gives pi/4, and the
        // needle goes from (40, 39) to (11, 10).
        const double angle = (value - m_minimum) / (m_maximum - m_minimum) * M_PI;
        const QPoint center(side / 2, middle);
        painter.setPen(QPen(color, 2));
        painter.drawLine(center, {int(center.x() - side / 2 * std::cos(angle)),
                                  int(center.y() - side / 2 * std::sin(angle))});
    };
    // The limit comes first, so that the value's needle is on top where they overlap.
    drawNeedle(m_limit, Qt::gray);
    drawNeedle(m_value, Qt::red);

    const auto text = [this](double value) { return QString::number(value, 'f', m_decimals); };
    const QRect below(0, middle, side, height() - middle);
    painter.setPen(Qt::black);
    painter.drawText(below, Qt::AlignLeft | Qt::AlignTop, text(m_minimum));
    painter.drawText(below, Qt::AlignRight | Qt::AlignTop, text(m_maximum));
    painter.drawText(QRect(0, 0, side, side / 2), Qt::AlignCenter, text(m_value) + m_unit);
}

} // namespace Ostrel
