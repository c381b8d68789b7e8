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
/// Much at a time, as the writing stops for it, but never all that is left.
constexpr std::uint64_t maxReserved = 1 << 30, minReserved = 16 << 20, shareReserved = 16;
/// So much a power cut may cost.
constexpr std::chrono::seconds syncInterval(1);
constexpr std::uint64_t hugePage = 2 << 20;
constexpr std::uint64_t mappedSize = (WriteCache::totalSize / hugePage + 2) * hugePage;

/// A drive takes chunks in huge pages nearly twice as fast: each is one piece for it.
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

// Two chunks at least: one is filled while the other is written.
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
            // A slow camera would lose minutes with a crash. The chunk is written again when it is full.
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
    // A drive that lags behind takes several small chunks at once faster.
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
    // One after another, a crash leaves no gap.
    while (m_writes.count() > 0)
        waitForPiece();
    finish(m_pieces.back());
}

bool WriteCache::tryReserveSpaceAfter(std::uint64_t end) {
    if (end >= m_reservedEnd && m_canReserve) {
        // No more than the next seconds need: by the drive's room the program tells how long one can
        // record. Slow cameras do with one write at a time.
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
    // The drive may be full, or take nothing past the system's cache.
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
    // From now on even a power cut leaves a recording.
    sync();
    // Fetched before any frame needs it, and a little at a time: meanwhile no other thread gets memory.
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
    // The system tells only once what it couldn't bring to the drive.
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
        // A full drive keeps what it took.
        sync();
        m_file.setDirect(false);
    }
    return !m_hasFailed;
}
