#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/frame_source.h"

#include <memory>

namespace Ostrel {

/// Acquires the live frames of one camera. A thread of its own takes each frame from the camera's driver and
/// hands it to all receivers, such as windows and recordings, as one shared `CameraFrame`.
///
/// There is no queue: the next frame is requested from the driver when all receivers have been called. No
/// lock is held while the driver or a receiver is running. Without receivers, the thread requests no more
/// frames. Removing the last receiver doesn't wait for the thread, which may still be waiting in the driver.
///
/// Created and stopped by `LiveCameras`. Main thread only.
class Acquire final : public FrameSource {
public:
    /// If `isHeld` is true, the acquisition doesn't start before `release` is called. All receivers added by
    /// then get the first frame. This matters for H.264, where later frames can't be shown without the first
    /// one.
    explicit Acquire(const CameraHandle& camera, bool isHeld = false);
    Acquire(const Acquire&) = delete;
    Acquire& operator=(const Acquire&) = delete;
    /// Ends the driver's wait for a frame, and waits until the acquisition has stopped, as `wait` does.
    ~Acquire() override;

    void addFrameListener(NotifyCameraFrame* receiver) override;
    /// Waits only if `receiver` is processing a frame.
    void removeFrameListener(NotifyCameraFrame* receiver) override;

    void release();

    /// Returns true if the camera compresses its frames and a receiver added now would get all earlier frames
    /// that are needed to decode the next one.
    bool hasKeyFrame() const;

    // To stop several cameras in the time that the slowest one needs, call `requestStop` for all of them,
    // then `Camera::abortDriverWait` for all, then `wait` for all. A stopped acquisition can't be started
    // again.

    void requestStop();
    /// Waits until the thread has exited. If the driver is slow, processes events, but no user input, in the
    /// meantime. If the driver hangs (`Camera::isDriverHung`), shows an error and returns. The thread then
    /// keeps everything it uses until the program ends.
    void wait();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
