/*
 * Keeps track of where the next block of a recording goes, and writes the blocks around the
 * frames. `begin` writes the headers and descriptions, with an end of data of 0 that marks the
 * recording as unclosed. After that, `addFrame` and `addFullTable` write nothing themselves: they
 * advance `m_position` and update the index and the scene block in memory, in the order in which
 * the blocks are in the file. `close` then writes the index, the stream entries and the scene
 * block at last, and the final header after all of them.
 */
#include "software/file_export_filters/reelfile/recording_structure.h"

#include "common/system/text.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSysInfo>
#include <QtEndian>

#include <cstring>

using namespace FileLayout;

namespace {

template <std::size_t size>
void setText(char16_t (&field)[size], const QString& text) {
    Common::toWide(text.toUtf8(), field, size);
}

} // namespace

// `streams` is empty once it has been moved, so the later members take the count from `m_streams`.
// This relies on `m_streams` being declared before them.
RecordingStructure::RecordingStructure(VideoLibraryFile& file, std::vector<Stream> streams)
    : m_file(file),
      m_streams(std::move(streams)),
      m_scene(std::make_unique<SceneBlock>()),
      m_index(std::uint32_t(m_streams.size())),
      m_position(framesBegin(m_streams.size())) {
    DeviceRecord& recording = m_scene->record;
    setText(recording.name, QFileInfo(file.path()).baseName());
    recording.streamCount = std::uint32_t(m_streams.size());
    recording.framesBegin = recording.framesEnd = m_position;
}

std::vector<RecordingStructure::Stream> RecordingStructure::readStreams(const VideoLibraryFile& file,
                                                                        std::uint64_t firstDescriptionBlock,
                                                                        std::uint32_t count) {
    std::vector<Stream> streams;
    const auto block = std::make_unique<DeviceDescriptionBlock>();
    // Lets the loop read the first block in the same way as those that follow it in the chain.
    block->next = firstDescriptionBlock;
    while (streams.size() < count) {
        const std::size_t slot = streams.size() % DeviceDescriptionBlock::streams;
        if (slot == 0 && !file.read(block->next, *block))
            break;
        const DeviceDescription& description = block->descriptions[slot];
        // The stream numbers must count up from 0. This also ends a chain that leads back to an
        // earlier block, because its numbers would start again.
        if (description.tag != DeviceDescription::validTag || description.stream != streams.size())
            break;
        streams.push_back(
            {QString::fromStdU16String(std::u16string(blockText(description.cameraName))), description.info});
    }
    return streams;
}

std::uint64_t RecordingStructure::thisComputer() {
    // The number changes if the computer is renamed, because the host name is part of the hash.
    const QByteArray names = QSysInfo::machineUniqueId() + QSysInfo::machineHostName().toUtf8();
    const QByteArray hash = QCryptographicHash::hash(names, QCryptographicHash::Sha256);
    return qFromLittleEndian<quint64>(hash.constData());
}

void RecordingStructure::begin() {
    writeHeader(0);
    MovieBlock movie;
    movie.record.sceneBlock = SceneBlock::offset;
    m_file.write(MovieBlock::offset, movie);
    m_file.write(SceneBlock::offset, *m_scene);
    writeDescriptions();
    m_file.startSync();
}

// Uses nothing that changes during the recording, which is what lets `showPresence` call it from
// another thread. An `endOfData` of 0 means that the recording isn't closed, and the header names
// the writing computer just in this case.
void RecordingStructure::writeHeader(std::uint64_t endOfData) {
    const auto streamCount = std::uint32_t(m_streams.size());
    alignas(blockUnit) HeaderArea area; // aligned, because it may bypass the system's cache
    area.file.endOfData = endOfData;
    area.file.writer = endOfData == 0 ? thisComputer() : 0;
    area.file.movieBlock = MovieBlock::offset;
    area.file.streamCount = area.file.streamCountAgain = streamCount;
    area.file.firstDescriptionBlock = DeviceDescriptionBlock::firstOffset;
    area.file.streamCountPlus1 = streamCount + 1;
    m_file.write(0, area);
}

