#pragma once

#include "application/engine/cameras/camera.h"

#include <QTimer>

#include <functional>

namespace Ostrel {

/// Waits for the next live frame of a camera, as it comes from its driver. The main thread's own.
/// It calls back once, with the frame or with what went wrong, or never when it is destroyed
/// before.
class GetFrame : public QObject {
public:
    using FrameCallback = std::function<void(const Common::FrameHandle& frame)>;
    using ErrorCallback = std::function<void(const QString& text)>;

    /// What `frameCallback` throws goes to `errorCallback`.
    GetFrame(const CameraHandle& camera, int timeoutMilliseconds, FrameCallback frameCallback,
             ErrorCallback errorCallback);

private:
    void onFrame(const Common::FrameHandle& frame);
    void onTimeout();
    /// Later frames and the timer don't reach it any more.
    void finish();
    void fail(const std::string& text);

    const CameraHandle m_camera;
    const FrameCallback m_frameCallback;
    const ErrorCallback m_errorCallback;
    QTimer m_timer;
};

} // namespace Ostrel
