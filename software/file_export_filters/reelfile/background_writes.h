#pragma once

#include <cstdint>

/// Writes that the system carries out while the program goes on: with several under way a drive
/// never idles. One thread uses it.
class BackgroundWrites {
public:
    static constexpr int maxCount = 8;

    BackgroundWrites();
    /// Once none is under way.
    ~BackgroundWrites();
    BackgroundWrites(const BackgroundWrites&) = delete;
    BackgroundWrites& operator=(const BackgroundWrites&) = delete;

    /// The data stays until the write has ended. False when the system doesn't take it: too many are
    /// under way, or it does no such writes.
    bool start(int file, std::uint64_t position, const void* data, std::uint64_t size);
    int count() const { return m_count; }

    struct Ended {
        std::uint64_t position;
        /// What the drive took, which may be less than all, or nothing.
        std::uint64_t size;
    };
    /// Waits for any of them.
    Ended waitForOne();

private:
    unsigned long m_context = 0;
    int m_count = 0;
};
