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
    void setNavigationVisible(bool visible);

private:
    std::array<StatusBarLabel*, ValueCount> m_values;
    ToolBar* const m_navigation;
};

} // namespace Ostrel
