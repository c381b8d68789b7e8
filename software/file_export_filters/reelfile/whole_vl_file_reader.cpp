/*
 * Opens a recording and hands out its frames, stream descriptions and markers. `open` reads the
 * header and then takes one of three ways: `load` for a closed file, `loadWholeFrames` if that one
 * turns out to be damaged, and `finishAndLoad` for a file that was never closed. They fill the
 * same members, and `recoverMarkers` then adds what a crash left in the journal. After that,
 * lookups run under `m_mutex`, while `readFrame` reads the frame's data without it.
 */
#include "software/file_export_filters/reelfile/whole_vl_file_reader.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "interfaces/device_data_type.h"
#include "interfaces/event_markers.h"
#include "software/file_export_filters/reelfile/frame_journal.h"
#include "software/file_export_filters/reelfile/marker_journal.h"
#include "software/file_export_filters/reelfile/unclosed_recording.h"

#include <boost/make_shared.hpp>

#include <algorithm>

using namespace FileLayout;

namespace {

constexpr std::uint64_t ticksPerMillisecond = Common::Timestamp::ticksPerSecond / 1000;

} // namespace

bool WholeVLFileReader::open() {
    // Open the readers of a file one after the other. Otherwise, several readers of the same unclosed file
    // would prevent each other from finishing it.
    std::lock_guard oneAtATime(Common::File::lockOf(m_file.path().toStdString()));
    // Held until `open` returns, so lookups from other threads wait. `cancelOpening` doesn't take
    // this mutex and can still get through.
    std::lock_guard lock(m_mutex);
    if (!m_file.open())
        return false;
    // The later steps of opening can only take this permission away.
    m_isChangeable = m_file.isWritable();
    const auto header = std::make_unique<VLFileHeader>();
    if (!m_file.read(0, *header) || header->tag != VLFileHeader::validTag)
        raiseDamaged("It is not a video library.");
    // The end of data is nonzero once a recording was closed. With 0, the file must be finished
    // first.
    if (header->endOfData != 0) {
        try {
            load(*header);
            // The frames found in the file replace the index only if there are at least as many as
            // the streams' entries count. If the entries count 1000 and 990 are found, the loaded
            // index stays in use, with a warning.
            if (!m_lookup.isConsistent() && !loadWholeFrames(header->streamCount, frameCount()))
                m_warning = Common::text("Recording \"", m_file.path().toStdString(),
                                         "\" is damaged. Not all of its frames can be reviewed.");
        } catch (const Common::GeneralException&) {
            // Without a usable index, a single whole frame is enough. If there is none, the caller
            // gets the error from `load`.
            if (!loadWholeFrames(header->streamCount, 1))
                throw;
        }
        // After canceling, all reads have failed, which says nothing about the recording.
        if (m_file.isCanceled())
            return false;
        recoverMarkers();
        return true;
    }
    // Only the computer that writes the file knows whether it is locked.
    const bool isFinal = header->writer == RecordingStructure::thisComputer() || !m_file.hasJustChanged();
    // Finishing writes to the file, so it needs this lock, which can't be had while the file is
    // being written. If the recording isn't final, the file is only read, and no lock is requested
    // here.
    if (isFinal && !m_file.lockForWriting())
        return false;
    finishAndLoad(header->streamCount, isFinal);
    recoverMarkers();
    // Comes last, because finishing the file and recovering the markers may both write to it.
    return m_file.lockForReading();
}

// Follows the chain from the header to the movie block, the scene block, the index and the
// streams' entries. It throws at the first broken link and may leave members partly filled, which
// `loadWholeFrames` has to cope with.
void WholeVLFileReader::load(const VLFileHeader& header) {
    const auto movie = std::make_unique<MovieBlock>();
    if (!m_file.read(header.movieBlock, *movie) || !m_file.read(movie->record.sceneBlock, *m_scene))
        raiseDamaged("Its headers are incomplete.");
    // Taken from the pointer that led here, so it is right whatever the block itself says.
    m_scene->head.offset = movie->record.sceneBlock;
    m_descriptions =
        RecordingStructure::readStreams(m_file, header.firstDescriptionBlock, header.streamCount);

    const DeviceRecord& recording = m_scene->record;
    if (!m_lookup.load(recording.masterIndex))
        raiseDamaged("Its index is incomplete.");
    const auto entry = std::make_unique<StreamEntry>();
    for (std::uint32_t number = 0; number < recording.streamCount; ++number) {
        // The entries lie back to back in the order of their streams. `updateCameraData` relies on
        // this when it writes one of them.
        if (!m_file.read(recording.firstStreamEntry + number * sizeof *entry, *entry) ||
            entry->tag != StreamEntry().tag)
            raiseDamaged("Its cameras' entries are incomplete.");
        addStream(*entry);
    }
    m_markers.load(m_file, *m_scene);
}

