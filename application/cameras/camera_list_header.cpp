#include "application/cameras/camera_list_header.h"

#include "application/widgets/load_icon.h"

#include <QHBoxLayout>

namespace Ostrel {

CameraListHeader::CameraListHeader(int height, int iconSize)
    : m_name(new GroupNameWidget(height)), m_toolBar(new ToolBar(iconSize)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setFixedHeight(height);
    m_toolBar->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_name);
    layout->addWidget(m_toolBar);
}

void CameraListHeader::setExpanded(bool expanded) {
    m_toggle->setIcon(loadIcon(expanded ? "up_arrow.ico" : "down_arrow.ico"));
    m_toggle->setToolTip((expanded ? "Hide " : "Show ") + m_list);
}

} // namespace Ostrel
