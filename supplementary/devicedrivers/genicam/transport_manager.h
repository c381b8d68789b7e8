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
    /// Connects to a camera and returns an object for it. If this fails, throws an exception with the reason.
    /// This is a `RuntimeException` for errors of the camera or its transport, and a different one if the
    /// camera's description is unusable.
    virtual GenicamCameraHandle makeCamera(const QString& identifier) = 0;
    /// Stores `settings` unless it is null, and applies the stored settings. Returns the settings that other
    /// cameras of this transport need to know, or null if there are none.
    virtual GigeConfig* takeSettings(const void* settings) = 0;
    /// Disconnects the camera. The destructors of derived classes call this, too.
    virtual void release();

    /// Stores the name to show to the user. Called in `makeCamera` when the camera has been found.
    void storeDisplayName(const QString& name);
    /// Returns the identifier of the camera that is connected, or that couldn't be connected. Main thread
    /// only.
    const QString& wantedCamera() const { return m_identifier; }

    /// If true, the camera must be connected again, even if it is still there.
    std::atomic<bool> m_needsReconnect = true;

private:
    QString m_identifier;

    mutable std::mutex m_mutex;
    /// Protected by `m_mutex`.
    GenicamCameraHandle m_camera;
};
