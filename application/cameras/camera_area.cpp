#include "application/cameras/camera_area.h"

#include "application/cameras/all_cameras_widget.h"
#include "application/shell/help_filter.h"

#include <QKeyEvent>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraArea::Impl {
    AllCamerasWidget* allCameras;
};

CameraArea::CameraArea(VideoWindow* window) : m_impl(new Impl{new AllCamerasWidget(window, true)}) {
    HelpFilter::addHelp(this, "Camera Area");
    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(1);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(m_impl->allCameras);
    setWidget(content);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

CameraArea::~CameraArea() = default;

void CameraArea::connectSignals() {
    m_impl->allCameras->connectSignals();
}

void CameraArea::disconnectSignals() {
    m_impl->allCameras->disconnectSignals();
}

void CameraArea::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Left && event->key() != Qt::Key_Right)
        QScrollArea::keyPressEvent(event);
}

} // namespace Ostrel
