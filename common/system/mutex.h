#pragma once

#include <cstdint>
#include <mutex>

namespace Common {

/// A lock whose kind is chosen when it is built.
class Mutex {
public:
    enum Kind : std::int32_t {
        Recursive = 0,
        Plain = 1,
    };

    explicit Mutex(Kind kind = Recursive) : m_kind(kind) {}

    void lock() const;
    void unlock() const;

    class ScopedLock {
    public:
        explicit ScopedLock(const Mutex& mutex) : m_mutex(mutex) { m_mutex.lock(); }
        ~ScopedLock() { m_mutex.unlock(); }
        ScopedLock(const ScopedLock&) = delete;
        ScopedLock& operator=(const ScopedLock&) = delete;

    private:
        const Mutex& m_mutex;
    };

private:
    const Kind m_kind;
    // Only the one of our kind is used.
    mutable std::mutex m_plain;
    mutable std::recursive_mutex m_recursive;
};

} // namespace Common
