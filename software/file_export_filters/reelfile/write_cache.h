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

    /// What is appended goes to the file from the position on. `beforeSync` runs on a thread of
    /// the cache, and is told the `syncedEnd`. Raises without memory.
    WriteCache(VideoLibraryFile& file, std::uint64_t position, std::uint64_t chunkSize,
               std::function<void(std::uint64_t)> beforeSync);
    ~WriteCache();
    WriteCache(const WriteCache&) = delete;
    WriteCache& operator=(const WriteCache&) = delete;

    /// Without data, the bytes keep what the chunk held before. False once a write has failed;
    /// the cache is flushed then.
    bool append(const void* data, std::uint64_t size);
    /// What was appended so far is whole. It reaches the drive within about a second, even
    /// when nothing more comes to fill the chunk.
    void commit() { m_committed = m_filled; }
    /// Writes what is left and ends the cache. False when any write has failed.
    bool flush();

    /// The position in the file at which the drive is full, as of the last chunk written.
    std::uint64_t driveEnd() const { return m_driveEnd; }
    /// No file of the drive can become longer.
    std::uint64_t maxFileSize() const { return m_maxFileSize; }
    /// Up to here no power cut takes anything.
    std::uint64_t syncedEnd() const { return m_syncedEnd; }
    /// Whether the drive has told so of all that it took.
    bool isSynced() const { return m_canSync; }
    /// Why the first write failed; valid after `append` or `flush` answered false.
    const std::string& error() const { return m_error; }

private:
    /// Some full chunks on their way to the drive.
    struct Piece {
        std::uint64_t position;
        std::uint64_t end;
        std::uint8_t* data;
        /// How far it has come.
        std::uint64_t reached;

        std::uint64_t size() const { return end - position; }
        bool isWritten() const { return reached == end; }
    };

    void writeChunks();
    Piece takeFullChunks();
    /// Of the chunk being filled.
    Piece beginningOfChunk(std::uint64_t size) const;
    void begin(const Piece& piece);
    /// Reserves space after `end` if the file has none there. False: the drive gives none.
    bool tryReserveSpaceAfter(std::uint64_t end);
    void waitForPiece();
    void finish(Piece& piece);
    void writeRest(Piece& piece);
    /// Unless it was written before.
    void writeNow(Piece piece);
    void setWrittenEnd(std::uint64_t end);

    void keepSynced();
    void sync();

    /// The first step that raises ends the writing.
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

    /// The chunk being filled; changed under the mutex.
    std::uint8_t* m_chunk = nullptr;
    /// Of the appending thread: the bytes in it.
    std::uint64_t m_filled = 0;
    /// Those of them that may be written ahead; reset under the mutex.
    std::atomic<std::uint64_t> m_committed = 0;

    // Of the writing thread.
    BackgroundWrites m_writes;
    /// In the order of their places.
    std::deque<Piece> m_pieces;
    std::uint64_t m_begunEnd;
    /// Where that was a second or two ago.
    std::uint64_t m_recentBegin;
    std::uint64_t m_reservedEnd;
    bool m_canReserve = true;

    /// Of whoever syncs.
    bool m_canSync = true;

    std::atomic<std::uint64_t> m_driveEnd;
    /// Up to here the file has no gap.
    std::atomic<std::uint64_t> m_writtenEnd;
    std::atomic<std::uint64_t> m_syncedEnd;
    std::atomic<bool> m_hasFailed = false;
    std::atomic<bool> m_isClosing = false;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by the mutex.
    /// The lowest is filled next: while the drive keeps up, few are ever touched.
    std::set<std::uint8_t*> m_freeChunks;
    std::deque<std::uint8_t*> m_fullChunks;
    bool m_isSyncDue = false;
    std::string m_error;

    std::thread m_writingThread;
    std::thread m_syncingThread;
};
