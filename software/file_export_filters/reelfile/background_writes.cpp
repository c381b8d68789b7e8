/*
 * Hands writes to the kernel through the system calls of Linux's native asynchronous I/O. Each
 * successful `start` must be matched by one `waitForOne` before destruction, because the
 * destructor passes the context on to the next object.
 */
#include "software/file_export_filters/reelfile/background_writes.h"

#include <algorithm>
#include <atomic>
#include <cerrno>

#include <linux/aio_abi.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

/// The I/O context of a recording that has ended. It is kept for the next recording, because the system needs
/// 50 ms to destroy a context.
std::atomic<unsigned long> spareContext = 0;

} // namespace

BackgroundWrites::BackgroundWrites() : m_context(spareContext.exchange(0)) {
    if (m_context == 0 && ::syscall(SYS_io_setup, maxCount, &m_context) != 0)
        m_context = 0;
}

BackgroundWrites::~BackgroundWrites() {
    if (const unsigned long other = spareContext.exchange(m_context))
        ::syscall(SYS_io_destroy, other);
}

bool BackgroundWrites::start(int file, std::uint64_t position, const void* data, std::uint64_t size) {
    if (m_context == 0 || m_count == maxCount)
        return false;
    iocb write{};
    // The kernel returns this value in `event.data`. It identifies the write, because writes can
    // finish in any order.
    write.aio_data = position;
    write.aio_lio_opcode = IOCB_CMD_PWRITE;
    write.aio_fildes = std::uint32_t(file);
    write.aio_buf = reinterpret_cast<std::uintptr_t>(data);
    write.aio_nbytes = size;
    write.aio_offset = std::int64_t(position);
    iocb* writes[] = {&write};
    if (::syscall(SYS_io_submit, m_context, 1, writes) != 1)
        return false;
    ++m_count;
    return true;
}

BackgroundWrites::Ended BackgroundWrites::waitForOne() {
    io_event event{};
    while (::syscall(SYS_io_getevents, m_context, 1, 1, &event, nullptr) != 1 && errno == EINTR)
        ;
    --m_count;
    // A negative result is an error code, which is reported as 0 bytes written.
    return {event.data, std::uint64_t(std::max<std::int64_t>(event.res, 0))};
}
