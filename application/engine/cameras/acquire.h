#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/frame_source.h"

#include <memory>

namespace Ostrel {

/// The live acquisition of one camera: a thread of its own takes each frame from the camera
/// and hands it to every receiver. Owned by the operation manager; used in the main thread,
/// except where another is named.
///
/// Without receivers the thread asks for no further frame; nobody waits for it, for it may still
/// be waiting in the driver. No lock is held while the driver or a receiver is at work.
class Acquire final : public FrameSource {
public:
    /// A held one waits for its `release`: so the first frame goes to all that are receivers then.
    explicit Acquire(const CameraHandle& camera, bool isHeld = false);
    Acquire(const Acquire&) = delete;
    Acquire& operator=(const Acquire&) = delete;
    /// Stops, telling the driver to end its wait.
    ~Acquire() override;

    void addFrameListener(NotifyCameraFrame* receiver) override;
    /// Waits only while this receiver has a frame in its hands.
    void removeFrameListener(NotifyCameraFrame* receiver) override;

    void release();

    /// Whether the camera compresses its frames, and who begins now gets all that the next one needs.
    bool hasKeyFrame() const;

    // To stop many cameras in the time of one: `requestStop` for all, then
    // `Camera::abortDriverWait` for all, then `wait` for all. For good: it starts no more.
    void requestStop();
    /// Serves events, without the user's input, when the driver takes its time. When that is lost, the user
    /// is told, and the thread keeps all that it uses until the program ends.
    void wait();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
