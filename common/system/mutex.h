#pragma once

#include <boost/thread/mutex.hpp>
#include <boost/thread/recursive_mutex.hpp>

#include <cstdint>
#include <memory>

namespace Common {

/// A lock whose kind is chosen when it is built.
class Mutex {
public:
    enum Kind : std::int32_t {
        Recursive = 0,
        Plain = 1,
    };

    explicit Mutex(Kind kind = Recursive);
    ~Mutex();

    void lock();
    void unlock();

    class ScopedLock {
    public:
        explicit ScopedLock(const Mutex& mutex);
        ~ScopedLock();
        ScopedLock(const ScopedLock&) = delete;
        ScopedLock& operator=(const ScopedLock&) = delete;

    private:
        Mutex& m_mutex;
    };

private:
    std::unique_ptr<boost::mutex> m_plain;
    std::unique_ptr<boost::recursive_mutex> m_recursive;
};

} // namespace Common
