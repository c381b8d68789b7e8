#pragma once

#include <chrono>

namespace Common {

/// Allows other threads to interrupt a thread that is waiting for data.
class WakeUpEvent {
public:
    /// Throws `std::system_error` on failure.
    WakeUpEvent();
    WakeUpEvent(const WakeUpEvent&) = delete;
    WakeUpEvent& operator=(const WakeUpEvent&) = delete;
    ~WakeUpEvent();

    /// Ends the wait. Until `reset` is called, new waits end immediately.
    void set();
    void reset();

    /// Waits until `handle` can be read, and returns true. Returns false if it still can't be read when the
    /// time is up or the event is set.
    bool waitUntilReadable(int handle, std::chrono::milliseconds timeout) const;

private:
    const int m_handle;
};

} // namespace Common
