#include "application/engine/operations/acquire.h"

#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QThread>

#include <condition_variable>
#include <mutex>
#include <set>

namespace Ostrel {

struct Acquire::Impl {
    explicit Impl(const CameraHandle& camera) : camera(camera) {}

    const CameraHandle camera;
    /// Made for the first receiver; sleeps while there is none. The main thread's own.
    std::unique_ptr<QThread> thread;

    std::mutex mutex;
    std::condition_variable changed;
    // Guarded by `mutex`, which is held neither in the driver nor in a receiver.
    std::set<NotifyCameraFrame*> receivers;
    /// The one that has a frame in its hands.
    NotifyCameraFrame* delivering = nullptr;
    bool isStopped = false;

    void run();
    void deliver(const CameraFrame::Handle& frame);

    bool isReported = false;
    /// The first failure is logged; others would come with every frame.
    void reportFailure();
};

Acquire::Acquire(const CameraHandle& camera) : m_impl(new Impl(camera)) {}

Acquire::~Acquire() {
    if (!m_impl->thread)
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
    if (m_impl->thread)
        return;
    m_impl->thread.reset(QThread::create([this] { m_impl->run(); }));
    m_impl->thread->setObjectName("Acquire: " + m_impl->camera->name());
    m_impl->thread->start();
}

void Acquire::removeFrameListener(NotifyCameraFrame* receiver) {
    std::unique_lock lock(m_impl->mutex);
    m_impl->receivers.erase(receiver);
    // A receiver that removes itself is not to wait for its own end.
    if (QThread::currentThread() != m_impl->thread.get())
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
    // The driver may not have begun to wait when it was told to stop.
    while (m_impl->thread && !m_impl->thread->wait(50))
        m_impl->camera->abortDriverWait();
    m_impl->thread.reset();
}

void Acquire::Impl::run() {
    for (;;) {
        {
            std::unique_lock lock(mutex);
            changed.wait(lock, [this] { return isStopped || !receivers.empty(); });
            if (isStopped)
                return;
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
