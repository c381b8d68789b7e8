/*
 * Draws the time range that is shown, with the selection, the event markers and the current time,
 * and turns mouse actions into jumps and selections. What it shows is in the shared `m_locator`;
 * the widget itself only tracks whether the button is pressed and the pace of the updates.
 * `timeAt` and `positionOf` convert between pixels and times, both relative to `strip()`, so that
 * painting and mouse agree. A press begins the pace and calls `drag`, moves continue it, and the
 * release finishes it.
 */
#include "application/recordings/time_line.h"

#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "common/common_qt/qt_helper.h"

#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>

#include <cmath>

namespace Ostrel {

namespace {

/// Half the width of a marker's upper edge.
constexpr int markerSize = 5;

} // namespace

FrameLocator::Impl::TimeLine::TimeLine(Impl& locator) : m_locator(locator) {
    setObjectName("TimeLine");
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    setFixedHeight(50);
    // Without tracking, Qt would report moves only while a button is pressed, and there would be
    // no tool tips when hovering.
    setMouseTracking(true);
    setEnabled(false);
}

// `range` must be set, as in `positionOf`. The callers check this first.
Common::Timestamp FrameLocator::Impl::TimeLine::timeAt(int x) const {
    return m_locator.range->timeAt(x - strip().left(), strip().width());
}

double FrameLocator::Impl::TimeLine::positionOf(Common::Timestamp time) const {
    return strip().left() + m_locator.range->positionOf(time, strip().width());
}

// Painting

void FrameLocator::Impl::TimeLine::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(QPen(Qt::black, 2));
    painter.drawRect(outline());
    // This comes before the check of the range, so that a gray bar is visible even without one.
    paintBar(painter);
    if (!m_locator.range)
        return;

    const QRect strip = this->strip();
    if (m_locator.selection && m_locator.range->length() > 0) {
        const TimeRange selected = m_locator.selection->range();
        const double left = positionOf(selected.start);
        // A very short selection is still drawn one pixel wide, so that it can be seen. It is also
        // drawn while the widget is disabled, but in gray.
        painter.fillRect(QRectF(left, strip.top() + 1, std::max(positionOf(selected.stop) - left, 1.0),
                                strip.height() - 2),
                         isEnabled() ? Qt::cyan : Qt::lightGray);
    }
    if (!isEnabled() || !m_locator.recording || !m_locator.current)
        return;
    painter.setRenderHint(QPainter::Antialiasing);
    paintEvents(painter);

    // The line is drawn last, so that it lies above the selection and the markers.
    const double x = positionOf(*m_locator.current);
    painter.setPen(QPen(Qt::black, 2));
    painter.setBrush(Qt::black);
    painter.drawLine(QPointF(x, strip.bottom()), QPointF(x, strip.top()));
    painter.setPen(Qt::NoPen);
    for (const int y : {5, outline().height() + 15})
        painter.drawEllipse(QPointF(x, y), 5, 5);
}

void FrameLocator::Impl::TimeLine::paintBar(QPainter& painter) const {
    const QRect strip = this->strip();
    if (!isEnabled() || !m_locator.recording || !m_locator.range) {
        painter.fillRect(strip, Qt::gray);
        return;
    }
    const TimeRange whole = m_locator.recordingRange();
    const bool isZoomed = *m_locator.range != whole;
    painter.fillRect(strip, isZoomed ? shownTimeColor : timeColor);
    if (!isZoomed)
        return;
    const std::int64_t length = m_locator.range->length();
    // If the recording lasts 60 minutes and 15 are shown, this gives "4.0X". A range without
    // length gets the infinity sign, which avoids a division by zero.
    const QString factor = length == 0
                               ? QString(QChar(0x221e))
                               : QString::number(double(whole.length()) / double(length), 'f', 1) + "X";
    painter.setFont(QFont("TimesNewRoman", 8, QFont::Bold));
    painter.drawText(strip, Qt::AlignRight | Qt::AlignVCenter, factor + " ");
}

void FrameLocator::Impl::TimeLine::paintEvents(QPainter& painter) const {
    painter.setPen(QPen(Qt::black, 1));
    painter.setBrush(Qt::yellow);
    const auto& events = m_locator.recording->events;
    // `upper_bound` returns the first event after the range, so an event exactly at its end is
    // still drawn.
    const auto end = events.upper_bound(m_locator.range->stop);
    // The events are sorted by time, so those at the same pixel follow each other, and it is
    // enough to remember the last position.
    int last = -1;
    for (auto event = events.lower_bound(m_locator.range->start); event != end; ++event) {
        const int x = int(std::lround(positionOf(event->first)));
        // Thousands of markers can be at the same position.
        if (std::exchange(last, x) == x)
            continue;
        // The triangle points down at the event's time. For x = 100, the upper edge goes from 95
        // to 105 and the tip is at a height of 10.
        painter.drawPolygon(
            QPolygon({QPoint(x - markerSize, 0), QPoint(x + markerSize, 0), QPoint(x, 2 * markerSize)}));
    }
}

// The mouse

void FrameLocator::Impl::TimeLine::mousePressEvent(QMouseEvent* event) {
    const bool isInside = strip().contains(event->pos());
    // During an export, clicks must change neither the time nor the selection.
    if (!m_locator.range || theApplication->operationManager()->isExporting(0))
        return;
    if (event->button() == Qt::RightButton) {
        if (isInside && m_locator.selection && m_locator.isIdle() &&
            m_locator.selection->range().contains(timeAt(event->x())))
            m_locator.locator.clearSelection();
    } else if (event->button() == Qt::LeftButton) {
        // The press counts even beside the bar. `drag` doesn't jump then, but it does once the
        // mouse moves, and with Shift it selects right away.
        m_isPressed = true;
        m_pace.begin();
        drag(*event, isInside);
    }
}

