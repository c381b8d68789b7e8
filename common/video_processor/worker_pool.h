#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>

namespace Common::VideoProcessor {

/// The threads that process bands of frames. The whole process shares one pool, `workerPool`, however many
/// cameras and modules there are. Its threads start with the first work and run until the process ends.
///
/// The calling thread takes part in the work. So the work itself may use the pool, and it never has to wait
/// for a free thread.
class WorkerPool {
public:
    WorkerPool();

    /// Calls work(0) to work(count - 1) in parallel, and returns when all calls have returned. `work` must
    /// not throw.
    void run(unsigned count, const std::function<void(unsigned)>& work);

    /// Sets how many threads can share the work of one call, including the caller. By default, this is the
    /// number of processors. For benchmarks.
    void setThreads(unsigned threads);

private:
    struct Job;

    void startHelpers();
    void help();
    void doParts(Job& job, std::unique_lock<std::mutex>& lock);
    void closeJob(Job& job);

    std::mutex m_mutex; // protects everything here and in the jobs
    std::condition_variable m_jobOpened;
    std::list<Job*> m_openJobs;         // those that helpers can still join
    std::atomic<bool> m_isOpen = false; // true if there are any; can be read without the lock
    unsigned m_threads;
    bool m_started = false;
};

/// Never destroyed, because a module may still use it while the process exits.
__attribute__((visibility("default"))) inline WorkerPool& workerPool = *new WorkerPool;

} // namespace Common::VideoProcessor
