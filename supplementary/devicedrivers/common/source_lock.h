#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace DeviceDriver {

/// Nobody fetches a frame while its source changes: the acquisition thread and whoever changes the source
/// take turns.
class SourceLock {
public:
    /// In the acquisition thread, before it takes a frame from the source. It waits a moment for its turn,
    /// and until `isReady`, which is only asked while nobody changes the source. False: it has to ask again.
    template <typename IsReady>
    bool tryBeginFetch(IsReady isReady) {
        // A change may last for seconds, and the host may want to stop meanwhile.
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

    /// Stands around whatever changes the source. Some may lie within each other.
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
    // Guarded by `m_mutex`.
    int m_activeChanges = 0;
    bool m_isFetching = false;
};

} // namespace DeviceDriver
