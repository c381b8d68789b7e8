#pragma once

#include "application/widgets/group_name_widget.h"
#include "application/widgets/tool_bar.h"

namespace Ostrel {

/// The line above a list of cameras: its name and buttons, the last of which opens and closes it.
class CameraListHeader : public QWidget {
public:
    CameraListHeader(int height, int iconSize);

    GroupNameWidget* name() const { return m_name; }
    ToolBar* toolBar() const { return m_toolBar; }

    /// What is hidden and shown, for the tool tip: "Hide …".
    template <typename Slot>
    QAction* addToggle(const QString& text, const QString& list, Slot slot) {
        m_list = list;
        return m_toggle = m_toolBar->add(text, "down_arrow.ico", "Show " + list, this, slot);
    }
    void setExpanded(bool expanded);

private:
    GroupNameWidget* const m_name;
    ToolBar* const m_toolBar;
    QAction* m_toggle = nullptr;
    QString m_list;
};

} // namespace Ostrel
