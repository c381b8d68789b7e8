#include "application/cameras/camera_group_widget.h"

#include "application/cameras/camera_drop.h"
#include "application/cameras/camera_entries.h"
#include "application/cameras/camera_list_header.h"
#include "application/cameras/video_area.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/name_check.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/window_cameras.h"
#include "common/common_qt/qt_helper.h"

#include <QCoreApplication>
#include <QDropEvent>
#include <QMenu>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraGroupWidget::Impl {
    Impl(CameraGroupWidget& owner, VideoArea* pictures, std::uint64_t groupKey)
        : widget(owner),
          cameras(*pictures->cameras()),
          key(groupKey),
          group(theApplication->cameraManager()->cameraGroup(groupKey)),
          members(new CameraEntries(pictures, key)) {}

    CameraGroupWidget& widget;
    WindowCameras& cameras;
    const std::uint64_t key;
    const CameraGroup::Handle group;
    CameraEntries* const members;
    CameraListHeader* header = new CameraListHeader(25, 18);
    QAction* showCameras = nullptr;
    Connections connections;

    void buildHeader();
    void refresh();
    void showMenu();
    void rename();
    void remove();
};

CameraGroupWidget::CameraGroupWidget(VideoArea* pictures, std::uint64_t group)
    : m_impl(new Impl(*this, pictures, group)) {
    HelpFilter::addHelp(this, "Camera Group Widget");
    setAcceptDrops(true);
    setFrameShape(QFrame::Box);
    setLineWidth(2);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    setContextMenuPolicy(Qt::PreventContextMenu);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 1);
    layout->setSpacing(1);
    m_impl->buildHeader();
    layout->addWidget(m_impl->header);
    layout->addWidget(m_impl->members);
    m_impl->members->hide();
    m_impl->refresh();
}

CameraGroupWidget::~CameraGroupWidget() = default;

void CameraGroupWidget::Impl::buildHeader() {
    header->name()->setText(group->name());
    ToolBar* toolBar = header->toolBar();
    const QString show = "Show group's camera windows";
    showCameras =
        toolBar->add(show, "show_camera.ico", show, &widget, [this] { cameras.showCameraGroup(key); });
    if (cameras.isControlWindow()) {
        const QString select = "Select cameras in group";
        toolBar->add(select, "select_all.ico", select, &widget, [this] { cameras.selectCameraGroup(key); });
        toolBar->add("Menu", "menu.ico", "Camera group actions menu", &widget, [this] { showMenu(); });
    }
    header->addToggle("Show camera list", "camera list", [this] {
        members->setVisible(members->isHidden());
        header->setExpanded(!members->isHidden());
    });
}

void CameraGroupWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto refresh = [this] { m_impl->refresh(); };
    m_impl->members->connectSignals();
    connections +=
        connect(theApplication->cameraManager(), &CameraManager::sigCameraMapChanged, this, refresh);
    connections += connect(m_impl->group.get(), &CameraGroup::sigChanged, this, refresh);
    connections += connect(&m_impl->cameras, &WindowCameras::sigCameraOrderChanged, this,
                           [this] { m_impl->members->arrange(m_impl->cameras.cameraOrder()); });
}

void CameraGroupWidget::disconnectSignals() {
    m_impl->connections.clear();
    m_impl->members->disconnectSignals();
}

void CameraGroupWidget::Impl::refresh() {
    if (header->name()->text() != group->name()) {
        header->name()->setText(group->name());
        widget.setToolTip(CommonQt::plainToolTip('"' + group->name() + "\" Camera Group"));
    }
    members->setCameras(group->cameraKeys());
    members->arrange(cameras.cameraOrder());
    showCameras->setEnabled(!members->isEmpty());
}

void CameraGroupWidget::Impl::showMenu() {
    QMenu menu;
    const QAction* renaming = menu.addAction("Rename group");
    const QAction* removal = menu.addAction("Delete group");
    const QAction* chosen = menu.exec(QCursor::pos());
    if (chosen == renaming)
        rename();
    else if (chosen == removal)
        remove();
}

void CameraGroupWidget::Impl::rename() {
    const std::optional<QString> entered = Questions::instance().enterText(
        "Rename Camera Group", "Please enter a new name for the camera group:", group->name());
    if (!entered)
        return;
    dismissMessages(renameTopic);
    const QString newName = entered->trimmed();
    const std::string failure = "Failed to rename camera group '" + group->name().toStdString() + "'. ";
    if (!isValidName(newName))
        showMessage(Common::Log::Warning, failure + "Camera group names cannot contain special characters.",
                    renameTopic);
    else if (newName != group->name() && theApplication->cameraManager()->findCameraGroup(newName))
        showMessage(Common::Log::Warning, failure + "Ensure no other camera group is using the same name.",
                    renameTopic);
    else
        group->setName(newName);
}

void CameraGroupWidget::Impl::remove() {
    if (Questions::instance().ask(QCoreApplication::applicationName(),
                                  "Are you sure you want to delete camera group \"" + group->name() + "\"?",
                                  false))
        theApplication->cameraManager()->removeCameraGroup(key);
}

void CameraGroupWidget::dragEnterEvent(QDragEnterEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->cameras, m_impl->key, 0).onEnter(event);
}

void CameraGroupWidget::dropEvent(QDropEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->cameras, m_impl->key, 0).onDrop(event);
}

} // namespace Ostrel
