#include "application/cameras/camera_widget.h"

#include "application/cameras/camera_drop.h"
#include "application/cameras/camera_info_bar.h"
#include "application/engine/application.h"
#include "application/engine/operations/camera_manager.h"
#include "application/shell/connections.h"
#include "application/shell/help_filter.h"
#include "application/shell/video_window.h"

#include <QMouseEvent>
#include <QPushButton>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraWidget::Impl {
    Impl(CameraKey cameraKey, VideoWindow& videoWindow, std::optional<std::uint64_t> groupKey)
        : key(cameraKey),
          window(videoWindow),
          group(groupKey),
          camera(theApplication->cameraManager()->camera(cameraKey)),
          infoBar(new CameraInfoBar(!groupKey)) {}

    const CameraKey key;
    VideoWindow& window;
    /// That it is a member of; none in the list of all cameras.
    const std::optional<std::uint64_t> group;
    const CameraHandle camera;
    CameraInfoBar* const infoBar;
    /// In the list of all cameras.
    QPushButton* showWindow = nullptr;
    /// Where the mouse button went down, until a drag begins.
    std::optional<QPoint> press;
    Connections connections;

    void refreshShowWindow() {
        if (!showWindow)
            return;
        const bool isShown = window.isCameraVisible(key);
        showWindow->setChecked(isShown);
        showWindow->setIcon(
            QIcon(isShown ? ":/images/icons/hide_camera.ico" : ":/images/icons/show_camera.ico"));
    }
};

CameraWidget::CameraWidget(CameraKey camera, VideoWindow* window, std::optional<std::uint64_t> group)
    : m_impl(new Impl(camera, *window, group)) {
    HelpFilter::addHelp(this, "Camera Widget");
    setAcceptDrops(true);
    setObjectName("cameraWidget");
    setStyleSheet("#cameraWidget { border: 3px solid black; }");

    auto* header = new QWidget;
    header->setFixedHeight(25);
    auto* headerLayout = new QHBoxLayout(header);
    headerLayout->setContentsMargins(0, 0, 0, 0);
    headerLayout->setSpacing(0);
    m_impl->infoBar->setName(m_impl->camera->name());
    m_impl->infoBar->setState(m_impl->camera->state());
    headerLayout->addWidget(m_impl->infoBar);
    if (!group) {
        m_impl->showWindow = new QPushButton;
        m_impl->showWindow->setCheckable(true);
        m_impl->showWindow->setToolTip("Show/hide camera window");
        connect(m_impl->showWindow, &QPushButton::clicked, this,
                [this](bool show) { m_impl->window.setCameraVisible(m_impl->key, show); });
        headerLayout->addWidget(m_impl->showWindow);
        m_impl->refreshShowWindow();
    }
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(header);
    if (!group)
        setSelected(window->isCameraSelected(camera));
}

CameraWidget::~CameraWidget() = default;

CameraKey CameraWidget::cameraKey() const {
    return m_impl->key;
}

void CameraWidget::setSelected(bool selected) {
    m_impl->infoBar->setSelected(selected);
    const bool isMarked = selected && !m_impl->group && m_impl->window.isControlWindow() &&
                          theApplication->isRecordPerspective();
    setStyleSheet(QString("#cameraWidget { border: 2px solid %1; }").arg(isMarked ? "blue" : "black"));
    if (!m_impl->group && m_impl->window.isControlWindow() && theApplication->isRecordPerspective())
        m_impl->camera->setSelected(selected);
}

void CameraWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    connections +=
        connect(m_impl->camera.get(), &Camera::sigStateChanged, m_impl->infoBar, &CameraInfoBar::setState);
    connections += connect(m_impl->camera.get(), &Camera::sigChanged, this,
                           [this] { m_impl->infoBar->setName(m_impl->camera->name()); });
    connections += connect(&m_impl->window, &VideoWindow::sigVisibleCameraSetChanged, this,
                           [this] { m_impl->refreshShowWindow(); });
}

void CameraWidget::disconnectSignals() {
    m_impl->connections.clear();
}

void CameraWidget::mousePressEvent(QMouseEvent* event) {
    m_impl->press = event->pos();
}

void CameraWidget::mouseMoveEvent(QMouseEvent* event) {
    if (!m_impl->press || theApplication->isReviewPerspective() ||
        std::abs(event->y() - m_impl->press->y()) < m_impl->infoBar->height() / 2)
        return;
    m_impl->press.reset();
    startCameraDrag(&m_impl->window, m_impl->key, m_impl->group);
}

void CameraWidget::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || !rect().contains(event->pos()) || m_impl->group)
        return;
    const std::pair<Qt::KeyboardModifiers, SelectionType> types[] = {
        {Qt::ShiftModifier, SelectionType::Range},
        {Qt::ControlModifier, SelectionType::Toggle},
        {Qt::ControlModifier | Qt::ShiftModifier, SelectionType::AddRange},
    };
    SelectionType type = SelectionType::Single;
    for (const auto& [modifiers, itsType] : types)
        if (event->modifiers() == modifiers)
            type = itsType;
    emit sigSelectEvent(this, type);
}

void CameraWidget::dragEnterEvent(QDragEnterEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->window, m_impl->group, m_impl->key).onEnter(event);
}

void CameraWidget::dropEvent(QDropEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->window, m_impl->group, m_impl->key).onDrop(event);
}

} // namespace Ostrel
