#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/camera_group.h"
#include "application/engine/operation.h"

#include <map>
#include <memory>
#include <optional>
#include <set>

namespace Ostrel {

template <typename Value>
std::set<CameraKey> keysOf(const std::map<CameraKey, Value>& map) {
    std::set<CameraKey> keys;
    for (const auto& [key, value] : map)
        keys.insert(key);
    return keys;
}

/// Owns the live cameras and the camera groups, and stores them in the configuration file. Also owns the
/// review cameras, which are the streams of the open recording.
///
/// Owned by the application. Only the main thread changes cameras and groups; any thread may look them up.
class CameraManager : public QObject {
    Q_OBJECT

public:
    CameraManager();
    ~CameraManager() override;

    /// Creates the stored cameras and groups. Cameras that can't be read stay in the configuration file,
    /// unless the user chooses to remove them. Groups that can't be read stay there until the user creates a
    /// new group.
    void restore();
    /// Stores the cameras and groups if something has changed or `markModified` is true.
    void save(bool markModified);
    /// Call this once all managers exist. Further calls have no effect.
    void connectSignals();

    // Live cameras

    /// Returns the new camera's key, or 0 if the camera can't be created, which is reported.
    CameraKey addCamera(const Camera::Settings& settings);
    bool insertCamera(const Camera::Settings& settings, CameraKey key);
    void deleteCameras(const std::set<CameraKey>& cameras);
    /// Returns a live camera or a review camera. Throws for any other key.
    CameraHandle camera(CameraKey key) const;
    /// Returns true if there is a live camera with this key.
    bool hasCamera(CameraKey key) const;
    int cameraCount(bool review) const;
    std::map<CameraKey, CameraHandle> cameras(bool review) const;
    /// Returns 0 if there is no such camera.
    CameraKey findCamera(const QString& name) const;
    bool isCameraNameUnique(const CameraHandle& camera, const QString& name) const;
    QString uniqueCameraName(const QString& base) const;
    std::set<CameraKey> liveCamerasWithDriverFlag() const;
    /// Returns the device index for the next camera: the lowest number, from 0, that no live camera has.
    /// Drivers use this index to choose a port.
    int freeDeviceIndex() const;

    // Review cameras

    CameraKey addReviewCamera(const Lumetra::ExportFilter::CameraDataHandle& stream,
                              const boost::shared_ptr<FileSink>& reader);
    void clearReviewCameras();
    CameraHandle reviewCamera(CameraKey key) const;
    CameraKey findReviewCamera(const QString& name) const;

    // Groups

    std::uint64_t addCameraGroup(const QString& name, const std::set<CameraKey>& cameras);
    bool removeCameraGroup(std::uint64_t key);
    /// Throws for an unknown key.
    CameraGroup::Handle cameraGroup(std::uint64_t key) const;
    CameraGroups cameraGroups() const;
    std::optional<std::uint64_t> findCameraGroup(const QString& name) const;
    QString newCameraGroupName() const;

signals:
    void sigCameraMapChanged();
    void sigReviewCameraMapChanged();
    void sigCameraGroupMapChanged();

private:
    // Connected to the signals of the `OperationManager`, and passed on to the cameras
    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);
    void onPauseRecord(CameraKey camera, bool paused);
    /// Connected to `Application::sigStateChanged`.
    void onApplicationStateChanged();

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
