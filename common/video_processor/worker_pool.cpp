#include "common/video_processor/worker_pool.h"

#include <hwy/cache_control.h>

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>

namespace Common::VideoProcessor {

namespace {

/// Waits for up to 50 us without going to sleep. Waking up a sleeping thread takes that long, and so does
/// processing a band of a frame. So a thread that has just worked first checks for a moment whether there is
/// more to do. In the meantime, other threads can use the processor.
template <typename Condition>
void pollBriefly(Condition condition) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::microseconds(50);
    while (!condition() && Clock::now() < end)
        std::this_thread::yield();
}

/// Locks the pool's mutex. Other threads only hold it for a moment, so trying again a few times is usually
/// faster than going to sleep.
void take(std::unique_lock<std::mutex>& lock) {
    for (int i = 0; i < 100; ++i) {
        if (lock.try_lock())
            return;
        hwy::Pause();
    }
    lock.lock();
}

} // namespace

struct WorkerPool::Job {
    const std::function<void(unsigned)>& work;
    unsigned count;
    unsigned seats; // number of helpers that can still join
    unsigned begun = 0;
    std::atomic<unsigned> done = 0;
    std::condition_variable finished{};
};

WorkerPool::WorkerPool() : m_threads(std::max(1U, std::thread::hardware_concurrency())) {}

void WorkerPool::setThreads(unsigned threads) {
    std::lock_guard lock(m_mutex);
    m_threads = std::max(1U, threads);
}

void WorkerPool::run(unsigned count, const std::function<void(unsigned)>& work) {
    if (count == 0)
        return;
    std::unique_lock lock(m_mutex, std::defer_lock);
    take(lock);
    Job job{work, count, std::min(count, m_threads) - 1};
    if (job.seats > 0) {
        startHelpers();
        m_openJobs.push_back(&job);
        m_isOpen = true;
        const unsigned helpers = job.seats;
        lock.unlock();
        for (unsigned i = 0; i < helpers; ++i)
            m_jobOpened.notify_one();
        take(lock);
    }
    doParts(job, lock);
    if (job.done < count) {
        lock.unlock();
        pollBriefly([&] { return job.done == count; });
        lock.lock();
        job.finished.wait(lock, [&] { return job.done == count; });
    }
}

void WorkerPool::startHelpers() {
    if (m_started)
        return;
    m_started = true;
    try {
        for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i)
            std::thread([this] { help(); }).detach();
    } catch (const std::system_error&) {
        // Continue with fewer helpers, or with none. The calling threads do the rest.
    }
}

void WorkerPool::help() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        if (m_openJobs.empty()) {
            lock.unlock();
            pollBriefly([this] { return m_isOpen.load(); });
            take(lock);
        }
        m_jobOpened.wait(lock, [this] { return !m_openJobs.empty(); });
        Job& job = *m_openJobs.front();
        if (--job.seats == 0)
            closeJob(job);
        doParts(job, lock);
    }
}

/// Must be called with the lock held. Releases it while working, and returns with the lock held.
void WorkerPool::doParts(Job& job, std::unique_lock<std::mutex>& lock) {
    while (job.begun < job.count) {
        const unsigned part = job.begun++;
        if (job.begun == job.count)
            closeJob(job);
        lock.unlock();
        job.work(part);
        take(lock);
        // After the last part, the thread that owns the job may continue and destroy it. So don't use the job
        // after that.
        if (++job.done == job.count) {
            job.finished.notify_one();
            return;
        }
    }
}

void WorkerPool::closeJob(Job& job) {
    m_openJobs.remove(&job);
    m_isOpen = !m_openJobs.empty();
}

} // namespace Common::VideoProcessor
