#pragma once

#include "application/engine/cameras/camera.h"

#include <QTimer>

#include <functional>

namespace Ostrel {

/// Waits for the next live frame of a camera, as its driver delivers it. Main thread only.
///
/// Calls one of the callbacks once, with the frame or an error message. If this object is destroyed before
/// that, neither of them is called.
class GetFrame : public QObject {
public:
    using FrameCallback = std::function<void(const Common::FrameHandle& frame)>;
    using ErrorCallback = std::function<void(const QString& text)>;

    /// If `frameCallback` throws an exception, `errorCallback` is called with its text.
    GetFrame(const CameraHandle& camera, int timeoutMilliseconds, FrameCallback frameCallback,
             ErrorCallback errorCallback);

private:
    void onFrame(const Common::FrameHandle& frame);
    void onTimeout();
    /// Stops the timer, and ignores all further frames.
    void finish();
    void fail(const std::string& text);

    const CameraHandle m_camera;
    const FrameCallback m_frameCallback;
    const ErrorCallback m_errorCallback;
    QTimer m_timer;
};

} // namespace Ostrel
