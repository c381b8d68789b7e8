#include "application/engine/cameras/acquire.h"

#include "application/engine/cameras/frame_receivers.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

#include <QEventLoop>
#include <QThread>
#include <QTimer>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <optional>
#include <vector>

namespace Ostrel {

struct Acquire::Impl {
    explicit Impl(const CameraHandle& camera) : camera(camera) {}

    const CameraHandle camera;
    FrameReceivers receivers;
    /// The acquisition thread; valid once it has been started. Main thread only.
    std::future<void> running;
    bool isAbandoned = false;
    bool isHeld = false;

    /// Earlier frames for a recording that starts later. Used on the acquisition thread only.
    PrerollFrames prerollFrames;
    std::atomic<bool> hasKeyFrame = false;

    void startThread();
    void run();
    void deliver(const Common::FrameHandle& frame);
    bool isRunning() const { return running.wait_for(std::chrono::seconds(0)) != std::future_status::ready; }
};

namespace {

/// Keeps an acquisition whose driver hangs until the program ends. If its thread is still running then, the
/// process exits immediately, because a normal exit would destroy what the thread uses, or wait for the
/// thread.
template <typename Acquisition>
void keepForever(std::unique_ptr<Acquisition> acquisition) {
    const auto leaveAtOnce = [](int status, void* kept) {
        if (!static_cast<Acquisition*>(kept)->isRunning())
            return;
        std::fflush(nullptr);
        std::_Exit(status);
    };
    static auto& all = *new std::vector<std::unique_ptr<Acquisition>>;
    on_exit(leaveAtOnce, acquisition.get());
    all.push_back(std::move(acquisition));
}

} // namespace

Acquire::Acquire(const CameraHandle& camera, bool isHeld) : m_impl(new Impl(camera)) {
    m_impl->isHeld = isHeld;
}

Acquire::~Acquire() {
    if (!m_impl->running.valid())
        return;
    requestStop();
    m_impl->camera->abortDriverWait();
    wait();
    if (m_impl->isAbandoned)
        keepForever(std::move(m_impl));
}

bool Acquire::hasKeyFrame() const {
    return m_impl->hasKeyFrame;
}

void Acquire::addFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.add(receiver);
    m_impl->startThread();
}

void Acquire::release() {
    m_impl->isHeld = false;
    if (!m_impl->receivers.isEmpty())
        m_impl->startThread();
}

void Acquire::Impl::startThread() {
    if (!isHeld && !running.valid())
        running = std::async(std::launch::async, [this] { run(); });
}

void Acquire::removeFrameListener(NotifyCameraFrame* receiver) {
    m_impl->receivers.remove(receiver);
}

void Acquire::requestStop() {
    m_impl->receivers.close();
}

void Acquire::wait() {
    constexpr std::chrono::milliseconds beforeNextCall(50);
    if (!m_impl->running.valid() || m_impl->isAbandoned)
        return;
    std::optional<WaitCursor> waitCursor;
    while (m_impl->running.wait_for(waitCursor ? std::chrono::milliseconds(1) : beforeNextCall) !=
           std::future_status::ready) {
        // Repeat this, because the driver may not have started to wait when it was first told to stop.
        m_impl->camera->abortDriverWait();
        if (!waitCursor)
            waitCursor.emplace();
        QEventLoop events;
        QTimer::singleShot(beforeNextCall, &events, &QEventLoop::quit);
        events.exec(QEventLoop::ExcludeUserInputEvents);
        if (!m_impl->camera->isDriverHung())
            continue;
        m_impl->isAbandoned = true;
        // The driver may still return a frame later. No receiver must get it.
        m_impl->receivers.removeAll();
        showMessage(Common::Log::Error,
                    Common::text("Camera ", m_impl->camera->name().toStdString(),
                                 " does not answer. It stays off until Ostrel is restarted."));
        return;
    }
    m_impl->running.get();
}

void Acquire::Impl::run() {
    QThread::currentThread()->setObjectName("Acquire: " + camera->name());
    bool isReported = false;
    while (receivers.waitForReceiver()) {
        try {
            const Common::FrameHandle frame = camera->nextFrame();
            if (frame)
                deliver(frame);
        } catch (...) {
            // Report only the first error, because the same one could occur with every frame.
            if (!std::exchange(isReported, true))
                showMessage(Common::Log::Error,
                            Common::text("Frames of camera ", camera->name().toStdString(), " are lost. ",
                                         Common::currentExceptionText()));
        }
    }
}

void Acquire::Impl::deliver(const Common::FrameHandle& frame) {
    const auto next = boost::make_shared<const CameraFrame>(CameraFrame::Live, frame, camera->key());
    receivers.deliver(next, false, prerollFrames.trimFor(next));
    prerollFrames.add(next);
    hasKeyFrame = prerollFrames.canDecodeNextFrame() && CompressedFrame::read(*frame);
}

} // namespace Ostrel
