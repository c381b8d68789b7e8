#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace DeviceDriver {

/// Keeps the acquisition thread from fetching frames while their source is being changed, for example because
/// the camera is replaced. To change the source, create a `SourceChange`. The acquisition thread calls
/// `tryBeginFetch` before it fetches a frame, and `endFetch` afterwards.
class SourceLock {
public:
    /// Waits up to 100 ms until the source isn't being changed and `isReady` returns true. Returns false if
    /// that takes longer; the caller must then try again before it uses the source. `isReady` is only called
    /// while the source isn't being changed. Called on the acquisition thread.
    template <typename IsReady>
    bool tryBeginFetch(IsReady isReady) {
        // Don't wait longer: a change can take seconds, and the host may want to stop the camera in the
        // meantime.
        constexpr std::chrono::milliseconds timeout{100};
        std::unique_lock lock(m_mutex);
        m_isFetching = m_changed.wait_for(lock, timeout, [&] { return m_activeChanges == 0 && isReady(); });
        return m_isFetching;
    }
    void endFetch() {
        const std::lock_guard lock(m_mutex);
        m_isFetching = false;
        m_changed.notify_all();
    }

    /// Must exist while the source is being changed. The constructor ends the acquisition thread's wait for a
    /// frame, and returns once that thread no longer uses the source. Can be nested.
    class SourceChange {
    public:
        /// `endWait` ends the acquisition thread's wait for a frame.
        template <typename EndWait>
        SourceChange(SourceLock& sourceLock, EndWait endWait) : m_sourceLock(sourceLock) {
            std::unique_lock lock(sourceLock.m_mutex);
            ++sourceLock.m_activeChanges;
            lock.unlock();
            endWait();
            lock.lock();
            sourceLock.m_changed.wait(lock, [&] { return !sourceLock.m_isFetching; });
        }
        SourceChange(const SourceChange&) = delete;
        SourceChange& operator=(const SourceChange&) = delete;
        ~SourceChange() {
            const std::lock_guard lock(m_sourceLock.m_mutex);
            --m_sourceLock.m_activeChanges;
            m_sourceLock.m_changed.notify_all();
        }

    private:
        SourceLock& m_sourceLock;
    };
    bool isSourceChanging() const {
        const std::lock_guard lock(m_mutex);
        return m_activeChanges != 0;
    }

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    int m_activeChanges = 0;
    bool m_isFetching = false;
};

} // namespace DeviceDriver
