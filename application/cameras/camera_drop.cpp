#include "application/cameras/camera_drop.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/widgets/load_icon.h"
#include "application/widgets/window_cameras.h"

#include <QDataStream>
#include <QDrag>
#include <QDragEnterEvent>
#include <QGuiApplication>
#include <QIcon>
#include <QMimeData>

namespace Ostrel {

namespace {

constexpr char mimeType[] = "text/camera_key_and_group";

} // namespace

QMimeData* cameraDragData(CameraKey camera, std::optional<std::uint64_t> group) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << qint64(camera);
    if (group)
        stream << qint64(*group);
    auto* data = new QMimeData;
    data->setData(mimeType, bytes);
    return data;
}

void startCameraDrag(WindowCameras* cameras, CameraKey camera, std::optional<std::uint64_t> group) {
    const auto drag = [cameras, camera, group] {
        // If the mouse button has been released already, nothing would end the drag.
        if (!(QGuiApplication::mouseButtons() & Qt::LeftButton))
            return;
        auto* drag = new QDrag(cameras);
        drag->setMimeData(cameraDragData(camera, group));
        drag->setPixmap(loadIcon("camera.ico").pixmap(32));
        drag->exec(Qt::MoveAction);
    };
    QMetaObject::invokeMethod(cameras, drag, Qt::QueuedConnection);
}

CameraDrop::CameraDrop(const QMimeData* data, WindowCameras* cameras,
                       std::optional<std::uint64_t> targetGroup, CameraKey targetCamera)
    : m_cameras(cameras), m_targetGroup(targetGroup), m_targetCamera(targetCamera) {
    if (read(*data) && theApplication->isRecordPerspective())
        m_action = evaluate();
}

/// Reads the dragged data. Returns false if it doesn't describe an existing camera (and group), because other
/// programs can drag anything here.
bool CameraDrop::read(const QMimeData& data) {
    const QByteArray bytes = data.data(mimeType);
    QDataStream stream(bytes);
    qint64 camera = 0;
    stream >> camera;
    m_camera = CameraKey(camera);
    if (bytes.size() == 2 * sizeof(qint64)) {
        qint64 group = 0;
        stream >> group;
        m_sourceGroup = std::uint64_t(group);
    } else if (bytes.size() != sizeof(qint64)) {
        return false;
    }
    const CameraManager& cameras = *theApplication->cameraManager();
    return cameras.hasCamera(m_camera) && (!m_sourceGroup || cameras.cameraGroups().contains(*m_sourceGroup));
}

CameraDrop::Action CameraDrop::evaluate() const {
    if (!m_sourceGroup) {
        if (m_targetGroup)
            return Add;
        return m_camera != m_targetCamera ? Move : None;
    }
    if (!m_targetGroup)
        return Remove;
    return m_targetGroup != m_sourceGroup ? Transfer : None;
}

bool CameraDrop::perform() {
    CameraManager& cameras = *theApplication->cameraManager();
    const auto remove = [&] { return cameras.cameraGroup(*m_sourceGroup)->removeCamera(m_camera, false); };
    const auto add = [&] { return cameras.cameraGroup(*m_targetGroup)->addCamera(m_camera, false); };
    switch (m_action) {
    case Move:
        m_cameras->moveCamera(m_camera, m_targetCamera);
        return true;
    case Add:
        return add();
    case Remove:
        return remove();
    case Transfer:
        return remove() && add();
    case None:
        break;
    }
    return false;
}

void CameraDrop::onEnter(QDragEnterEvent* event) const {
    if (isAccepted())
        event->acceptProposedAction();
    else if (m_targetCamera != 0 && event->mimeData()->hasFormat(mimeType)) {
        // Accept the event without an action. If it were ignored, Qt would pass it to the list that contains
        // the entry, and the list would accept the camera.
        event->setDropAction(Qt::IgnoreAction);
        event->accept();
    } else
        event->ignore();
}

void CameraDrop::onDrop(QDropEvent* event) {
    event->setAccepted(perform());
}

} // namespace Ostrel
