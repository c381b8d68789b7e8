#pragma once

#include <chrono>

namespace Common {

/// Ends a thread's wait for something that can be read, from any other thread.
class WakeUp {
public:
    /// Raises `std::system_error`.
    WakeUp();
    WakeUp(const WakeUp&) = delete;
    WakeUp& operator=(const WakeUp&) = delete;
    ~WakeUp();

    /// From now on nobody waits, until `reset`.
    void call();
    void reset();

    /// False: there was nothing to read in time.
    bool awaitReadable(int handle, std::chrono::milliseconds longest) const;

private:
    const int m_handle;
};

} // namespace Common