// Reads the descriptions from their fixed place instead of following the header's pointer, as
// `load` does.
void WholeVLFileReader::finishAndLoad(std::uint32_t streamCount, bool isFinal) {
    m_descriptions =
        RecordingStructure::readStreams(m_file, DeviceDescriptionBlock::firstOffset, streamCount);
    std::unique_ptr<RecordingStructure> structure;
    // The search needs the description of every stream, so an incomplete list is treated like a
    // file without frames.
    if (!m_descriptions.empty() && m_descriptions.size() == streamCount)
        structure = findWholeFrames(m_file, m_descriptions);
    if (!structure)
        raiseDamaged("It was never closed and has no complete frame.");
    m_warning =
        Common::text("Recording \"", m_file.path().toStdString(),
                     isFinal ? "\" was never closed. It ends with the last frame that reached the drive."
                             : "\" may still be running on another computer. What it had so far can be "
                               "reviewed, and changed once it is closed, or an hour after its last frame.");
    m_isChangeable = m_isChangeable && isFinal;
    try {
        if (m_isChangeable) {
            // The frame journal is removed only after closing has succeeded. If closing throws,
            // the journal is still there for the next reader.
            structure->close();
            FrameJournal(m_file.path()).remove();
        }
    } catch (...) {
        // There may be no space for the index. Use the frames without it, and let the next reader try again.
        m_isChangeable = false;
        // Closing may have stopped halfway, so the structure is built again from what the file
        // contains.
        structure = findWholeFrames(m_file, m_descriptions);
        if (!structure)
            throw;
    }

    use(*structure);
}

// Changes no members until enough frames are found. When it returns false, the caller can go on
// with what `load` has set.
bool WholeVLFileReader::loadWholeFrames(std::uint32_t streamCount, std::uint64_t minFrames) {
    auto descriptions =
        RecordingStructure::readStreams(m_file, DeviceDescriptionBlock::firstOffset, streamCount);
    if (descriptions.empty() || descriptions.size() != streamCount)
        return false;
    const auto structure = findFramesWithoutIndex(m_file, descriptions);
    if (!structure || structure->index().frameCount() < minFrames)
        return false;

    // `use` overwrites the scene, but the stored one is still needed to load the markers and to
    // tell how much of the end is missing.
    const auto stored = std::make_unique<SceneBlock>(*m_scene);
    m_isChangeable = false;
    m_descriptions = std::move(descriptions);
    // `load` may have added some streams already. They would otherwise be in the list twice.
    m_streams.clear();
    use(*structure);
    m_markers.load(m_file, *stored);
    m_warning = Common::text("Recording \"", m_file.path().toStdString(), "\" is damaged. ", frameCount(),
                             " frames are whole and can be reviewed.");
    const std::uint64_t end = m_scene->record.lastTime;
    // The stored scene may never have been read, hence the check of its tag. Comparing the times
    // first keeps the unsigned difference from wrapping around.
    if (stored->record.tag == DeviceRecord().tag && stored->record.lastTime > end)
        m_warning += Common::text(" The last ", (stored->record.lastTime - end) / ticksPerMillisecond,
                                  " ms are missing.");
    return true;
}

// Doesn't lock, because it is called while `open` holds `m_mutex`, which can't be locked twice by
// the same thread.
std::uint64_t WholeVLFileReader::frameCount() const {
    std::uint64_t count = 0;
    for (const Stream& stream : m_streams)
        count += stream.entry.frameCount;
    return count;
}

// Creates in memory the entries that `load` reads from the file, one for each description, even if
// the stream has no frames. `m_descriptions` must be set before, and `m_streams` must be empty.
void WholeVLFileReader::use(RecordingStructure& structure) {
    *m_scene = structure.scene();
    m_lookup.use(structure.index().streams());
    const auto entry = std::make_unique<StreamEntry>();
    for (std::uint32_t number = 0; number < m_descriptions.size(); ++number) {
        entry->stream = number;
        entry->frameCount = structure.index().frameCount(number);
        entry->info = m_descriptions[number].info;
        addStream(*entry);
    }
}