void RecordingStructure::writeDescriptions() {
    const std::size_t count = m_streams.size();
    std::uint64_t offset = DeviceDescriptionBlock::firstOffset;
    for (std::size_t first = 0; first < count; first += DeviceDescriptionBlock::streams) {
        const auto block = std::make_unique<DeviceDescriptionBlock>();
        block->offset = offset;
        // Advanced before `next` is set, because the blocks are side by side and `next` is where
        // the following one begins. The last block gets 0.
        offset += sizeof *block;
        block->next = first + DeviceDescriptionBlock::streams < count ? offset : 0;
        for (std::size_t slot = 0; slot < DeviceDescriptionBlock::streams; ++slot) {
            DeviceDescription& description = block->descriptions[slot];
            const std::size_t stream = first + slot;
            if (stream >= count) {
                // Clears the slots after the last stream, which would otherwise keep the initial
                // values of a new description.
                std::memset(static_cast<void*>(&description), 0, sizeof description);
                continue;
            }
            description.stream = std::uint32_t(stream);
            description.position[0] = description.position[1] = std::uint32_t(32 * stream);
            setText(description.cameraName, m_streams[stream].cameraName);
            description.info = m_streams[stream].info;
        }
        m_file.write(block->offset, *block);
    }
}

// The result depends on the current position and frame count, so it is outdated as soon as another
// block is added. Numbers begin at 0 in each stream.
FrameBlock RecordingStructure::nextFrame(std::uint32_t stream, std::uint64_t timestamp,
                                         std::uint32_t payload) const {
    return {.payloadSize = payload,
            .stream = stream,
            .timestamp = timestamp,
            .number = m_index.frameCount(stream),
            .next = m_position + frameBlockSize(payload)};
}

void RecordingStructure::addFrame(const FrameBlock& frame) {
    const std::uint64_t size = frameBlockSize(frame.payloadSize);
    // The entry needs the position where the frame begins, so this comes before `m_position` is
    // advanced.
    m_index.add(frame.stream, {m_position, frame.timestamp, std::uint32_t(size)});
    m_lastFrame = m_position;
    m_lastStream = frame.stream;
    // Describes just the last frame. If it is true, `addFullTable` must come before the next
    // `addFrame`, which would overwrite the flag and `m_lastStream`.
    m_hasFrameFilledTable = m_index.hasFullTable(frame.stream);
    m_position += size;

    DeviceRecord& recording = m_scene->record;
    // A first time of 0 means that there is none yet. Times can go back when the clock is set:
    // 500, 480 and 510 give 480 as the first time and 510 as the last.
    if (recording.firstTime == 0 || frame.timestamp < recording.firstTime)
        recording.firstTime = recording.firstTimeAgain = frame.timestamp;
    if (frame.timestamp > recording.lastTime)
        recording.lastTime = frame.timestamp;
    recording.framesEnd = m_position;
}

// Get the block from `fullTable` before this call, because it is made for the current position and
// for the table that is closed here.
void RecordingStructure::addFullTable() {
    const std::uint64_t offset = m_position;
    m_position += frameBlockSize(entriesPerTable * sizeof(IndexEntry));
    m_index.closeTable(m_lastStream, offset);
    m_hasFrameFilledTable = false;
    m_scene->record.framesEnd = m_position;
}

// The scene block is written after the index and the stream entries, because writing these sets
// their offsets in it. If the power fails before the last header is written, the old one still
// marks the recording as unclosed.
void RecordingStructure::close() {
    m_file.cutAt(m_position);
    writeIndex();
    writeStreamEntries();
    m_file.write(SceneBlock::offset, *m_scene);
    // The header says that everything else is in the file, so sync that first.
    m_file.sync();
    writeHeader(m_position);
    m_file.sync();
}

void RecordingStructure::writeIndex() {
    const auto write = [this](const std::vector<std::uint8_t>& block) {
        m_file.write(m_position, block.data(), block.size());
        m_position += block.size();
    };
    for (const std::uint32_t stream : m_index.openTables()) {
        const std::uint64_t offset = m_position;
        write(m_index.tableBlock(stream, offset));
        // The tables must be closed at their offsets before the master index is built below.
        // `framesEnd` stays where it was, so these last tables aren't within the range of the
        // frames.
        m_index.closeTable(stream, offset);
    }
    m_scene->record.masterIndex = m_position;
    write(m_index.masterIndex(m_position));

    // `nextFrame` made the last frame point to the block after it, but no further frame follows.
    const std::uint64_t noNext = 0;
    m_file.write(m_lastFrame + offsetof(FrameBlock, next), noNext);
}

void RecordingStructure::writeStreamEntries() {
    m_scene->record.firstStreamEntry = m_position;
    // Used again for each stream, so the fields that aren't set in the loop keep their initial
    // values in all entries.
    const auto entry = std::make_unique<StreamEntry>();
    for (std::uint32_t stream = 0; stream < m_streams.size(); ++stream) {
        entry->stream = stream;
        entry->frameCount = m_index.frameCount(stream);
        entry->info = m_streams[stream].info;
        m_file.write(m_position, *entry);
        m_position += sizeof *entry;
    }
}
