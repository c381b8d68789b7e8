#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

class VideoLibraryFile;

/// Decouples the frames from the drive: whoever appends copies into chunks of memory, and a
/// thread of the cache writes full chunks to the file, one after another and past the system's
/// cache, and syncs the file once a second. Appending waits while all chunks are full, so nothing is ever
/// dropped.
///
/// One thread appends and flushes. The chunk being filled is its own; `m_fullChunks` chunks
/// before that one belong to the cache's thread.
class WriteCache {
public:
    static constexpr std::uint64_t totalSize = 262'144'000;

    /// What is appended goes to the file from the position on. `beforeSync` runs on the cache's
    /// thread. Raises without memory.
    WriteCache(VideoLibraryFile& file, std::uint64_t position, std::uint64_t chunkSize,
               std::function<void()> beforeSync);
    ~WriteCache();
    WriteCache(const WriteCache&) = delete;
    WriteCache& operator=(const WriteCache&) = delete;

    /// Without data, the bytes keep what the chunk held before. False once a write has failed.
    bool append(const void* data, std::uint64_t size);
    /// What was appended so far is whole. It reaches the drive within about a second, even
    /// when nothing more comes to fill the chunk.
    void commit() { m_committed = m_filled; }
    /// Writes what is left and ends the cache. False when any write has failed.
    bool flush();

    /// The position in the file at which the drive is full, as of the last chunk written.
    std::uint64_t driveEnd() const { return m_driveEnd; }
    /// Up to here no power cut takes anything.
    std::uint64_t syncedEnd() const { return m_syncedEnd; }
    /// Why the first write failed; valid after `append` or `flush` answered false.
    std::string error() const;

private:
    std::uint8_t* chunk(std::uint64_t number) const;
    void writeChunks();
    void write(std::uint64_t chunkNumber, std::uint64_t size);
    void sync();
    /// The first step that raises ends the writing.
    template <typename Step>
    void attempt(Step step);

    VideoLibraryFile& m_file;
    const std::function<void()> m_beforeSync;
    const std::uint64_t m_begin;
    const std::uint64_t m_chunkSize;
    const std::uint64_t m_chunkCount;
    struct Unmap {
        void operator()(void* memory) const;
    };
    const std::unique_ptr<void, Unmap> m_memory;
    std::uint8_t* const m_chunks;

    /// Of the appending thread: the chunk being filled, counted from the first ever, and its bytes.
    std::uint64_t m_chunkNumber = 0;
    std::uint64_t m_filled = 0;

    /// Of the chunk being filled, what the cache's thread may write ahead; reset under the mutex.
    std::atomic<std::uint64_t> m_committed = 0;

    std::atomic<std::uint64_t> m_driveEnd;
    std::atomic<std::uint64_t> m_syncedEnd;
    /// Of whoever writes.
    std::uint64_t m_writtenEnd;
    std::atomic<bool> m_hasFailed = false;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by the mutex.
    std::uint64_t m_fullChunks = 0;
    bool m_isClosing = false;
    std::string m_error;

    std::thread m_thread;
};
