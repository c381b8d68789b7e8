#pragma once

#include "application/recordings/frame_locator_impl.h"

#include "application/recordings/drag_pace.h"

namespace Ostrel {

/// Shows the visible part of the recording with the event markers, the selection and the current time.
/// Clicking moves the current time or, with Shift, selects a range.
class FrameLocator::Impl::TimeLine : public QWidget {
public:
    explicit TimeLine(Impl& locator);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    /// Leaves space for the ends of the cursor and for the event markers.
    QRect outline() const { return rect().adjusted(7, 11, -7, -10); }
    QRect strip() const { return outline().adjusted(1, 1, -1, -1); }
    Common::Timestamp timeAt(int x) const;
    double positionOf(Common::Timestamp time) const;
    void paintBar(QPainter& painter) const;
    void paintEvents(QPainter& painter) const;

    void drag(const QMouseEvent& event, bool mayJump);
    void jumpTo(Common::Timestamp time);
    QString toolTipAt(const QMouseEvent& event) const;
    QString markerToolTip(int x) const;
    QString selectionText(const TimeRange& selection) const;

    Impl& m_locator;
    bool m_isPressed = false;
    DragPace m_pace;
};

} // namespace Ostrel
