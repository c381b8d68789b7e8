#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include <semaphore.h>
#include <sys/types.h>

/// Shared memory that another program of the same user has made. It is read and written as a file: a
/// mapped one that its owner shortens would end this process.
class SharedBlock {
public:
    static bool exists(const std::string& name);
    /// Raises `std::runtime_error`.
    explicit SharedBlock(const std::string& name);
    SharedBlock(const SharedBlock&) = delete;
    SharedBlock& operator=(const SharedBlock&) = delete;
    ~SharedBlock();

    /// Its name leads to another block by now.
    bool isReplaced(const std::string& name) const;
    /// For as long as it is open. False: another one holds it.
    bool lock();
    std::uint64_t size() const;
    /// Raises `std::runtime_error` when the block ends before that.
    void read(void* to, std::size_t size, off_t from) const;
    void write(const void* from, std::size_t size, off_t to) const;

private:
    const int m_file;
};

/// Set or not. Who waits for it takes it back at the same time.
class SharedEvent {
public:
    /// Makes it when there is none. Raises `std::runtime_error`.
    explicit SharedEvent(const std::string& name);

    void set();
    /// Takes back all that was set. False: it wasn't set in time.
    bool wait(std::chrono::milliseconds timeout);

private:
    struct Close {
        void operator()(sem_t* semaphore) const { sem_close(semaphore); }
    };
    std::unique_ptr<sem_t, Close> m_semaphore;
};