void FrameLocator::Impl::TimeLine::mouseMoveEvent(QMouseEvent* event) {
    if (m_isPressed)
        drag(*event, true);
    QToolTip::showText(event->globalPos(), CommonQt::plainToolTip(toolTipAt(*event)), this);
}

void FrameLocator::Impl::TimeLine::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton)
        return;
    // This comes before the check for Shift, so that the drag ends in any case.
    m_isPressed = false;
    m_pace.finish();
    if (event->modifiers() == Qt::ShiftModifier && m_locator.selection && m_locator.isIdle()) {
        // The time goes to the start of the range, whereas the anchor below is the mark at which
        // the selection began. The two can differ.
        m_locator.locator.setCurrentTime(m_locator.selection->range().start, true);
        // If the user continues the selection, it still starts where it began.
        m_locator.anchor = m_locator.selection->first;
    }
}

void FrameLocator::Impl::TimeLine::drag(const QMouseEvent& event, bool mayJump) {
    if (!m_locator.range || !m_locator.current)
        return;
    // The line follows the mouse immediately, but the pictures only at the rate of `m_pace`.
    const Common::Timestamp time = timeAt(event.x());
    // The modifiers are compared exactly, so Shift together with Ctrl neither selects nor jumps.
    if (event.modifiers() == Qt::ShiftModifier) {
        // An existing selection is extended from its first mark; otherwise, the new one starts at
        // the current time.
        const Marks marks{m_locator.selection ? m_locator.selection->first : *m_locator.current, time};
        m_locator.select(marks, false);
        m_pace.run([this, marks] { m_locator.select(marks, true); });
    } else if (event.modifiers() == Qt::NoModifier && mayJump) {
        // While reviewing, the line isn't moved here. `jumpTo` decides whether the new time is
        // accepted.
        if (m_locator.isIdle())
            m_locator.moveTo(time, false);
        m_pace.run([this, time] { jumpTo(time); });
    }
}

// The state is checked here and not only in `drag`, because `m_pace` can delay the call, and the
// range may be gone by then.
void FrameLocator::Impl::TimeLine::jumpTo(Common::Timestamp time) {
    if (!m_locator.range || (!m_locator.isIdle() && !m_locator.isReviewing))
        return;
    m_locator.locator.setCurrentTime(time, true);
}

// Tool tips

QString FrameLocator::Impl::TimeLine::toolTipAt(const QMouseEvent& event) const {
    if (!isEnabled() || !m_locator.range || !m_locator.current)
        return {};
    // The markers extend beyond the bar, so outside it the tool tip is about them and not about
    // the time.
    if (!strip().contains(event.pos()))
        return markerToolTip(event.x());
    const std::optional<Marks>& selection = m_locator.selection;
    // While a selection is being dragged, only its limits are of interest.
    if (m_isPressed && event.modifiers() == Qt::ShiftModifier && selection)
        return selectionText(selection->range());

    const Common::Timestamp time = timeAt(event.x());
    QString text = "Recording duration: " + m_locator.durationText(*m_locator.range) +
                   "\nTime: " + m_locator.timeText(time);
    const bool isIdle = m_locator.isIdle();
    // Inside the selection, the text ends here, without an event name or the hint about Shift.
    if (selection && selection->range().contains(time)) {
        text += '\n' + selectionText(selection->range());
        if (isIdle)
            text += "\nLeft-click to select a new time";
        return text + "\nRight-click to clear the selection";
    }
    if (const auto name = m_locator.eventAt(time))
        text += name->isEmpty() ? QString("\nEvent") : "\nEvent: " + *name;
    if (!m_locator.isReviewing)
        text += "\nLeft-click to select a new time";
    else if (theApplication->reviewSettings().Mode == Application::ReviewSettings::RealTime)
        text += "\nLeft-click to start reviewing at a new time";
    if (isIdle && !selection)
        text += "\nShift-left-click (and drag) to select a range";
    return text;
}

/// Returns the tool tip for the nearest marker.
QString FrameLocator::Impl::TimeLine::markerToolTip(int x) const {
    if (!m_locator.recording)
        return {};
    const auto distance = [&](Common::Timestamp time) { return std::abs(positionOf(time) - x); };
    const auto& events = m_locator.recording->events;
    auto nearest = events.end();
    // The search begins one pixel further left than a marker reaches, so that rounding in `timeAt`
    // doesn't miss one. What is too far away is discarded after the loop. With the mouse at 104, a
    // marker at 100 is found at a distance of 4.
    for (auto event = events.lower_bound(timeAt(x - markerSize - 1));
         event != events.end() && positionOf(event->first) <= x + markerSize; ++event)
        if (nearest == events.end() || distance(event->first) < distance(nearest->first))
            nearest = event;
    // The first condition must come first, because `nearest` can't be dereferenced if it is the
    // end.
    if (nearest == events.end() || distance(nearest->first) > markerSize)
        return {};
    const QString name = nearest->second.isEmpty() ? QString() : "\nName: " + nearest->second;
    return "Event" + name + "\nTimestamp: " + m_locator.timeText(nearest->first);
}

QString FrameLocator::Impl::TimeLine::selectionText(const TimeRange& selection) const {
    return "Selection Start: " + m_locator.timeText(selection.start) +
           "\nSelection End: " + m_locator.timeText(selection.stop) +
           "\nSelection Length: " + m_locator.durationText(selection);
}

} // namespace Ostrel
