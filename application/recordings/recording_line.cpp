/*
 * Draws the whole recording as a strip, with the shown part and the current time on it, and turns
 * the mouse into changes of both. The times are in the shared Impl and are read again at each
 * paint; the line itself keeps just the drag. A press starts the drag and sets the current time,
 * moves widen the drag and show its part at the pace of m_pace, and the release shows the final
 * part and ends the drag.
 */
#include "application/recordings/recording_line.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>

#include <cmath>

namespace Ostrel {

FrameLocator::Impl::RecordingLine::RecordingLine(Impl& locator) : m_locator(locator) {
    setObjectName("RecordingLine");
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    setFixedHeight(15);
    // Without tracking, Qt sends moves only while a button is down, and the tool tip would not
    // follow the mouse.
    setMouseTracking(true);
    setFocusPolicy(Qt::NoFocus);
    setEnabled(false);
}

// Needs an open recording, because recordingRange() dereferences it. The strip starts one pixel
// inside the widget, so x = 1 is position 0. A drag can go past the ends, and x isn't limited
// here.
Common::Timestamp FrameLocator::Impl::RecordingLine::timeAt(int x) const {
    return m_locator.recordingRange().timeAt(x - strip().left(), strip().width());
}

void FrameLocator::Impl::RecordingLine::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    const QRect strip = this->strip();
    const bool isUsed = isEnabled() && m_locator.recording && m_locator.range;
    painter.fillRect(strip, isUsed ? timeColor : QColor(Qt::gray));
    if (!isUsed)
        return;
    const TimeRange whole = m_locator.recordingRange();
    const auto positionOf = [&](Common::Timestamp time) {
        return strip.left() + whole.positionOf(time, strip.width());
    };
    if (whole.length() > 0) {
        // Rounds outwards and keeps at least one pixel, so that a short part stays visible: 10.3
        // to 10.6 is drawn from 10 to 11, and 10 to 10 also gets a width of 1.
        const double left = std::floor(positionOf(m_locator.range->start));
        const double right = std::ceil(positionOf(m_locator.range->stop));
        painter.fillRect(QRectF(left, strip.top(), std::max(right - left, 1.0), strip.height()),
                         shownTimeColor);
    }
    if (m_drag && m_drag->hasMoved)
        painter.fillRect(QRect(std::min(m_drag->from, m_drag->to), strip.top(),
                               std::abs(m_drag->to - m_drag->from), strip.height()) &
                             strip,
                         Qt::cyan);
    if (m_locator.current) {
        // The end of the recording can fall just behind the last pixel. In a widget 200 wide, the
        // strip covers pixels 1 to 198, and position 198 would give 199, so it is drawn at 198.
        const int x = std::min(int(std::ceil(positionOf(*m_locator.current))), strip.right());
        painter.drawLine(x, strip.top(), x, strip.bottom());
    }
}

void FrameLocator::Impl::RecordingLine::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || !m_locator.recording)
        return;
    m_drag = Drag{event->x(), event->x(), false};
    m_pace.begin();
    m_locator.locator.setCurrentTime(timeAt(event->x()), true);
}

void FrameLocator::Impl::RecordingLine::mouseMoveEvent(QMouseEvent* event) {
    if (m_drag && m_locator.recording && m_locator.isIdle()) {
        // Once set, hasMoved stays set, even if the mouse returns to its start. With a drag
        // distance of 10, going from 50 to 54 is still a click, to 60 is a drag, and back to 52
        // remains one.
        m_drag->to = event->x();
        // The mouse can move slightly during a click.
        m_drag->hasMoved |= std::abs(m_drag->to - m_drag->from) >= QApplication::startDragDistance();
        if (m_drag->hasMoved)
            m_pace.run([this] { showDragged(m_drag->to); });
        update();
    }
    // Also reached without a drag. An empty text hides the tool tip.
    QToolTip::showText(event->globalPos(), toolTipAt(event->pos()), this);
}

void FrameLocator::Impl::RecordingLine::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || !m_drag)
        return;
    // Must come before m_drag is reset, because the function given to m_pace reads it.
    m_pace.finish();
    // While dragging, the current time follows the mouse; at the end it goes to the start of the
    // part. A drag from 30 to 80 ends with the time at 30.
    if (m_drag->hasMoved)
        showDragged(std::min(m_drag->from, m_drag->to));
    m_drag.reset();
    update();
}

/// Shows the selected part in the time line, with the current time at the position `current`.
void FrameLocator::Impl::RecordingLine::showDragged(int current) {
    // Needs m_drag. The recording is checked again, because it may have been closed since the
    // press and timeAt() dereferences it.
    if (m_locator.recording)
        m_locator.show(
            {timeAt(std::min(m_drag->from, m_drag->to)), timeAt(std::max(m_drag->from, m_drag->to))},
            timeAt(current));
}

QString FrameLocator::Impl::RecordingLine::toolTipAt(const QPoint& position) const {
    if (!isEnabled() || !m_locator.range || !m_locator.recording || !strip().contains(position))
        return {};
    // The times are those of the time line and not of the drag's pixels, so from the press until
    // the first part is shown they are still the old range.
    if (m_drag) {
        const TimeRange& range = *m_locator.range;
        return "Zoom Range\nStart: " + m_locator.timeText(range.start) +
               "\nEnd: " + m_locator.timeText(range.stop) + "\nDuration: " + m_locator.durationText(range);
    }
    return "Recording Line: " + m_locator.timeText(timeAt(position.x())) + "\nLeft-click and drag to zoom-in";
}

} // namespace Ostrel
