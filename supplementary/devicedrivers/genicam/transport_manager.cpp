#include "supplementary/devicedrivers/genicam/transport_manager.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <utility>

namespace {

bool hasNoSize(const GenicamCamera& camera) {
    try {
        return camera.width() == 0 || camera.height() == 0;
    } catch (const std::exception&) {
        // Ignore the error. Code that needs the size will report it.
        return false;
    }
}

} // namespace

GenicamCameraHandle TransportManager::connectCamera(const QString& identifier, const void* settings) {
    const CameraChange change(*this);
    release();
    if (identifier.isEmpty())
        return {};
    if (isCameraInUse(identifier)) {
        reportConnectError("Failed to connect to camera", "Another camera of this program uses it already.");
        return {};
    }
    // From now on, the camera belongs to this device, even if it can't be connected yet.
    m_identifier = identifier;
    setConfigText(services().config().cameraIdentifier, identifier.toStdString());
    registerCameraInUse(identifier, takeSettings(settings));
    try {
        GenicamCameraHandle camera = makeCamera(identifier);
        if (hasNoSize(*camera)) {
            // The camera may have a size after it has been connected again. For this, it must be released
            // first.
            camera.reset();
            camera = makeCamera(identifier);
        }
        clearConnectError();
        m_needsReconnect = false;
        const std::lock_guard lock(m_mutex);
        m_camera = camera;
    } catch (const GenICam_3_1::RuntimeException& problem) {
        reportConnectError("Failed to connect to camera", problem.what());
    } catch (const std::exception& problem) {
        reportConnectError("Failed to communicate with camera.", problem.what());
    }
    return currentCamera();
}

void TransportManager::release() {
    std::unique_lock lock(m_mutex);
    const GenicamCameraHandle camera = std::exchange(m_camera, nullptr);
    lock.unlock();
    m_needsReconnect = true;
    if (camera)
        camera->disconnect();
    unregisterCameraInUse(std::exchange(m_identifier, {}));
}

GenicamCameraHandle TransportManager::currentCamera() const {
    const std::lock_guard lock(m_mutex);
    return m_camera;
}

void TransportManager::storeDisplayName(const QString& name) {
    setConfigText(services().config().displayName, displayName(name).toStdString());
}
