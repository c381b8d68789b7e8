#pragma once

#include <QFrame>

#include <array>

namespace Ostrel {

class StatusBarLabel;
class ToolBar;

/// The bar below a camera's picture: what is known of the frame, and buttons that go from
/// frame to frame.
class CameraStatusBarBottom : public QFrame {
    Q_OBJECT

public:
    enum Value { Resolution, Format, BitDepth, Timestamp, Point, FrameCount, Position, ValueCount };

    CameraStatusBarBottom();

    /// Hidden values and empty counts take no room.
    void setValue(Value value, const QString& text, bool isShown);
    /// Frame by frame through a recording: disabled while none is shown.
    enum Step { First, Previous, Next, Last, GoTo, StepCount };
    void setNavigation(bool isShown, bool isEnabled);

signals:
    void sigStep(Step step);

private:
    std::array<StatusBarLabel*, ValueCount> m_values;
    ToolBar* const m_navigation;
};

} // namespace Ostrel
