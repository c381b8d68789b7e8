/*
 * Draws a framed box with a label at the top left and a time in its centre. The setters replace
 * the single value in `m_value`, so a time of day and a duration exclude each other, and then
 * request a repaint. `paintEvent` gets the value as text and looks for font sizes that suit the
 * current size of the widget.
 */
#include "application/recordings/time_clock.h"

#include "application/engine/application.h"

#include <QPainter>

namespace Ostrel {

TimeClock::TimeClock(const QString& label, const QString& toolTip, QWidget* parent)
    : QWidget(parent), m_label(label) {
    setToolTip(toolTip);
    setMinimumHeight(40);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void TimeClock::setTime(Common::Timestamp time) {
    m_value = time;
    update();
}

void TimeClock::setSeconds(std::uint64_t seconds) {
    m_value = seconds;
    update();
}

void TimeClock::clear() {
    m_value = {};
    update();
}

QString TimeClock::text() const {
    const auto format = [](std::uint64_t hours, std::uint64_t minutes, std::uint64_t seconds) {
        return QString("%1:%2:%3")
            .arg(hours, 2, 10, QChar('0'))
            .arg(minutes, 2, 10, QChar('0'))
            .arg(seconds, 2, 10, QChar('0'));
    };
    // 3725 seconds give 1 hour, 125 / 60 = 2 minutes and 5 seconds, so "01:02:05". The hours don't
    // wrap at a day: 90,000 seconds are shown as "25:00:00".
    if (const auto* seconds = std::get_if<std::uint64_t>(&m_value))
        return format(*seconds / 3600, *seconds % 3600 / 60, *seconds % 60);
    if (const auto* time = std::get_if<Common::Timestamp>(&m_value)) {
        const Common::DateTime fields = theApplication->timestampFields(*time);
        return format(fields.hour, fields.minute, fields.second);
    }
    return "-";
}

void TimeClock::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(QPen(Qt::black, 2));
    painter.setBrush(Qt::white);
    painter.drawRect(rect());

    const QRect inner = rect().adjusted(4, 4, -4, -4);
    QFont font = painter.font();
    font.setPointSize(12);
    QFont labelFont = font;
    // A long label shrinks in steps of one point, but not below 8 points, where it stays readable.
    while (QFontMetrics(labelFont).horizontalAdvance(m_label) > inner.width() && labelFont.pointSize() > 8)
        labelFont.setPointSize(labelFont.pointSize() - 1);
    painter.setFont(labelFont);
    painter.drawText(inner, Qt::AlignLeft | Qt::AlignTop, m_label);
    // Use the largest font that fits below the label, but never a smaller one than the label's normal font.
    const QString value = text();
    const int height = inner.height() - QFontMetrics(font).height();
    const auto fits = [&](const QFont& candidate) {
        const QFontMetrics metrics(candidate);
        return metrics.height() <= height && metrics.horizontalAdvance(value) <= inner.width();
    };
    // `font` keeps the last size that fitted. If 12, 14 and 16 points fit but 18 don't, the value
    // is drawn with 16.
    for (QFont larger = font; fits(larger); larger.setPointSize(larger.pointSize() + 2))
        font = larger;
    painter.setFont(font);
    painter.drawText(inner, Qt::AlignCenter, value);
}

} // namespace Ostrel
