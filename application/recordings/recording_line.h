#pragma once

#include "application/recordings/frame_locator_impl.h"

#include "application/recordings/drag_pace.h"

namespace Ostrel {

/// Shows the entire recording as a thin line, and which part of it the time line shows. Clicking moves the
/// current time. Dragging selects the part that the time line shows.
class FrameLocator::Impl::RecordingLine : public QWidget {
public:
    explicit RecordingLine(Impl& locator);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    struct Drag {
        int from;
        int to;
        bool hasMoved;
    };

    QRect strip() const { return rect().adjusted(1, 1, -1, -1); }
    Common::Timestamp timeAt(int x) const;
    void showDragged(int current);
    QString toolTipAt(const QPoint& position) const;

    Impl& m_locator;
    std::optional<Drag> m_drag;
    DragPace m_pace;
};

} // namespace Ostrel
