/*
 * Wraps POSIX shared memory and named semaphores for exchanging data with another program of the
 * same user. A `SharedBlock` opens memory that already exists and keeps its descriptor, through
 * which it is locked, measured, read and written without mapping it. A `SharedEvent` creates its
 * semaphore if necessary and uses it as a flag that `wait` resets. Both check the owner through
 * `openOwn`, and opening fails with an exception that names the object.
 */
#include "supplementary/filefilt/shared_memory.h"

#include <cerrno>
#include <cstring>
#include <ctime>
#include <stdexcept>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

[[noreturn]] void fail(const std::string& name, const std::string& reason) {
    throw std::runtime_error("The shared memory \"" + name + "\" can't be used: " + reason);
}

/// Opens shared memory of the current user. Memory of other users is rejected, because they could change it
/// unexpectedly, or terminate this process.
int openOwn(const std::string& name) {
    const int file = shm_open(('/' + name).c_str(), O_RDWR, 0);
    if (file < 0)
        fail(name, std::strerror(errno));
    struct stat status {};
    if (fstat(file, &status) == 0 && status.st_uid == geteuid())
        return file;
    // Nothing owns the descriptor yet and `fail` throws, so close it first.
    close(file);
    fail(name, "it belongs to another user.");
}

} // namespace

bool SharedBlock::exists(const std::string& name) {
    const int file = shm_open(('/' + name).c_str(), O_RDWR, 0);
    if (file >= 0)
        close(file);
    // Errors other than a missing name, such as denied access, count as existing. `errno` is only
    // read if opening failed.
    return file >= 0 || errno != ENOENT;
}

SharedBlock::SharedBlock(const std::string& name) : m_file(openOwn(name)) {}

SharedBlock::~SharedBlock() {
    close(m_file);
}

// Tells whether the name now leads to other memory than the block opened here. The descriptor
// keeps the old memory alive even after its name is removed. Returns false if the name can't be
// opened at present.
bool SharedBlock::isReplaced(const std::string& name) const {
    struct stat own {
    }, other{};
    const int file = shm_open(('/' + name).c_str(), O_RDONLY, 0);
    const bool isFound = file >= 0 && fstat(file, &other) == 0;
    if (file >= 0)
        close(file);
    return isFound && fstat(m_file, &own) == 0 && own.st_ino != other.st_ino;
}

// Doesn't wait: returns false if the lock is held through another opening of the block. There is
// no unlock function; closing the descriptor in the destructor gives up the lock.
bool SharedBlock::lock() {
    return flock(m_file, LOCK_EX | LOCK_NB) == 0;
}

// Returns 0 if the size can't be determined, just like for an empty block.
std::uint64_t SharedBlock::size() const {
    struct stat status {};
    return fstat(m_file, &status) == 0 ? std::uint64_t(status.st_size) : 0;
}

void SharedBlock::read(void* to, std::size_t size, off_t from) const {
    for (auto* bytes = static_cast<char*>(to); size > 0;) {
        // May deliver fewer bytes than requested, so the loop continues behind them. A count of 0
        // means the end of the memory.
        const ssize_t count = pread(m_file, bytes, size, from);
        if (count <= 0)
            throw std::runtime_error("The shared memory ends too early.");
        bytes += count;
        from += count;
        size -= std::size_t(count);
    }
}

void SharedBlock::write(const void* from, std::size_t size, off_t to) const {
    // A partial write counts as a failure and isn't continued.
    if (pwrite(m_file, from, size, to) != ssize_t(size))
        throw std::runtime_error("The shared memory can't be written.");
}

SharedEvent::SharedEvent(const std::string& name) {
    // The mode and the initial value 0 only apply if the semaphore is new. An existing one keeps
    // its value.
    sem_t* const semaphore = sem_open(('/' + name).c_str(), O_CREAT, 0600, 0);
    if (semaphore == SEM_FAILED)
        fail(name, std::strerror(errno));
    // Stored before the owner is checked, so that it is released if the check throws.
    m_semaphore.reset(semaphore);
    // Semaphores are files next to the shared blocks. Check the owner here, too.
    close(openOwn("sem." + name));
}

void SharedEvent::set() {
    int value = 0;
    // Setting an event that is already set changes nothing, so several calls before a `wait`
    // normally wake it only once.
    if (sem_getvalue(m_semaphore.get(), &value) == 0 && value == 0)
        sem_post(m_semaphore.get());
}

bool SharedEvent::wait(std::chrono::milliseconds timeout) {
    timespec end{};
    clock_gettime(CLOCK_MONOTONIC, &end);
    // May exceed a second, which is carried over: 700 ms plus a timeout of 500 ms gives one more
    // second and 200 ms.
    const auto nanoseconds = end.tv_nsec + std::chrono::nanoseconds(timeout).count();
    end.tv_sec += nanoseconds / 1'000'000'000;
    end.tv_nsec = nanoseconds % 1'000'000'000;
    // The end is a fixed point in time, so repeating the call after a signal doesn't extend the
    // timeout. The monotonic clock is unaffected when the system time is changed.
    while (sem_clockwait(m_semaphore.get(), CLOCK_MONOTONIC, &end) != 0)
        if (errno != EINTR)
            return false;
    // Take any further posts, which are possible if two threads or processes set the event at the
    // same moment. Otherwise, the next `wait` would return too early.
    while (sem_trywait(m_semaphore.get()) == 0) {
    }
    return true;
}
