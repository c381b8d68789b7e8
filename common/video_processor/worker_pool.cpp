#include "common/video_processor/worker_pool.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>

namespace Common::VideoProcessor {

namespace {

/// To wake a sleeping thread takes some 50 us, as long as a band of a frame: who has just
/// worked first looks that long for what comes next, and leaves the processor to others.
template <typename Condition>
void pollBriefly(Condition condition) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::microseconds(50);
    while (!condition() && Clock::now() < end)
        std::this_thread::yield();
}

} // namespace

struct WorkerPool::Job {
    const std::function<void(unsigned)>& work;
    unsigned count;
    unsigned seats; // free ones, for helpers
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
    std::unique_lock lock(m_mutex);
    Job job{work, count, std::min(count, m_threads) - 1};
    if (job.seats > 0) {
        startHelpers();
        m_openJobs.push_back(&job);
        m_isOpen = true;
    }
    this->work(job, lock);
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
        // Fewer helpers, down to none: the callers do the rest.
    }
}

void WorkerPool::help() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        if (m_openJobs.empty()) {
            ++m_polling;
            lock.unlock();
            pollBriefly([this] { return m_isOpen.load(); });
            lock.lock();
            --m_polling;
        }
        ++m_sleeping;
        m_jobOpened.wait(lock, [this] { return !m_openJobs.empty(); });
        --m_sleeping;
        Job& job = *m_openJobs.front();
        if (--job.seats == 0)
            closeJob(job);
        work(job, lock);
    }
}

/// Each who works wakes two more: a call for each sleeper would cost the caller more time
/// than its own band.
void WorkerPool::wakeHelpers(std::unique_lock<std::mutex>& lock) {
    unsigned seats = 0;
    for (const Job* job : m_openJobs)
        seats += job->seats;
    const unsigned wanted = std::min({2U, m_sleeping, seats - std::min(seats, m_polling)});
    lock.unlock();
    for (unsigned i = 0; i < wanted; ++i)
        m_jobOpened.notify_one();
}

/// Enters and leaves with the lock held, and works without it.
void WorkerPool::work(Job& job, std::unique_lock<std::mutex>& lock) {
    while (job.begun < job.count) {
        const unsigned part = job.begun++;
        if (job.begun == job.count)
            closeJob(job);
        wakeHelpers(lock);
        job.work(part);
        lock.lock();
        // With the last part done its owner may go on, and the job is gone.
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
