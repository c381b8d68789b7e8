#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <mutex>
#include <utility>

struct GenicamCamerasInUse {
    std::mutex mutex;
    std::map<QString, GigeConfig*> settings;
};
/// Shared by all drivers in this process. Never destroyed, because any of the drivers may be the last to use
/// it.
__attribute__((visibility("default"))) inline GenicamCamerasInUse& camerasOfProcess =
    *new GenicamCamerasInUse;

GenicamCameraManager::GenicamCameraManager(CameraServices& services) : m_services(services) {}
GenicamCameraManager::~GenicamCameraManager() = default;

void GenicamCameraManager::logToHost(CameraServices::Severity severity, const QString& title,
                                     const QString& text) {
    m_services.logToHost(severity, title, text);
}

const QString& GenicamCameraManager::displayName(const QString& name) {
    if (!name.isEmpty())
        m_displayName = name;
    return m_displayName;
}

void GenicamCameraManager::reportConnectError(const QString& title, const QString& text) {
    if (std::exchange(m_connectError, text) != text)
        logToHost(CameraServices::Warning, title, text);
}

std::int64_t GenicamCameraManager::startupUserSet() const {
    return m_services.config().startupUserSet;
}

void GenicamCameraManager::setStartupUserSet(std::int64_t userSet) {
    m_services.config().startupUserSet = userSet;
}

bool GenicamCameraManager::prepareRecord(void** hostBuffers, int count, int frameSize) {
    const GenicamCameraHandle camera = cameraToArm();
    return camera && camera->prepareRecord(hostBuffers, count, frameSize);
}

bool GenicamCameraManager::prepareRecordEx(const Common::DataTypeHandle& dataType) {
    const GenicamCameraHandle camera = cameraToArm();
    return camera && camera->prepareRecordEx(dataType);
}

bool GenicamCameraManager::endRecord() {
    if (const GenicamCameraHandle camera = currentCamera())
        camera->stopAcquisition();
    return true;
}

void GenicamCameraManager::notifyStop() {
    if (const GenicamCameraHandle camera = currentCamera())
        camera->releaseDevice(true);
}

bool GenicamCameraManager::setRecordFrameInProgress(bool inProgress) {
    if (inProgress)
        return m_sourceLock.tryBeginFetch([] { return true; });
    m_sourceLock.endFetch();
    return true;
}

void GenicamCameraManager::registerCameraInUse(const QString& identifier, GigeConfig* settings) {
    if (identifier.isEmpty())
        return;
    const std::lock_guard lock(camerasOfProcess.mutex);
    camerasOfProcess.settings.emplace(identifier, settings);
}

void GenicamCameraManager::unregisterCameraInUse(const QString& identifier) {
    const std::lock_guard lock(camerasOfProcess.mutex);
    camerasOfProcess.settings.erase(identifier);
}

bool GenicamCameraManager::isCameraInUse(const QString& identifier) {
    const std::lock_guard lock(camerasOfProcess.mutex);
    return camerasOfProcess.settings.count(identifier) != 0;
}

std::map<QString, GigeConfig*> GenicamCameraManager::camerasInUse(bool usb3VisionOnly) {
    const std::lock_guard lock(camerasOfProcess.mutex);
    std::map<QString, GigeConfig*> cameras = camerasOfProcess.settings;
    if (usb3VisionOnly)
        std::erase_if(cameras, [](const auto& camera) { return camera.second != nullptr; });
    return cameras;
}
