#include "application/cameras/all_cameras_widget.h"

#include "application/cameras/camera_info_bar.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/settings.h"
#include "application/shell/connections.h"
#include "application/shell/group_name_widget.h"
#include "application/shell/help_filter.h"
#include "application/shell/tool_bar.h"
#include "application/shell/video_window.h"

#include <QVBoxLayout>

namespace Ostrel {

struct AllCamerasWidget::Impl {
    Impl(AllCamerasWidget& owner, VideoWindow& videoWindow) : widget(owner), window(videoWindow) {}

    AllCamerasWidget& widget;
    VideoWindow& window;
    QVBoxLayout* list = new QVBoxLayout;
    std::map<CameraKey, CameraInfoBar*> entries;
    Connections connections;

    void onCameraMapChanged();
};

AllCamerasWidget::AllCamerasWidget(VideoWindow* window, bool) : m_impl(new Impl(*this, *window)) {
    HelpFilter::addHelp(this, "All Cameras");
    setFrameShape(QFrame::Box);
    setLineWidth(2);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);

    auto* header = new QWidget;
    header->setFixedHeight(30);
    auto* headerLayout = new QHBoxLayout(header);
    headerLayout->setContentsMargins(0, 0, 0, 0);
    headerLayout->setSpacing(0);
    auto* name = new GroupNameWidget(30);
    name->setText("Cameras");
    headerLayout->addWidget(name);
    auto* toolBar = new ToolBar(22);
    headerLayout->addWidget(toolBar);
    toolBar->add("Show All Cameras", "show_camera.ico", "Show all cameras", this,
                 [window] { window->showAllCameras(); });
    toolBar->add("Hide All Cameras", "hide_camera.ico", "Hide all cameras", this,
                 [window] { window->hideAllCameras(); });

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 1);
    layout->setSpacing(1);
    layout->addWidget(header);
    layout->addLayout(m_impl->list);
    m_impl->list->setSpacing(1);
}

AllCamerasWidget::~AllCamerasWidget() = default;

void AllCamerasWidget::connectSignals() {
    if (!m_impl->connections.isEmpty())
        return;
    m_impl->connections += connect(theApplication->cameraManager(), &CameraManager::sigCameraMapChanged, this,
                                   [this] { m_impl->onCameraMapChanged(); });
    // A later window finds the cameras there.
    if (theApplication->isInitialized())
        m_impl->onCameraMapChanged();
}

void AllCamerasWidget::disconnectSignals() {
    m_impl->connections.clear();
}

void AllCamerasWidget::Impl::onCameraMapChanged() {
    const auto cameras = theApplication->cameraManager()->cameras(false);
    std::erase_if(entries, [&](const auto& entry) {
        const bool isGone = !cameras.contains(entry.first);
        if (isGone)
            entry.second->deleteLater();
        return isGone;
    });
    for (const auto& [key, camera] : cameras) {
        if (entries.contains(key))
            continue;
        CameraInfoBar* entry = entries[key] = new CameraInfoBar(true);
        entry->setFixedHeight(25);
        entry->setName(camera->name());
        entry->setState(camera->state());
        connect(camera.get(), &Camera::sigStateChanged, entry, &CameraInfoBar::setState);
        list->addWidget(entry);
        if (!window.isControlWindow())
            continue;
        window.setCameraVisible(key, !window.wasCameraHidden(key) &&
                                         theApplication->settings().ShowCameraWindowOnCreation);
        if (window.wasCameraSelected(key))
            window.selectCamera(key, false);
    }
}

void AllCamerasWidget::dragEnterEvent(QDragEnterEvent*) {}
void AllCamerasWidget::dropEvent(QDropEvent*) {}

} // namespace Ostrel
