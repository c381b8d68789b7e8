#pragma once

#include "software/file_export_filters/reelfile/background_writes.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>

class VideoLibraryFile;

/// Decouples the frames of a recording from the drive. `append` copies them into chunks of memory. One thread
/// of the cache writes full chunks to the file, past the system's cache and several at a time. A second
/// thread syncs the file once a second. `append` waits while all chunks are full, so nothing is ever dropped.
///
/// The cache writes several chunks at a time only into space that it has reserved in the file. After a crash,
/// there may be gaps in that space. Nothing after the first gap counts, unless the recording was closed.
///
/// One thread appends and flushes. The chunk being filled belongs to that thread. The full chunks belong to
/// the writing thread until the drive has them.
class WriteCache {
public:
    static constexpr std::uint64_t totalSize = 262'144'000;

    /// Writes appended data to the file, beginning at `position`. `beforeSync` is called before each sync,
    /// with the current `syncedEnd`, until a write fails. It runs on a thread of the cache, and for the last
    /// time on the thread that calls `flush`. Throws if there isn't enough memory.
    WriteCache(VideoLibraryFile& file, std::uint64_t position, std::uint64_t chunkSize,
               std::function<void(std::uint64_t)> beforeSync);
    ~WriteCache();
    WriteCache(const WriteCache&) = delete;
    WriteCache& operator=(const WriteCache&) = delete;

    /// If `data` is null, the appended bytes can have any value. Returns false once a write has failed. The
    /// cache is then flushed.
    bool append(const void* data, std::uint64_t size);
    /// Marks everything appended so far as complete. It reaches the drive within about a second, even if the
    /// chunk doesn't become full.
    void commit() { m_committed = m_filled; }
    /// Writes everything that is left and ends the cache. Returns false if any write has failed.
    bool flush();

    /// The position in the file at which the drive is full, as of the last chunk written.
    std::uint64_t driveEnd() const { return m_driveEnd; }
    /// Maximum size of files on the drive.
    std::uint64_t maxFileSize() const { return m_maxFileSize; }
    /// Everything before this position is safe from power cuts.
    std::uint64_t syncedEnd() const { return m_syncedEnd; }
    /// Returns true if the drive has confirmed all data that it accepted.
    bool isSynced() const { return m_canSync; }
    /// Why the first write failed. Only valid after `append` or `flush` has returned false.
    const std::string& error() const { return m_error; }

private:
    /// One or more full chunks that are being written to the drive.
    struct Piece {
        std::uint64_t position;
        std::uint64_t end;
        std::uint8_t* data;
        /// End of the part that has been written.
        std::uint64_t reached;

        std::uint64_t size() const { return end - position; }
        bool isWritten() const { return reached == end; }
    };

    void writeChunks();
    Piece takeFullChunks();
    /// Returns the first bytes of the chunk being filled.
    Piece beginningOfChunk(std::uint64_t size) const;
    void begin(const Piece& piece);
    /// Reserves space after `end` if the file has none there. Returns false if there still isn't any.
    bool tryReserveSpaceAfter(std::uint64_t end);
    void waitForPiece();
    void finish(Piece& piece);
    void writeRest(Piece& piece);
    /// Does nothing if the piece was already written.
    void writeNow(Piece piece);
    void setWrittenEnd(std::uint64_t end);

    void keepSynced();
    void sync();

    /// Runs a step. If it throws, stores the error, ends the writing and returns false.
    template <typename Step>
    bool attempt(Step step);

    VideoLibraryFile& m_file;
    const std::function<void(std::uint64_t)> m_beforeSync;
    const std::uint64_t m_chunkSize;
    const std::uint64_t m_maxFileSize;
    struct Unmap {
        void operator()(void* memory) const;
    };
    const std::unique_ptr<void, Unmap> m_memory;
    std::uint8_t* const m_chunks;

    /// The chunk being filled. Only changed while `m_mutex` is locked.
    std::uint8_t* m_chunk = nullptr;
    /// Number of bytes in this chunk. Used only on the appending thread.
    std::uint64_t m_filled = 0;
    /// How many of these bytes can be written before the chunk is full. Only reset while `m_mutex` is locked.
    std::atomic<std::uint64_t> m_committed = 0;

    // Used only on the writing thread.
    BackgroundWrites m_writes;
    /// In the order of their positions.
    std::deque<Piece> m_pieces;
    std::uint64_t m_begunEnd;
    /// The value of `m_begunEnd` one or two seconds ago.
    std::uint64_t m_recentBegin;
    std::uint64_t m_reservedEnd;
    bool m_canReserve = true;

    /// Used only by the thread that syncs, until the cache is flushed.
    bool m_canSync = true;

    std::atomic<std::uint64_t> m_driveEnd;
    /// The file has no gap before this position.
    std::atomic<std::uint64_t> m_writtenEnd;
    std::atomic<std::uint64_t> m_syncedEnd;
    std::atomic<bool> m_hasFailed = false;
    std::atomic<bool> m_isClosing = false;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    /// The one with the lowest address is filled next. So if the drive keeps up, only few chunks are ever
    /// used.
    std::set<std::uint8_t*> m_freeChunks;
    std::deque<std::uint8_t*> m_fullChunks;
    bool m_isSyncDue = false;
    std::string m_error;

    std::thread m_writingThread;
    std::thread m_syncingThread;
};
