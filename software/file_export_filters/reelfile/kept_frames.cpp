/*
 * Keeps a list of frame positions in a file beside the recording, as raw `Place` records. `add`
 * queues places in memory, `keep` moves those that end by the synced position to the file, and
 * `tell` later replays them into a `RecordingStructure`. `m_keptSize` connects the last two: it is
 * the length of the accepted records, after which `keep` goes on writing, or negative after a
 * failure.
 */
#include "software/file_export_filters/reelfile/kept_frames.h"

#include "interfaces/native_format.h"

#include <QFileInfo>

#include <algorithm>
#include <vector>

using namespace FileLayout;

KeptFrames::KeptFrames(const QString& recording) : m_file(recording + Lumetra::keptFramesExtension) {}

void KeptFrames::add(std::uint64_t offset, const FrameBlock& frame) {
    std::lock_guard lock(m_mutex);
    m_places.push_back({offset, frame.timestamp, frame.stream, frame.payloadSize});
}

void KeptFrames::keep(std::uint64_t syncedEnd) {
    std::vector<Place> places;
    {
        // Locked just while places are taken out, so that `add` doesn't wait for the drive. They
        // leave the queue even if they can't be written, so it doesn't grow after a failure.
        std::lock_guard lock(m_mutex);
        const auto behind =
            std::ranges::find_if(m_places, [=](const Place& place) { return place.end() > syncedEnd; });
        places.assign(m_places.begin(), behind);
        m_places.erase(m_places.begin(), behind);
    }
    const qint64 size = qint64(places.size() * sizeof(Place));
    if (size == 0 || m_keptSize < 0)
        return;
    // The first write cuts the file down to the records that `tell` accepted. If these were 3 of
    // 5, the new ones replace the last 2.
    const bool isKept = (m_file.isOpen() || (m_file.open(QIODevice::ReadWrite | QIODevice::Unbuffered) &&
                                             m_file.resize(m_keptSize) && m_file.seek(m_keptSize))) &&
                        m_file.write(reinterpret_cast<const char*>(places.data()), size) == size;
    // Behind a gap they would be of no use.
    m_keptSize = isKept ? m_keptSize + size : -1;
}

std::size_t KeptFrames::countBehind(std::uint64_t syncedEnd) const {
    std::lock_guard lock(m_mutex);
    return std::size_t(
        std::ranges::count_if(m_places, [=](const Place& place) { return place.end() > syncedEnd; }));
}

bool KeptFrames::Place::isIn(const VideoLibraryFile& recording) const {
    FrameBlock block;
    std::uint64_t ownOffset;
    return recording.read(offset, block) && recording.read(end() - sizeof ownOffset, ownOffset) &&
           block.tag == FrameBlock::validTag && block.stream == stream && block.timestamp == timestamp &&
           block.payloadSize == payloadSize && ownOffset == offset;
}

void KeptFrames::tell(const VideoLibraryFile& recording, RecordingStructure& structure) {
    if (!QFileInfo(m_file).isFile() || !m_file.open(QIODevice::ReadOnly))
        return;
    const QByteArray content = m_file.readAll();
    m_file.close();
    // The division drops a last record that is incomplete.
    std::vector<Place> places(std::size_t(content.size()) / sizeof(Place));
    std::copy_n(content.constData(), places.size() * sizeof(Place), reinterpret_cast<char*>(places.data()));
    // Power cuts leave holes, and copies that broke off less of the recording.
    places.erase(std::ranges::find(places, 0u, &Place::offset), places.end());
    const std::uint64_t size = recording.size();
    while (!places.empty() && places.back().end() > size)
        places.pop_back();
    // It may be another recording's, whose name this one has got.
    if (places.empty() || !places.front().isIn(recording) || !places.back().isIn(recording))
        return;

    for (const Place& place : places) {
        // Tables aren't among the places, so their space must be added before the next offset is
        // compared. If the last place fills a table, that table is left to the caller.
        if (structure.hasFullTable())
            structure.addFullTable();
        if (place.offset != structure.position() || place.stream >= structure.streams().size())
            break;
        structure.addFrame(structure.nextFrame(place.stream, place.timestamp, place.payloadSize));
        m_keptSize += sizeof place;
    }
}

void KeptFrames::remove() {
    m_file.close();
    m_file.remove();
}
