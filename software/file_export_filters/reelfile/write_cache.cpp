#include "software/file_export_filters/reelfile/write_cache.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include <sys/mman.h>

namespace {

constexpr std::uint64_t maxPieceSize = 4 << 20;
/// Reserves much space at a time, because writing stops during this, but never all of the free space.
constexpr std::uint64_t maxReserved = 1 << 30, minReserved = 16 << 20, shareReserved = 16;
/// How much of a recording a power cut can destroy.
constexpr std::chrono::seconds syncInterval(1);
constexpr std::uint64_t hugePage = 2 << 20;
constexpr std::uint64_t mappedSize = (WriteCache::totalSize / hugePage + 2) * hugePage;

/// Allocates memory with huge pages. Drives accept chunks in huge pages nearly twice as fast, because each
/// chunk is a single piece for them.
void* mapMemory() {
    void* memory = ::mmap(nullptr, mappedSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        Common::raiseUnlogged("There is not enough memory for the recording's cache.");
    ::madvise(memory, mappedSize, MADV_HUGEPAGE);
    return memory;
}

std::uint8_t* alignToHugePage(void* memory) {
    const auto address = reinterpret_cast<std::uintptr_t>(memory);
    return static_cast<std::uint8_t*>(memory) + (hugePage - address % hugePage) % hugePage;
}

} // namespace

// There are at least two chunks, so that one can be filled while the other one is being written.
WriteCache::WriteCache(VideoLibraryFile& file, std::uint64_t position, std::uint64_t chunkSize,
                       std::function<void(std::uint64_t)> beforeSync)
    : m_file(file),
      m_beforeSync(std::move(beforeSync)),
      m_chunkSize(FileLayout::roundUp(std::clamp<std::uint64_t>(chunkSize, 1, totalSize / 2))),
      m_maxFileSize(Common::File::maxFileSize(file.descriptor())),
      m_memory(mapMemory()),
      m_chunks(alignToHugePage(m_memory.get())),
      m_begunEnd(position),
      m_recentBegin(position),
      m_reservedEnd(position),
      m_driveEnd(position + file.availableSpace()),
      m_writtenEnd(position),
      m_syncedEnd(position) {
    for (std::uint64_t i = 0; i < totalSize / m_chunkSize; ++i)
        m_freeChunks.insert(m_chunks + i * m_chunkSize);
    m_file.setDirect(true);
    try {
        m_writingThread = std::thread([this] { writeChunks(); });
        m_syncingThread = std::thread([this] { keepSynced(); });
    } catch (...) {
        flush();
        throw;
    }
}

WriteCache::~WriteCache() {
    flush();
}

void WriteCache::Unmap::operator()(void* memory) const {
    ::munmap(memory, mappedSize);
}

bool WriteCache::append(const void* data, std::uint64_t size) {
    const auto* next = static_cast<const std::uint8_t*>(data);
    while (size > 0) {
        if (m_filled == 0) {
            std::unique_lock lock(m_mutex);
            m_changed.wait(lock, [this] { return !m_freeChunks.empty() || m_hasFailed; });
            if (!m_hasFailed)
                m_chunk = m_freeChunks.extract(m_freeChunks.begin()).value();
        }
        if (m_hasFailed)
            return flush();
        const std::uint64_t part = std::min(size, m_chunkSize - m_filled);
        if (next) {
            std::memcpy(m_chunk + m_filled, next, part);
            next += part;
        }
        size -= part;
        m_filled += part;
        if (m_filled == m_chunkSize) {
            std::lock_guard lock(m_mutex);
            m_fullChunks.push_back(m_chunk);
            m_filled = m_committed = 0;
            m_changed.notify_all();
        }
    }
    return true;
}

// Writing

void WriteCache::writeChunks() {
    auto nextSync = std::chrono::steady_clock::now() + syncInterval;
    std::uint64_t lastSyncEnd = m_begunEnd;
    while (!m_hasFailed) {
        std::unique_lock lock(m_mutex);
        if (m_pieces.empty())
            m_changed.wait_until(lock, nextSync,
                                 [this] { return !m_fullChunks.empty() || m_isClosing || m_hasFailed; });
        const bool isClosing = m_isClosing;
        const bool canBegin = !m_fullChunks.empty() && m_pieces.size() < BackgroundWrites::maxCount;
        const Piece piece = canBegin ? takeFullChunks() : beginningOfChunk(m_committed);
        lock.unlock();

        const bool isSyncDue = std::chrono::steady_clock::now() >= nextSync;
        if (canBegin)
            begin(piece);
        else if (!m_pieces.empty())
            waitForPiece();
        else if (isClosing)
            return;
        else if (isSyncDue)
            // Write the beginning of the chunk, because with a slow camera, a crash would otherwise destroy
            // minutes. The chunk is written again when it is full.
            writeNow(piece);
        if (isSyncDue) {
            lock.lock();
            m_isSyncDue = true;
            m_changed.notify_all();
            nextSync = std::chrono::steady_clock::now() + syncInterval;
            m_recentBegin = std::exchange(lastSyncEnd, m_begunEnd);
        }
    }
    while (m_writes.count() > 0)
        waitForPiece();
}

WriteCache::Piece WriteCache::takeFullChunks() {
    Piece piece{m_begunEnd, m_begunEnd, m_fullChunks.front(), m_begunEnd};
    // If the drive can't keep up, it is faster to write several small chunks at once.
    do {
        m_fullChunks.pop_front();
        piece.end += m_chunkSize;
    } while (!m_fullChunks.empty() && m_fullChunks.front() == piece.data + piece.size() &&
             piece.size() + m_chunkSize <= maxPieceSize);
    m_begunEnd = piece.end;
    return piece;
}

WriteCache::Piece WriteCache::beginningOfChunk(std::uint64_t size) const {
    return {m_begunEnd, m_begunEnd + size, m_chunk, m_begunEnd};
}

void WriteCache::begin(const Piece& piece) {
    m_pieces.push_back(piece);
    if (tryReserveSpaceAfter(piece.end) &&
        m_writes.start(m_file.descriptor(), piece.position, piece.data, piece.size()))
        return;
    // Wait for all other pieces before writing this one, so that a crash leaves no gap.
    while (m_writes.count() > 0)
        waitForPiece();
    finish(m_pieces.back());
}

bool WriteCache::tryReserveSpaceAfter(std::uint64_t end) {
    if (end >= m_reservedEnd && m_canReserve) {
        // Reserve no more than the next seconds need, because the program uses the free space to calculate
        // how long it can still record. For slow cameras, one write at a time is enough.
        const std::uint64_t size =
            std::min({end - m_recentBegin, m_file.availableSpace() / shareReserved, maxReserved});
        if (size < minReserved)
            return false;
        const std::uint64_t reservedEnd = FileLayout::roundUp(end + size);
        m_canReserve = m_file.reserve(m_reservedEnd, reservedEnd);
        if (m_canReserve)
            m_reservedEnd = reservedEnd;
    }
    return end < m_reservedEnd;
}

void WriteCache::waitForPiece() {
    const BackgroundWrites::Ended ended = m_writes.waitForOne();
    Piece& piece = *std::ranges::find(m_pieces, ended.position, &Piece::position);
    piece.reached += ended.size;
    finish(piece);
}

void WriteCache::finish(Piece& piece) {
    // The drive may be full, or may not allow writes that bypass the system's cache.
    if (!piece.isWritten() && !m_hasFailed)
        writeRest(piece);
    if (piece.isWritten()) {
        std::lock_guard lock(m_mutex);
        for (std::uint64_t i = 0; i < piece.size(); i += m_chunkSize)
            m_freeChunks.insert(piece.data + i);
        m_changed.notify_all();
    }
    std::uint64_t end = m_writtenEnd;
    while (!m_pieces.empty() && m_pieces.front().isWritten()) {
        end = m_pieces.front().end;
        m_pieces.pop_front();
    }
    setWrittenEnd(m_pieces.empty() ? end : m_pieces.front().reached);
}

void WriteCache::writeRest(Piece& piece) {
    attempt([&] {
        m_file.write(piece.reached, piece.data + (piece.reached - piece.position), piece.end - piece.reached,
                     &piece.reached);
    });
}

void WriteCache::writeNow(Piece piece) {
    if (piece.end > m_writtenEnd) {
        writeRest(piece);
        setWrittenEnd(piece.reached);
    }
}

void WriteCache::setWrittenEnd(std::uint64_t end) {
    m_writtenEnd = std::max<std::uint64_t>(m_writtenEnd, end);
    m_driveEnd = std::max<std::uint64_t>(m_writtenEnd, m_reservedEnd) + m_file.availableSpace();
}

// Syncing

void WriteCache::keepSynced() {
    // From now on, there is a recording even after a power cut.
    sync();
    // Allocate the memory before the frames need it, but only a little at a time, because other threads can't
    // get memory in the meantime.
    for (std::uint64_t begin = 0; begin < totalSize && !m_isClosing; begin += hugePage)
        ::madvise(m_chunks + begin, hugePage, MADV_POPULATE_WRITE);
    while (true) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_isSyncDue || m_isClosing || m_hasFailed; });
        if (m_isClosing || m_hasFailed)
            return;
        m_isSyncDue = false;
        lock.unlock();
        sync();
    }
}

void WriteCache::sync() {
    if (!m_hasFailed)
        attempt([this] { m_beforeSync(m_syncedEnd); });
    const std::uint64_t end = m_writtenEnd;
    // The system reports only once that it couldn't write some data to the drive.
    m_canSync = m_canSync && attempt([this] { m_file.sync(); });
    if (m_canSync)
        m_syncedEnd = end;
}

template <typename Step>
bool WriteCache::attempt(Step step) {
    try {
        step();
        return true;
    } catch (...) {
        std::lock_guard lock(m_mutex);
        if (!m_hasFailed)
            m_error = Common::currentExceptionText();
        m_hasFailed = true;
        m_changed.notify_all();
        return false;
    }
}

bool WriteCache::flush() {
    if (!m_isClosing) {
        {
            std::lock_guard lock(m_mutex);
            m_isClosing = true;
            m_changed.notify_all();
        }
        for (std::thread* thread : {&m_writingThread, &m_syncingThread})
            if (thread->joinable())
                thread->join();
        if (!m_hasFailed)
            writeNow(beginningOfChunk(m_filled));
        // If the drive is full, keep what it has accepted.
        sync();
        m_file.setDirect(false);
    }
    return !m_hasFailed;
}
