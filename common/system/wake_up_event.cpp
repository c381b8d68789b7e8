/*
 * Polls the caller's handle together with an eventfd, whose counter serves as a flag: a write
 * makes it readable and so ends present and later waits, and a read returns it to zero.
 */
#include "common/system/wake_up_event.h"

#include <cerrno>
#include <system_error>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace Common {

WakeUpEvent::WakeUpEvent() : m_handle(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (m_handle < 0)
        throw std::system_error(errno, std::generic_category());
}

WakeUpEvent::~WakeUpEvent() {
    close(m_handle);
}

void WakeUpEvent::set() {
    eventfd_write(m_handle, 1);
}

void WakeUpEvent::reset() {
    eventfd_t count;
    eventfd_read(m_handle, &count);
}

bool WakeUpEvent::waitUntilReadable(int handle, std::chrono::milliseconds timeout) const {
    pollfd handles[] = {{handle, POLLIN, 0}, {m_handle, POLLIN, 0}};
    // If both handles are ready, the data wins and the result is true.
    return poll(handles, 2, int(timeout.count())) > 0 && handles[0].revents != 0;
}

} // namespace Common
