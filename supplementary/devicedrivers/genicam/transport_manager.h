#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <atomic>

/// Base class of the managers for GigE Vision and USB3 Vision. It connects and disconnects a camera, which
/// works in the same way for both transports. Derived classes find the cameras, and create the object for one
/// of them in `makeCamera`.
class TransportManager : public GenicamCameraManager {
    Q_OBJECT

public:
    using GenicamCameraManager::GenicamCameraManager;

    GenicamCameraHandle connectCamera(const QString& identifier, const void* settings) final;
    GenicamCameraHandle currentCamera() const final;
    bool canStartStreaming() const override { return currentCamera() && !m_needsReconnect; }

protected:
    /// Raises why it can't be connected. A `RuntimeException` tells what the camera or its transport said,
    /// others what is wrong with its description.
    virtual GenicamCameraHandle makeCamera(const QString& identifier) = 0;
    /// Stores them, unless they are null, and puts in force what is stored. Returns what other cameras of the
    /// transport must know of it; null: nothing.
    virtual GigeConfig* takeSettings(const void* settings) = 0;
    /// Lets go of the camera. A transport's destructor calls it, too.
    virtual void release();

    /// For `makeCamera`, once the camera is found: the name by which people know it.
    void storeDisplayName(const QString& name);
    /// The camera that is connected, or was to be. The main thread's own.
    const QString& wantedCamera() const { return m_identifier; }

    /// The camera must be connected anew, even if it is there.
    std::atomic<bool> m_needsReconnect = true;

private:
    QString m_identifier;

    mutable std::mutex m_mutex;
    /// Guarded by `m_mutex`.
    GenicamCameraHandle m_camera;
};
