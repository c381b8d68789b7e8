#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

/// The frames that were received from a camera, until the driver takes them. If the oldest one has waited for
/// more than two seconds when another arrives, all waiting frames are dropped. The queue then continues with
/// the next key frame, because the frames before it can't be decoded without the dropped ones. Thread-safe.
class FrameQueue {
public:
    struct Entry {
        Rtp::Frame frame;
        /// Time of arrival by the program's clock, in ticks of 100 ns.
        std::uint64_t time;
        bool isJpeg;
        std::chrono::steady_clock::time_point arrival = std::chrono::steady_clock::now();
    };

    void push(Entry entry);
    /// Waits up to `timeout` for the next frame. Returns nothing if there is none, or if `isStopped` becomes
    /// true. After setting `isStopped`, call `wake` to end the wait.
    std::optional<Entry> take(std::chrono::milliseconds timeout, const std::atomic<bool>& isStopped);
    void wake();
    void clear();
    /// Returns true if frames were dropped since the last call because the driver didn't take them in time.
    bool takeOverflow();
    /// Must be called when packets from the camera were lost.
    void addLoss() { m_hasLoss = true; }
    /// Returns true if packets were lost since the last call.
    bool takeLoss() { return m_hasLoss.exchange(false); }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::atomic<bool> m_hasLoss = false;
    // Protected by `m_mutex`.
    std::deque<Entry> m_entries;
    bool m_isWaitingForKeyFrame = false;
    bool m_hasOverflowed = false;
};