void WholeVLFileReader::storeMarkers() {
    if (m_isChangeable)
        m_markers.store(m_file, *m_scene);
}

/// Adds the markers that remain if a recording ended with a crash, even if this happened while closing it.
void WholeVLFileReader::recoverMarkers() {
    MarkerJournal journal(m_file.path());
    const EventMarkers::Map markers = journal.read();
    if (markers.empty())
        return;
    // The limits come from the scene, so the recording must be loaded before.
    for (const auto& [time, text] :
         Lumetra::clampToRecording(markers, m_scene->record.firstTime, m_scene->record.lastTime))
        m_markers.add(time, text);
    // The markers can be seen in this session, and the journal keeps them for a reader that can
    // change the file.
    if (!m_isChangeable)
        return;
    try {
        // The markers must have reached the drive before the journal goes. A crash in between
        // would otherwise lose both copies.
        storeMarkers();
        m_file.sync();
        journal.remove();
    } catch (...) {
        // The markers stay in the journal until there is space for them.
    }
}

void WholeVLFileReader::addStream(const StreamEntry& entry) {
    Stream& stream = m_streams.emplace_back();
    stream.entry = entry;
    setDataType(stream);
}

void WholeVLFileReader::raiseDamaged(const char* reason) const {
    Common::raiseUnlogged(
        Common::text("Failed to open recording \"", m_file.path().toStdString(), "\". ", reason));
}

void WholeVLFileReader::setDataType(Stream& stream) const {
    const StreamingDeviceInfo& info = stream.entry.info;
    // After a change by `updateCameraData`, the old type must not remain if the new one turns out
    // to be unusable. `readFrame` returns nothing for a stream without a type.
    stream.dataType.reset();
    try {
        const Common::DataTypeHandle type = dataTypeFromInfo(info);
        if (!type)
            return;
        // Throws if the format is unknown.
        type->toString();
        stream.dataType = type;
        // A damaged size must not use up all memory. Unpacked pixels need up to twice as much space as packed
        // ones. A compressed frame only needs space for its bytes, although the data type of frames
        // compressed by cameras describes much larger images.
        const std::uint32_t size = info.compressionPresent != 0 ? 0 : type->getSize(false);
        // An image of 8 MB is accepted if the file has at least 4 MB. Otherwise the size is 0, and
        // `readFrame` allocates no more than the frame's block needs.
        stream.imageSize = size / 2 <= m_file.size() ? size : 0;
    } catch (const Common::GeneralException&) {
        // The frames of this stream can't be used, but those of the others can.
    }
}

// Searches by the number stored in the entry, not by position. The caller must hold `m_mutex`
// while it uses the result.
WholeVLFileReader::Stream* WholeVLFileReader::find(std::uint32_t number) {
    const auto found = std::ranges::find_if(
        m_streams, [number](const Stream& stream) { return stream.entry.stream == number; });
    return found == m_streams.end() ? nullptr : &*found;
}

std::optional<FrameLookup::Frame> WholeVLFileReader::findFrameByNumber(std::uint32_t stream,
                                                                       std::uint64_t number) {
    std::lock_guard lock(m_mutex);
    return m_lookup.byNumber(stream, number);
}

std::optional<FrameLookup::Frame> WholeVLFileReader::findFrameByTime(std::uint32_t stream,
                                                                     std::uint64_t time) {
    std::lock_guard lock(m_mutex);
    return m_lookup.byTime(stream, time);
}

