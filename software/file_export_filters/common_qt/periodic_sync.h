#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

/// Syncs a growing file to the drive once a second, on its own thread. So a power cut costs no more than the
/// last second, and no frame has to wait for the drive.
class PeriodicSync {
public:
    /// The file must stay open as long as this object exists.
    explicit PeriodicSync(int file);

    /// Returns why some data isn't on the drive, or an empty string if there was no error. The system reports
    /// such errors only once, so they are stored here.
    std::string error() const;
    /// Waits for a sync in progress and ends the thread. Returns the same as `error`.
    std::string stop();

private:
    void run(int file, const std::stop_token& stop);

    mutable std::mutex m_mutex;
    std::condition_variable_any m_stopped;
    /// Protected by `m_mutex`.
    std::string m_error;
    std::jthread m_thread;
};
