/*
 * Runs a loop on a separate thread that waits for receivers, asks the camera for a frame and
 * delivers it to them. The first receiver starts the thread, and closing the receivers ends the
 * loop. The main thread and the loop share `FrameReceivers`, while the future belongs to the main
 * thread alone.
 */
#include "application/engine/operations/acquire.h"

#include "application/engine/announce.h"
#include "application/engine/operations/frame_receivers.h"

#include <boost/make_shared.hpp>

#include <QThread>

#include <chrono>
#include <future>

namespace Ostrel {

struct Acquire::Impl {
    explicit Impl(const CameraHandle& camera) : camera(camera) {}

    const CameraHandle camera;
    FrameReceivers receivers;
    /// The thread, from the first receiver on. The main thread's own.
    std::future<void> running;

    void run();
};

Acquire::Acquire(const CameraHandle& camera) : m_impl(new Impl(camera)) {}

Acquire::~Acquire() {
    if (!m_impl->running.valid())
        return;
    // The receivers are closed first. Otherwise the thread could return from the aborted wait and
    // ask the driver for another frame.
    requestStop();
    m_impl->camera->abortDriverWait();
    wait();
}

void Acquire::addFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.add(receiver);
    // The future stays valid until `wait` collects it, so further receivers join the same thread
    // instead of starting a second one for this camera.
    if (!m_impl->running.valid())
        m_impl->running = std::async(std::launch::async, [this] { m_impl->run(); });
}

void Acquire::removeFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.remove(receiver);
}

void Acquire::requestStop() {
    m_impl->receivers.close();
}

void Acquire::wait() {
    constexpr std::chrono::milliseconds beforeNextCall(50);
    if (!m_impl->running.valid())
        return;
    // The driver may not have begun to wait when it was told to stop.
    while (m_impl->running.wait_for(beforeNextCall) != std::future_status::ready)
        m_impl->camera->abortDriverWait();
    // Makes the future invalid, so a second `wait` or the destructor returns at once. It would
    // also rethrow an exception that had left `run`.
    m_impl->running.get();
}

void Acquire::Impl::run() {
    QThread::currentThread()->setObjectName("Acquire: " + camera->name());
    bool isReported = false;
    while (receivers.await()) {
        // Inside the loop, so that a failed frame costs only itself and the acquisition goes on.
        try {
            // Without a frame, for example after an aborted wait, the loop goes back to check
            // whether it should continue.
            if (const Common::FrameHandle frame = camera->nextFrame())
                receivers.deliver(
                    boost::make_shared<const CameraFrame>(CameraFrame::Live, frame, camera->key()), false);
        } catch (...) {
            // Others would come with every frame.
            if (!std::exchange(isReported, true))
                announce(Common::Log::Error, Common::text("Frames of camera ", camera->name().toStdString(),
                                                          " are lost. ", Common::currentExceptionText()));
        }
    }
}

} // namespace Ostrel
