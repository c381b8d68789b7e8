#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <mutex>
#include <utility>

struct GenicamCamerasInUse {
    std::mutex mutex;
    std::map<QString, GigeConfig*> settings;
};
/// One for the process, whatever the number of drivers. Never destroyed: any of them may end last.
__attribute__((visibility("default"))) inline GenicamCamerasInUse& camerasOfProcess =
    *new GenicamCamerasInUse;

GenicamCameraManager::GenicamCameraManager(CameraServices& services) : m_services(services) {}
GenicamCameraManager::~GenicamCameraManager() = default;

void GenicamCameraManager::logToHost(CameraServices::Severity severity, const QString& title,
                                     const QString& text) {
    m_services.logToHost(severity, title, text);
}

void GenicamCameraManager::tellFailure(const QString& title, const QString& text) {
    if (std::exchange(m_failure, text) != text)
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
    // An exchange may last for seconds, and the host may want to stop meanwhile: it asks again.
    constexpr std::chrono::milliseconds longestWait{100};
    std::unique_lock lock(m_exchangeMutex);
    if (inProgress && !m_exchangeChanged.wait_for(lock, longestWait, [this] { return m_exchanges == 0; }))
        return false;
    m_isRecordFrameInProgress = inProgress;
    m_exchangeChanged.notify_all();
    return true;
}

bool GenicamCameraManager::isExchangingCamera() const {
    const std::lock_guard lock(m_exchangeMutex);
    return m_exchanges != 0;
}

GenicamCameraManager::Exchange::Exchange(GenicamCameraManager& manager) : m_manager(manager) {
    std::unique_lock lock(manager.m_exchangeMutex);
    ++manager.m_exchanges;
    lock.unlock();
    manager.notifyStop();
    lock.lock();
    manager.m_exchangeChanged.wait(lock, [&] { return !manager.m_isRecordFrameInProgress; });
}

GenicamCameraManager::Exchange::~Exchange() {
    const std::lock_guard lock(m_manager.m_exchangeMutex);
    --m_manager.m_exchanges;
    m_manager.m_exchangeChanged.notify_all();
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
