/*
 * Writes frames through a cache and keeps the index and journals from which the file can be
 * finished, even after a crash. The constructor creates the file and starts the cache,
 * `writeFrame` appends a block per frame, and `finish` flushes the cache and closes the file.
 * `m_cache` exists only while frames are accepted. After the first failure, `closeFile` no longer
 * relies on the index in memory but searches the file for whole frames.
 */
#include "software/file_export_filters/reelfile/whole_vl_file_writer.h"

#include "common/system/raise.h"
#include "interfaces/native_format.h"
#include "software/file_export_filters/reelfile/unclosed_recording.h"

#include <QFileInfo>

#include <algorithm>
#include <utility>

using namespace FileLayout;

namespace {

constexpr unsigned syncsPerMinute = 60;

std::uint64_t minFreeSpace(const QString& path) {
    // True only for files directly in the root folder, not for those in folders below it.
    const bool isInSystemFolder = QFileInfo(path).absolutePath() == "/";
    return (isInSystemFolder ? 3 : 1) * Lumetra::nativeFormatMinFreeSpace;
}

} // namespace

WholeVLFileWriter::WholeVLFileWriter(const QString& path, std::vector<RecordingStructure::Stream> streams,
                                     std::uint64_t chunkSize)
    : m_file(path),
      m_minFreeSpace(minFreeSpace(path)),
      m_structure(m_file, std::move(streams)),
      m_frameJournal(path),
      m_markerJournal(path) {
    m_file.create();
    // These belong to a recording that was just replaced.
    m_frameJournal.remove();
    m_markerJournal.remove();
    try {
        m_structure.begin();
        // The cache starts where `begin` has left the position, so the structure must be begun
        // first.
        m_cache = std::make_unique<WriteCache>(m_file, m_structure.position(), chunkSize,
                                               [this, syncs = 0u](std::uint64_t syncedEnd) mutable {
                                                   // True at the 60th sync, the 120th and so on, but
                                                   // not at the first.
                                                   if (++syncs % syncsPerMinute == 0)
                                                       m_structure.showPresence();
                                                   m_markerJournal.writeNew(m_markers.all());
                                                   m_frameJournal.writeUpTo(syncedEnd);
                                               });
    } catch (...) {
        // The destructor doesn't run if the constructor throws, so the incomplete file must be
        // removed here.
        m_file.remove();
        throw;
    }
}

WholeVLFileWriter::~WholeVLFileWriter() {
    finish();
}

bool WholeVLFileWriter::writeFrame(std::uint32_t stream, std::uint64_t timestamp, const void* data,
                                   std::uint64_t size) {
    std::lock_guard lock(m_mutex);
    if (!m_cache)
        return false;
    // Data beyond the stream's frame size are cut off: of 5000 bytes, a stream with a frame size
    // of 4096 stores the first 4096.
    const std::uint32_t payload =
        std::uint32_t(std::min<std::uint64_t>(size, m_structure.streams()[stream].info.frameSize));
    const std::uint64_t blockSize = frameBlockSize(payload);
    // Throws before anything is appended, so a full drive leaves no partial block.
    checkSpace(blockSize);

    const FrameBlock head = m_structure.nextFrame(stream, timestamp, payload);
    const std::uint64_t offset = m_structure.position();
    // Pads the block so that its offset takes up the last eight bytes, where `readFrame` looks for
    // it.
    const std::uint64_t fill = blockSize - sizeof head - payload - sizeof offset;
    bool isWritten = m_cache->append(&head, sizeof head) && m_cache->append(data, payload) &&
                     m_cache->append(nullptr, fill) && m_cache->append(&offset, sizeof offset);
    if (isWritten) {
        m_structure.addFrame(head);
        // The table follows the frame that filled it, and both are committed together.
        if (m_structure.hasFullTable()) {
            const std::vector<std::uint8_t> table = m_structure.fullTable();
            isWritten = m_cache->append(table.data(), table.size());
            m_structure.addFullTable();
        }
    }
    if (isWritten) {
        m_cache->commit();
        m_frameJournal.add(offset, head);
    } else {
        fail(m_cache->error());
    }
    return isWritten;
}

void WholeVLFileWriter::fail(const std::string& error) {
    // Keeps the first error, since later ones may just be its consequences.
    if (std::exchange(m_hasFailed, true))
        return;
    // Needs the cache, so `finish` reports a failed flush before it destroys the cache.
    const std::size_t lostFrames = m_cache ? m_frameJournal.countUnwrittenAfter(m_cache->syncedEnd()) : 0;
    m_error = error;
    // Put the reason at the end, because this is the part that a status line with little space shows.
    if (lostFrames > 0 && !m_file.isDeleted())
        m_error =
            Common::text("Frames lost on their way to the drive: ", m_cache->isSynced() ? "" : "at most ",
                         lostFrames, ". ", error);
}

std::string WholeVLFileWriter::takeError() {
    std::lock_guard lock(m_mutex);
    // Clears only the text. `m_hasFailed` stays set, so `finish` still returns false.
    return std::exchange(m_error, {});
}

void WholeVLFileWriter::checkSpace(std::uint64_t blockSize) const {
    // With a minimum of 100 MB, a frame of 8 MB needs 100 MB behind the current position, and one
    // of 120 MB needs 120.
    const std::uint64_t neededEnd = m_structure.position() + std::max(m_minFreeSpace, blockSize);
    if (neededEnd > m_cache->driveEnd())
        Common::raise("Drive is full.");
    if (neededEnd > m_cache->maxFileSize())
        Common::raise("The drive takes no larger files.");
}

bool WholeVLFileWriter::finish() {
    std::lock_guard lock(m_mutex);
    if (m_cache) {
        const bool isFlushed = m_cache->flush();
        if (!isFlushed)
            fail(m_cache->error());
        // From here on, `writeFrame` returns false and a second `finish` has nothing left to do.
        // It also ends the sync callback, which uses the structure and the journals.
        m_cache.reset();
        try {
            closeFile();
        } catch (...) {
            // The next reader finishes the file when there is space for its index.
            fail(Common::currentExceptionText());
        }
    }
    return !m_hasFailed;
}

void WholeVLFileWriter::closeFile() {
    // After a failure, only the file itself shows which frames it contains.
    const auto found = m_hasFailed ? findWholeFrames(m_file, m_structure.streams()) : nullptr;
    // Null if the search found nothing. `found` owns the structure in the failed case and must
    // outlive this pointer.
    RecordingStructure* const structure = m_hasFailed ? found.get() : &m_structure;
    if (structure && structure->hasFrames()) {
        structure->close();
        m_frameJournal.remove();
        if (m_markers.store(m_file, structure->scene()))
            m_file.sync();
        // Removed after the sync, so that the markers are in the journal until the file has them.
        m_markerJournal.remove();
    } else {
        m_frameJournal.remove();
        m_markerJournal.remove();
        // A recording without frames isn't kept, because `open` couldn't load it anyway.
        m_file.remove();
    }
}
