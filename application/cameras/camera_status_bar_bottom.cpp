/*
 * Lays out a row of value labels, followed by a tool bar with buttons that step through a
 * recording. Labels and buttons are created from tables that are indexed by the enums `Value` and
 * `Step`, so the rows must stay in the order of the enumerators. Later, `setValue` and
 * `setNavigation` only change what the constructor has created, and clicks leave as `sigStep`.
 */
#include "application/cameras/camera_status_bar_bottom.h"

#include "application/widgets/status_bar_label.h"
#include "application/widgets/tool_bar.h"

#include <QHBoxLayout>
#include <QToolButton>

namespace Ostrel {

namespace {
constexpr QSize buttonSize(19, 21);
}

CameraStatusBarBottom::CameraStatusBarBottom() : m_navigation(new ToolBar(16)) {
    static constexpr struct {
        const char* name;
        int width;
    } values[ValueCount] = {{"Record Resolution", 80},
                            {"Video Format", 120},
                            {"Pixel Bit Depth", 40},
                            {"Timestamp", 160},
                            {"Pixel Coordinate / Histogram Values", 120},
                            {"Frames Recorded", 80},
                            {"Position", 120}};

    setObjectName("CameraWindowStatusBarBottom");
    // The selectors use object names, so the black background is meant for the bar and its labels,
    // not for the buttons.
    setStyleSheet("#CameraWindowStatusBarBottom, #StatusBarLabel { color: white; background-color: black; }");
    setFixedHeight(25);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    for (int value = 0; value < ValueCount; ++value) {
        // The stretch moves the last two values and the buttons to the right edge.
        if (value == FrameCount)
            layout->addStretch();
        m_values[value] = new StatusBarLabel(values[value].name, values[value].width);
        layout->addWidget(m_values[value]);
    }

    m_navigation->setStyleSheet(m_navigation->styleSheet() + "QToolBar { background-color: lightGrey; }");
    static constexpr const char* buttons[StepCount][3] = {
        {"First frame", "first.ico", "First frame"},
        {"Previous frame", "backward.ico", "Previous frame"},
        {"Next frame", "forward.ico", "Next frame"},
        {"Last frame", "last.ico", "Last frame"},
        {"Go to frame", "navigate.ico", "Go to frame..."}};
    for (int step = First; step < StepCount; ++step) {
        const auto& [text, icon, toolTip] = buttons[step];
        // `step` is captured by value, because the loop goes on to change it.
        QAction* const action =
            m_navigation->add(text, icon, toolTip, this, [this, step] { emit sigStep(Step(step)); });
        auto* button = qobject_cast<QToolButton*>(m_navigation->widgetForAction(action));
        button->setFixedSize(buttonSize);
        // Holding the button down keeps stepping. Repeating the other steps would gain nothing.
        button->setAutoRepeat(step == Previous || step == Next);
    }
    // If there isn't enough space, the labels shrink instead of the buttons.
    m_navigation->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    layout->addWidget(m_navigation);
}

// An empty `Format` appears as "-" and keeps its place, while an empty `FrameCount` disappears.
void CameraStatusBarBottom::setValue(Value value, const QString& text, bool isShown) {
    const bool isCount = value == FrameCount || value == Position;
    m_values[value]->setVisible(isShown && !(isCount && text.isEmpty()));
    // A timestamp that is too long loses its beginning, so its end stays readable. Other values
    // lose their end.
    m_values[value]->setValue(text.isEmpty() ? "-" : text,
                              value == Timestamp ? Qt::ElideLeft : Qt::ElideRight);
}

void CameraStatusBarBottom::setNavigation(bool isShown, bool isEnabled) {
    m_navigation->setVisible(isShown);
    for (QAction* action : m_navigation->actions())
        action->setEnabled(isEnabled);
}

} // namespace Ostrel
