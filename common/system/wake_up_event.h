#pragma once

#include <chrono>

namespace Common {

/// Ends a thread's wait for something that can be read, from any other thread.
class WakeUpEvent {
public:
    /// Raises `std::system_error`.
    WakeUpEvent();
    WakeUpEvent(const WakeUpEvent&) = delete;
    WakeUpEvent& operator=(const WakeUpEvent&) = delete;
    ~WakeUpEvent();

    /// From now on nobody waits, until `reset`.
    void set();
    void reset();

    /// False: there was nothing to read in time.
    bool waitUntilReadable(int handle, std::chrono::milliseconds timeout) const;

private:
    const int m_handle;
};

} // namespace Common
