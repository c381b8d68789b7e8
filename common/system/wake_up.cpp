/*
 * Ends another thread's poll through a non-blocking eventfd, polled next to the caller's handle,
 * whose counter stays above zero and ends further waits until a read clears it.
 */
#include "common/system/wake_up.h"

#include <cerrno>
#include <system_error>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace Common {

WakeUp::WakeUp() : m_handle(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (m_handle < 0)
        throw std::system_error(errno, std::generic_category());
}

WakeUp::~WakeUp() {
    close(m_handle);
}

void WakeUp::call() {
    eventfd_write(m_handle, 1);
}

void WakeUp::reset() {
    eventfd_t count;
    // If the counter is already zero, EFD_NONBLOCK makes this read fail at once instead of
    // blocking.
    eventfd_read(m_handle, &count);
}

bool WakeUp::awaitReadable(int handle, std::chrono::milliseconds longest) const {
    pollfd handles[] = {{handle, POLLIN, 0}, {m_handle, POLLIN, 0}};
    return poll(handles, 2, int(longest.count())) > 0 && handles[0].revents != 0;
}

} // namespace Common
