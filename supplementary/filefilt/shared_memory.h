#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include <semaphore.h>
#include <sys/types.h>

/// Shared memory created by another program of the same user. It is read and written like a file. If it were
/// mapped, the other program could terminate this process by truncating it.
class SharedBlock {
public:
    static bool exists(const std::string& name);
    /// Throws `std::runtime_error` if the memory can't be used.
    explicit SharedBlock(const std::string& name);
    SharedBlock(const SharedBlock&) = delete;
    SharedBlock& operator=(const SharedBlock&) = delete;
    ~SharedBlock();

    /// Returns true if `name` now refers to another block.
    bool isReplaced(const std::string& name) const;
    /// Locks the block until it is closed. Returns false if it is already locked.
    bool lock();
    std::uint64_t size() const;
    /// Throws `std::runtime_error` if the block is too short.
    void read(void* to, std::size_t size, off_t from) const;
    void write(const void* from, std::size_t size, off_t to) const;

private:
    const int m_file;
};

/// An event that is either set or not set. Waiting for the event also resets it.
class SharedEvent {
public:
    /// Creates the event if it doesn't exist. Throws `std::runtime_error` on failure.
    explicit SharedEvent(const std::string& name);

    void set();
    /// Waits until the event is set, then resets it. Returns false if it wasn't set in time.
    bool wait(std::chrono::milliseconds timeout);

private:
    struct Close {
        void operator()(sem_t* semaphore) const { sem_close(semaphore); }
    };
    std::unique_ptr<sem_t, Close> m_semaphore;
};
