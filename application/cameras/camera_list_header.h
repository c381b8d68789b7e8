#pragma once

#include "application/widgets/group_name_widget.h"
#include "application/widgets/tool_bar.h"

namespace Ostrel {

/// The header of a list of cameras, with its name and buttons. The last button expands and collapses the
/// list.
class CameraListHeader : public QWidget {
public:
    CameraListHeader(int height, int iconSize);

    GroupNameWidget* name() const { return m_name; }
    ToolBar* toolBar() const { return m_toolBar; }

    /// Adds the button that expands and collapses the list. `list` completes its tool tip, "Show …" or "Hide
    /// …".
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
