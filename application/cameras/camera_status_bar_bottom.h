#pragma once

#include <QFrame>

#include <array>

namespace Ostrel {

class StatusBarLabel;
class ToolBar;

/// The bar below a camera's picture, with information about the frame, and buttons that step through a
/// recording.
class CameraStatusBarBottom : public QFrame {
    Q_OBJECT

public:
    enum Value { Resolution, Format, BitDepth, Timestamp, Point, FrameCount, Position, ValueCount };

    CameraStatusBarBottom();

    /// Sets and shows or hides a value. Hidden values take up no space, and neither do `FrameCount` and
    /// `Position` if they are empty.
    void setValue(Value value, const QString& text, bool isShown);
    /// The buttons that step through a recording. They are disabled while no recording is shown.
    enum Step { First, Previous, Next, Last, GoTo, StepCount };
    void setNavigation(bool isShown, bool isEnabled);

signals:
    void sigStep(Step step);

private:
    std::array<StatusBarLabel*, ValueCount> m_values;
    ToolBar* const m_navigation;
};

} // namespace Ostrel
