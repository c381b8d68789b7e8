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

    /// Reads the stored cameras and groups. What can't be read stays stored as it is.
    void restore();
    /// Stores them when something changed, or with `markModified` in any case.
    void save(bool markModified);
    /// Once all managers are there; further calls change nothing.
    void connectSignals();

    // Live cameras

    /// 0 when it can't be made, which is reported.
    CameraKey addCamera(const Camera::Settings& settings);
    bool insertCamera(const Camera::Settings& settings, CameraKey key);
    void deleteCameras(const std::set<CameraKey>& cameras);
    /// Live or under review; raises for any other key.
    CameraHandle camera(CameraKey key) const;
    /// Whether there is a live camera with that key.
    bool hasCamera(CameraKey key) const;
    int cameraCount(bool review) const;
    std::map<CameraKey, CameraHandle> cameras(bool review) const;
    /// 0 when there is none.
    CameraKey findCamera(const QString& name) const;
    bool isCameraNameUnique(const CameraHandle& camera, const QString& name) const;
    QString uniqueCameraName(const QString& base) const;
    std::set<CameraKey> liveCamerasWithDriverFlag() const;
    /// For the next camera: the lowest number, from 0, that no live camera has. Drivers choose
    /// ports by it.
    int freeDeviceIndex() const;

    // Cameras of the recording under review

    CameraKey addReviewCamera(const Lumetra::ExportFilter::CameraDataHandle& stream,
                              const boost::shared_ptr<FileSink>& reader);
    void clearReviewCameras();
    CameraHandle reviewCamera(CameraKey key) const;
    CameraKey findReviewCamera(const QString& name) const;

    // Groups

    std::uint64_t addCameraGroup(const QString& name, const std::set<CameraKey>& cameras);
    bool removeCameraGroup(std::uint64_t key);
    /// Raises for an unknown key.
    CameraGroup::Handle cameraGroup(std::uint64_t key) const;
    CameraGroups cameraGroups() const;
    std::optional<std::uint64_t> findCameraGroup(const QString& name) const;
    QString newCameraGroupName() const;

signals:
    void sigCameraMapChanged();
    void sigReviewCameraMapChanged();
    void sigCameraGroupMapChanged();

private:
    // Of the operation manager, for all cameras
    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);
    void onPauseRecord(CameraKey camera, bool paused);
    void onApplicationStateChanged();

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
