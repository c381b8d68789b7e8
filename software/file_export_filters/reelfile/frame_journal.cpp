/*
 * Records where the frames of a recording are, so that they can be found again if its index is
 * missing. `add` queues each location, and `writeUpTo` moves it to the journal once the frame
 * itself is synced. `recoverFrames` reads the journal and replays the locations into a
 * `RecordingStructure`.
 */
#include "software/file_export_filters/reelfile/frame_journal.h"

#include "interfaces/native_format.h"

#include <QFileInfo>

#include <algorithm>
#include <vector>

using namespace FileLayout;

FrameJournal::FrameJournal(const QString& recording) : m_file(recording + Lumetra::frameJournalExtension) {}

void FrameJournal::add(std::uint64_t offset, const FrameBlock& frame) {
    std::lock_guard lock(m_mutex);
    m_unwritten.push_back({offset, frame.timestamp, frame.stream, frame.payloadSize});
}

void FrameJournal::writeUpTo(std::uint64_t syncedEnd) {
    std::vector<FrameLocation> locations;
    {
        // The lock is released before the file is accessed, so that `add` never waits for the
        // disk.
        std::lock_guard lock(m_mutex);
        // This relies on ascending offsets. If data is synced up to 65536, a frame that ends at
        // 61440 is taken, but one that ends at 69632 stays queued.
        const auto firstUnsynced = std::ranges::find_if(
            m_unwritten, [=](const FrameLocation& location) { return location.end() > syncedEnd; });
        locations.assign(m_unwritten.begin(), firstUnsynced);
        m_unwritten.erase(m_unwritten.begin(), firstUnsynced);
    }
    const qint64 size = qint64(locations.size() * sizeof(FrameLocation));
    if (size == 0 || m_writtenSize < 0)
        return;
    // Resizing removes entries that `recoverFrames` didn't accept, so that new ones directly
    // follow the accepted ones.
    const bool isWritten =
        (m_file.isOpen() || (m_file.open(QIODevice::ReadWrite | QIODevice::Unbuffered) &&
                             m_file.resize(m_writtenSize) && m_file.seek(m_writtenSize))) &&
        m_file.write(reinterpret_cast<const char*>(locations.data()), size) == size;
    // After a gap, other positions would be useless, so stop writing.
    m_writtenSize = isWritten ? m_writtenSize + size : -1;
}

std::size_t FrameJournal::countUnwrittenAfter(std::uint64_t syncedEnd) const {
    std::lock_guard lock(m_mutex);
    return std::size_t(std::ranges::count_if(
        m_unwritten, [=](const FrameLocation& location) { return location.end() > syncedEnd; }));
}

bool FrameJournal::FrameLocation::isIn(const VideoLibraryFile& recording) const {
    // Checking both the header and the offset at the end also detects a block of which only one
    // end was written.
    FrameBlock block;
    std::uint64_t ownOffset;
    return recording.read(offset, block) && recording.read(end() - sizeof ownOffset, ownOffset) &&
           block.tag == FrameBlock::validTag && block.stream == stream && block.timestamp == timestamp &&
           block.payloadSize == payloadSize && ownOffset == offset;
}

void FrameJournal::recoverFrames(const VideoLibraryFile& recording, RecordingStructure& structure) {
    if (!QFileInfo(m_file).isFile() || !m_file.open(QIODevice::ReadOnly))
        return;
    const QByteArray content = m_file.readAll();
    m_file.close();
    // The division drops an incomplete entry at the end.
    std::vector<FrameLocation> locations(std::size_t(content.size()) / sizeof(FrameLocation));
    std::copy_n(content.constData(), locations.size() * sizeof(FrameLocation),
                reinterpret_cast<char*>(locations.data()));
    // After a power cut, the journal may have holes. If copying was interrupted, the recording may be
    // shorter.
    locations.erase(std::ranges::find(locations, 0u, &FrameLocation::offset), locations.end());
    const std::uint64_t size = recording.size();
    while (!locations.empty() && locations.back().end() > size)
        locations.pop_back();
    // The journal may belong to another recording, which had this name before.
    if (locations.empty() || !locations.front().isIn(recording) || !locations.back().isIn(recording))
        return;

    for (const FrameLocation& location : locations) {
        // A full index table precedes the next frame in the file. Without adding it first, the
        // position wouldn't match the offset of that frame.
        if (structure.hasFullTable())
            structure.addFullTable();
        if (location.offset != structure.position() || location.stream >= structure.streams().size())
            break;
        structure.addFrame(structure.nextFrame(location.stream, location.timestamp, location.payloadSize));
        m_writtenSize += sizeof location;
    }
}

void FrameJournal::remove() {
    m_file.close();
    m_file.remove();
}
