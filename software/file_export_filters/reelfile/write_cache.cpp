#include "software/file_export_filters/reelfile/write_cache.h"

#include "common/system/raise.h"
#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <QScopeGuard>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>

#include <sys/mman.h>

namespace {

constexpr std::uint64_t longestJoinedWrite = 4 << 20;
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
    // Fetched now, so that no frame waits for it.
    if (::madvise(memory, mappedSize, MADV_POPULATE_WRITE) != 0 && errno == ENOMEM) {
        ::munmap(memory, mappedSize);
        Common::raiseUnlogged("There is not enough memory for the recording's cache.");
    }
    return memory;
}

std::uint8_t* alignToHugePage(void* memory) {
    const auto address = reinterpret_cast<std::uintptr_t>(memory);
    return static_cast<std::uint8_t*>(memory) + (hugePage - address % hugePage) % hugePage;
}

} // namespace

// Two chunks at least: one is filled while the other is written.
WriteCache::WriteCache(VideoLibraryFile& file, std::uint64_t position, std::uint64_t chunkSize,
                       std::function<void()> beforeSync)
    : m_file(file),
      m_beforeSync(std::move(beforeSync)),
      m_begin(position),
      m_chunkSize(FileLayout::roundUp(std::clamp<std::uint64_t>(chunkSize, 1, totalSize / 2))),
      m_chunkCount(totalSize / m_chunkSize),
      m_memory(mapMemory()),
      m_chunks(alignToHugePage(m_memory.get())),
      m_driveEnd(position + file.availableSpace()),
      m_syncedEnd(position),
      m_writtenEnd(position),
      m_thread([this] { writeChunks(); }) {
    m_file.setDirect(true);
}

WriteCache::~WriteCache() {
    flush();
}

void WriteCache::Unmap::operator()(void* memory) const {
    ::munmap(memory, mappedSize);
}

std::uint8_t* WriteCache::chunk(std::uint64_t number) const {
    return m_chunks + number % m_chunkCount * m_chunkSize;
}

bool WriteCache::append(const void* data, std::uint64_t size) {
    const auto* next = static_cast<const std::uint8_t*>(data);
    while (size > 0) {
        if (m_filled == 0) {
            std::unique_lock lock(m_mutex);
            m_changed.wait(lock, [this] { return m_fullChunks < m_chunkCount || m_hasFailed; });
        }
        if (m_hasFailed)
            return false;
        const std::uint64_t part = std::min(size, m_chunkSize - m_filled);
        if (next) {
            std::memcpy(chunk(m_chunkNumber) + m_filled, next, part);
            next += part;
        }
        size -= part;
        m_filled += part;
        if (m_filled == m_chunkSize) {
            std::lock_guard lock(m_mutex);
            ++m_fullChunks;
            ++m_chunkNumber;
            m_filled = m_committed = 0;
            m_changed.notify_all();
        }
    }
    return true;
}

void WriteCache::writeChunks() {
    // From now on even a power cut leaves a recording.
    sync();
    auto nextSync = std::chrono::steady_clock::now() + syncInterval;
    std::unique_lock lock(m_mutex);
    std::uint64_t number = 0, writtenAhead = 0;
    while (!m_hasFailed) {
        const bool isSyncDue =
            !m_changed.wait_until(lock, nextSync, [this] { return m_fullChunks > 0 || m_isClosing; });
        if (!isSyncDue && m_fullChunks == 0)
            return;
        // A drive that lags behind takes several small chunks at once faster.
        const std::uint64_t count = std::min({m_fullChunks, m_chunkCount - number % m_chunkCount,
                                              std::max<std::uint64_t>(longestJoinedWrite / m_chunkSize, 1)});
        const std::uint64_t committed = m_committed;
        lock.unlock();
        if (count > 0) {
            write(number, count * m_chunkSize);
            writtenAhead = 0;
        } else if (committed > writtenAhead) {
            // A slow camera would lose minutes with a crash. The chunk is written again when full.
            write(number, committed);
            writtenAhead = committed;
        }
        if (std::chrono::steady_clock::now() >= nextSync) {
            sync();
            nextSync = std::chrono::steady_clock::now() + syncInterval;
        }
        lock.lock();
        number += count;
        m_fullChunks -= count;
        m_changed.notify_all();
    }
}

void WriteCache::write(std::uint64_t chunkNumber, std::uint64_t size) {
    const std::uint64_t position = m_begin + chunkNumber * m_chunkSize;
    attempt([&] {
        std::uint64_t end = position;
        const auto keepEnd = qScopeGuard([&] { m_writtenEnd = std::max(m_writtenEnd, end); });
        m_file.write(position, chunk(chunkNumber), size, &end);
        m_driveEnd = position + size + m_file.availableSpace();
    });
}

void WriteCache::sync() {
    attempt([this] {
        m_beforeSync();
        m_file.sync();
        m_syncedEnd = m_writtenEnd;
    });
}

template <typename Step>
void WriteCache::attempt(Step step) {
    if (m_hasFailed)
        return;
    try {
        step();
    } catch (...) {
        const std::string error = Common::currentExceptionText();
        try {
            // A full drive keeps what it took.
            m_file.sync();
            m_syncedEnd = m_writtenEnd;
        } catch (...) {
        }
        std::lock_guard lock(m_mutex);
        m_error = error;
        m_hasFailed = true;
        // All chunks may have been filled meanwhile.
        m_changed.notify_all();
    }
}

bool WriteCache::flush() {
    if (m_thread.joinable()) {
        {
            std::lock_guard lock(m_mutex);
            m_isClosing = true;
            m_changed.notify_all();
        }
        m_thread.join();
        if (!m_hasFailed && m_filled > 0)
            write(m_chunkNumber, m_filled);
        sync();
        m_file.setDirect(false);
    }
    return !m_hasFailed;
}

std::string WriteCache::error() const {
    std::lock_guard lock(m_mutex);
    return m_error;
}
