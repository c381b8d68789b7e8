#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

/// Syncs a growing file to the drive once a second, on its own thread. So a power cut costs no more than the
/// last second, and no frame has to wait for the drive.
class PeriodicSync {
public:
    /// The file must stay open as long as this lives.
    explicit PeriodicSync(int file);

    /// Why the drive lacks something. The system tells that once; empty while all is well.
    std::string error() const;
    /// Ends it, after a sync that is under way, and tells the same for the last time.
    std::string stop();

private:
    void run(int file, const std::stop_token& stop);

    mutable std::mutex m_mutex;
    std::condition_variable_any m_stopped;
    /// Guarded by the mutex.
    std::string m_error;
    std::jthread m_thread;
};
