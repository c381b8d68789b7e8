#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace DeviceDriver {

/// Nobody fetches a frame while its source changes: the acquisition thread and whoever changes the source
/// take turns.
class SourceTurns {
public:
    /// In the acquisition thread, before it takes a frame from the source. It waits a moment for its turn,
    /// and until `isReady`, which is only asked while nobody changes the source. False: it has to ask again.
    template <typename IsReady>
    bool beginFetch(IsReady isReady) {
        // A change may last for seconds, and the host may want to stop meanwhile.
        constexpr std::chrono::milliseconds longestWait{100};
        std::unique_lock lock(m_mutex);
        m_isFetching = m_changed.wait_for(lock, longestWait, [&] { return m_exchanges == 0 && isReady(); });
        return m_isFetching;
    }
    void endFetch() {
        const std::lock_guard lock(m_mutex);
        m_isFetching = false;
        m_changed.notify_all();
    }

    /// Stands around whatever changes the source. Some may lie within each other.
    class Exchange {
    public:
        /// `endWait` ends the acquisition thread's wait for a frame.
        template <typename EndWait>
        Exchange(SourceTurns& turns, EndWait endWait) : m_turns(turns) {
            std::unique_lock lock(turns.m_mutex);
            ++turns.m_exchanges;
            lock.unlock();
            endWait();
            lock.lock();
            turns.m_changed.wait(lock, [&] { return !turns.m_isFetching; });
        }
        Exchange(const Exchange&) = delete;
        Exchange& operator=(const Exchange&) = delete;
        ~Exchange() {
            const std::lock_guard lock(m_turns.m_mutex);
            --m_turns.m_exchanges;
            m_turns.m_changed.notify_all();
        }

    private:
        SourceTurns& m_turns;
    };
    bool isExchanging() const {
        const std::lock_guard lock(m_mutex);
        return m_exchanges != 0;
    }

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by `m_mutex`.
    int m_exchanges = 0;
    bool m_isFetching = false;
};

} // namespace DeviceDriver