// Copies what it needs while holding the mutex and then reads from the file without it, so a slow
// drive doesn't block other lookups.
Common::FrameHandle WholeVLFileReader::readFrame(std::uint32_t streamNumber, std::uint64_t number) {
    Common::DataTypeHandle dataType;
    std::uint64_t imageSize;
    IndexEntry entry;
    {
        std::lock_guard lock(m_mutex);
        Stream* const stream = find(streamNumber);
        if (!stream || !stream->dataType)
            return {};
        // After frame 7, this asks for frame 8.
        if (number == allOnes)
            number = stream->lastFrameRead + 1;
        const auto found = m_lookup.byNumber(streamNumber, number);
        if (!found)
            return {};
        // Set before the block is checked, so a damaged frame doesn't stop playback: the next
        // request goes on with the one after it. A number that isn't in the index leaves the
        // position unchanged.
        stream->lastFrameRead = number;
        dataType = stream->dataType;
        imageSize = stream->imageSize;
        entry = found->entry;
    }

    FrameBlock head;
    // The block must agree with its index entry. The match of the sizes also guarantees that the
    // payload and the offset at the end fit into the bytes read below, and the file's size limits
    // the allocation.
    if (!m_file.read(entry.offset, head) || head.tag != FrameBlock::validTag || head.stream != streamNumber ||
        head.number != number || frameBlockSize(head.payloadSize) != entry.size || entry.size > m_file.size())
        return {};
    const std::uint64_t rest = entry.size - sizeof head;
    // Has room for the padding and the offset behind the payload, and for a complete image if the
    // payload is shorter than that.
    const auto buffer = Common::Buffer::create(std::max(rest, imageSize));
    std::uint64_t ownOffset;
    if (!m_file.read(entry.offset + sizeof head, buffer->getData(), rest))
        return {};
    // A block ends with its own offset. If this doesn't match, the end of the block was never
    // written or belongs to something else.
    std::memcpy(&ownOffset, buffer->getData(rest - sizeof ownOffset), sizeof ownOffset);
    if (ownOffset != entry.offset)
        return {};
    // Clears the padding and the offset, and the rest of an incomplete image. With a payload of
    // 1000 bytes and an image of 1200, bytes 1000 to 1199 become 0.
    buffer->zeroFrom(head.payloadSize);
    buffer->setSize(head.payloadSize);
    return Common::Frame::create(dataType, buffer, Common::Timestamp(std::int64_t(entry.timestamp)), number);
}

WholeVLFileReader::CameraDataList WholeVLFileReader::cameraData() {
    const auto cameras = boost::make_shared<std::vector<CameraDataHandle>>();
    std::lock_guard lock(m_mutex);
    for (std::uint32_t number = 0; number < m_descriptions.size(); ++number) {
        const auto camera = boost::make_shared<CameraData>();
        cameras->push_back(camera);
        camera->stream = std::int32_t(number);
        const Stream* const stream = find(number);
        // The camera stays in the list with just its number, so that positions in the list remain
        // equal to stream numbers.
        if (!stream)
            continue;
        const StreamingDeviceInfo& info = stream->entry.info;
        camera->name = m_descriptions[number].cameraName;
        camera->frameCount = stream->entry.frameCount;
        // These are the times of the whole recording, so they are the same for all cameras.
        camera->firstTime = Common::Timestamp(std::int64_t(m_scene->record.firstTime));
        camera->lastTime = Common::Timestamp(std::int64_t(m_scene->record.lastTime));
        camera->conversion = readConversionEntries(info);
        camera->dataType = stream->dataType;
        if (info.compressionPresent != 0) {
            camera->compression = boost::make_shared<Common::CompressionInfo>();
            camera->compression->module =
                QString::fromStdU16String(std::u16string(blockText(info.compressionModule)));
            std::ranges::copy(info.compressionConfig, camera->compression->config.begin());
        }
    }
    return cameras;
}

bool WholeVLFileReader::updateCameraData(const CameraData& camera) {
    std::lock_guard lock(m_mutex);
    // The cast also rejects negative numbers: -1 becomes 4294967295, which is beyond any list of
    // streams.
    if (!camera.dataType || std::uint32_t(camera.stream) >= m_streams.size() || !m_isChangeable)
        return false;
    Stream& stream = m_streams[std::uint32_t(camera.stream)];
    // Works on a copy, so a description that is refused below changes neither the stream nor the
    // file.
    const auto entry = std::make_unique<StreamEntry>(stream.entry);
    std::size_t omittedSteps = 0;
    fillDeviceInfo(camera.dataType, &entry->info, &camera.conversion, camera.compression, nullptr, nullptr,
                   true, &omittedSteps);
    if (omittedSteps != 0)
        return false;
    const std::uint64_t offset = std::uint64_t(camera.stream) * sizeof *entry;
    // The file comes first. If writing throws, the entry in memory still matches the stored one.
    m_file.write(m_scene->record.firstStreamEntry + offset, *entry);
    stream.entry = *entry;
    setDataType(stream);
    return true;
}
