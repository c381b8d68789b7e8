#pragma once

#include "application/engine/operations/camera.h"
#include "application/engine/operations/frame_source.h"

#include <memory>

namespace Ostrel {

/// The live acquisition of one camera: a thread of its own takes each frame from the camera
/// and hands it to every receiver. It runs while there are receivers. Owned by the operation
/// manager; used in the main thread, except where another is named.
///
/// With the last receiver gone the thread runs out by itself, unwaited for: it may be waiting
/// in the driver. A new receiver takes it up again. The receivers' lock is held only while a
/// frame is delivered, never while the driver is asked for one.
class Acquire final : public FrameSource {
public:
    explicit Acquire(const CameraHandle& camera);
    Acquire(const Acquire&) = delete;
    Acquire& operator=(const Acquire&) = delete;
    /// Stops, telling the driver to end its wait.
    ~Acquire() override;

    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;

    // To stop many cameras in the time of one: `requestStop` for all, then
    // `Camera::abortDriverWait` for all, then `wait` for all. For good: it starts no more.
    void requestStop();
    void wait();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
