#pragma once

#include "application/recordings/frame_locator_impl.h"

#include "application/recordings/drag_pace.h"

namespace Ostrel {

/// The shown part of the recording with event markers, selection and the current time. A click
/// moves the current time; with Shift it selects.
class FrameLocator::Impl::TimeLine : public QWidget {
public:
    explicit TimeLine(Impl& locator);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    /// With room for the cursor's ends and the markers.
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
