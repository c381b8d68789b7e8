#include "application/engine/cameras/get_frame.h"

#include "common/system/raise.h"

namespace Ostrel {

GetFrame::GetFrame(const CameraHandle& camera, int timeoutMilliseconds, FrameCallback frameCallback,
                   ErrorCallback errorCallback)
    : m_camera(camera), m_frameCallback(std::move(frameCallback)), m_errorCallback(std::move(errorCallback)) {
    connect(m_camera.get(), &Camera::sigFrame, this, &GetFrame::onFrame, Qt::QueuedConnection);
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &GetFrame::onTimeout);
    m_timer.start(timeoutMilliseconds);
}

void GetFrame::finish() {
    m_timer.stop();
    disconnect(m_camera.get(), nullptr, this, nullptr);
}

void GetFrame::onFrame(const Common::FrameHandle& frame) {
    // Frames that were already in the event queue still arrive after `finish`.
    if (!m_timer.isActive())
        return;
    finish();
    try {
        m_frameCallback(frame);
    } catch (...) {
        fail(Common::currentExceptionText());
    }
}

void GetFrame::onTimeout() {
    finish();
    fail("No frame has come from the camera.");
}

void GetFrame::fail(const std::string& text) {
    // The callback may destroy this object and its members, so call a copy of the callback.
    const ErrorCallback callback = m_errorCallback;
    callback(QString::fromStdString(text));
}

} // namespace Ostrel
