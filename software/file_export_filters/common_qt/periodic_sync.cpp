/*
 * A thread syncs the file until it is stopped or meets an error, which is then kept.
 */
#include "software/file_export_filters/common_qt/periodic_sync.h"

#include "common/system/file.h"

#include <chrono>

PeriodicSync::PeriodicSync(int file)
    : m_thread([this, file](const std::stop_token& stop) { run(file, stop); }) {}

std::string PeriodicSync::error() const {
    std::lock_guard lock(m_mutex);
    return m_error;
}

std::string PeriodicSync::stop() {
    m_thread.request_stop();
    // A thread can be joined only once, so `stop` must not be called twice.
    m_thread.join();
    return m_error;
}

void PeriodicSync::run(int file, const std::stop_token& stop) {
    std::unique_lock lock(m_mutex);
    while (m_error.empty()) {
        m_stopped.wait_for(lock, stop, std::chrono::seconds(1), [] { return false; });
        if (stop.stop_requested())
            return;
        // Unlocked, so that `error` needn't wait for the drive.
        lock.unlock();
        const std::string error = Common::File::sync(file);
        lock.lock();
        m_error = error;
    }
}
