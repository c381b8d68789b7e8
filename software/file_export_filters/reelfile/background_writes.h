#pragma once

#include <cstdint>

/// Writes to a file in the background while the program continues. With several writes in progress, the drive
/// is never idle. Not thread-safe.
class BackgroundWrites {
public:
    static constexpr int maxCount = 8;

    BackgroundWrites();
    /// No write may be in progress.
    ~BackgroundWrites();
    BackgroundWrites(const BackgroundWrites&) = delete;
    BackgroundWrites& operator=(const BackgroundWrites&) = delete;

    /// Starts a write. The data must remain valid until it has finished. Returns false if the system doesn't
    /// accept the write, because too many are in progress or because it doesn't support them.
    bool start(int file, std::uint64_t position, const void* data, std::uint64_t size);
    int count() const { return m_count; }

    struct Ended {
        std::uint64_t position;
        /// The number of bytes written. This can be less than requested, or 0.
        std::uint64_t size;
    };
    /// Waits until any of the writes has finished.
    Ended waitForOne();

private:
    unsigned long m_context = 0;
    int m_count = 0;
};
