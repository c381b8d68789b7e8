#include "application/engine/operations/acquire.h"

#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QThread>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

namespace Ostrel {

struct Acquire::Impl {
    explicit Impl(const CameraHandle& camera) : camera(camera) {}

    const CameraHandle camera;
    /// Made for the first receiver; sleeps while there is none. The main thread's own.
    std::thread thread;

    std::mutex mutex;
    std::condition_variable changed;
    // Guarded by `mutex`, which is held neither in the driver nor in a receiver.
    std::set<NotifyCameraFrame*> receivers;
    /// The one that has a frame in its hands.
    NotifyCameraFrame* delivering = nullptr;
    bool isStopped = false;
    bool hasEnded = false;

    void run();
    void deliver(const CameraFrame::Handle& frame);

    bool isReported = false;
    /// The first failure is logged; others would come with every frame.
    void reportFailure();
};

Acquire::Acquire(const CameraHandle& camera) : m_impl(new Impl(camera)) {}

Acquire::~Acquire() {
    if (!m_impl->thread.joinable())
        return;
    requestStop();
    m_impl->camera->abortDriverWait();
    wait();
}

void Acquire::addFrameListener(NotifyCameraFrame* receiver) {
    {
        const std::lock_guard lock(m_impl->mutex);
        if (m_impl->isStopped)
            return;
        m_impl->receivers.insert(receiver);
    }
    m_impl->changed.notify_all();
    if (!m_impl->thread.joinable())
        m_impl->thread = std::thread([this] { m_impl->run(); });
}

void Acquire::removeFrameListener(NotifyCameraFrame* receiver) {
    std::unique_lock lock(m_impl->mutex);
    m_impl->receivers.erase(receiver);
    // A receiver that removes itself is not to wait for its own end.
    if (std::this_thread::get_id() != m_impl->thread.get_id())
        m_impl->changed.wait(lock, [&] { return m_impl->delivering != receiver; });
}

void Acquire::requestStop() {
    {
        const std::lock_guard lock(m_impl->mutex);
        m_impl->isStopped = true;
    }
    m_impl->changed.notify_all();
}

void Acquire::wait() {
    if (!m_impl->thread.joinable())
        return;
    constexpr std::chrono::milliseconds beforeNextCall(50);
    std::unique_lock lock(m_impl->mutex);
    while (!m_impl->changed.wait_for(lock, beforeNextCall, [this] { return m_impl->hasEnded; })) {
        // The driver had not begun to wait when it was told to stop.
        lock.unlock();
        m_impl->camera->abortDriverWait();
        lock.lock();
    }
    lock.unlock();
    m_impl->thread.join();
}

void Acquire::Impl::run() {
    QThread::currentThread()->setObjectName("Acquire: " + camera->name());
    for (;;) {
        {
            std::unique_lock lock(mutex);
            changed.wait(lock, [this] { return isStopped || !receivers.empty(); });
            if (isStopped) {
                hasEnded = true;
                changed.notify_all();
                return;
            }
        }
        try {
            if (const Common::FrameHandle frame = camera->nextFrame())
                deliver(boost::make_shared<const CameraFrame>(CameraFrame::Live, frame, camera->key()));
        } catch (...) {
            reportFailure();
        }
    }
}

void Acquire::Impl::deliver(const CameraFrame::Handle& frame) {
    std::unique_lock lock(mutex);
    auto next = receivers.begin();
    while (next != receivers.end()) {
        NotifyCameraFrame* const receiver = delivering = *next;
        lock.unlock();
        try {
            receiver->notifyFrame(frame);
        } catch (...) {
            reportFailure();
        }
        lock.lock();
        delivering = nullptr;
        changed.notify_all();
        // Others may have come or gone meanwhile.
        next = receivers.upper_bound(receiver);
    }
}

void Acquire::Impl::reportFailure() {
    if (!std::exchange(isReported, true))
        Common::report(Common::Log::Error,
                       camera->name().toStdString() + ": " + Common::currentExceptionText());
}

} // namespace Ostrel
