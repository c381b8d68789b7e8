#include "software/file_export_filters/reelfile/unclosed_recording.h"

#include "common/system/raise.h"
#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/frame_journal.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

using namespace FileLayout;

namespace {

/// The end of a block and the beginning of the next one, which are side by side in the file.
#pragma pack(push, 1)
struct Seam {
    std::uint64_t offset = 0;
    FrameBlock next{.tag = 0};
};
#pragma pack(pop)

bool isNext(const RecordingStructure& structure, const FrameBlock& block) {
    if (block.tag != FrameBlock::validTag || block.headerSize != sizeof block)
        return false;
    if (structure.hasFullTable())
        return block.stream == FrameBlock::indexTable &&
               block.payloadSize == entriesPerTable * sizeof(IndexEntry);
    return block.stream < structure.streams().size() &&
           block.payloadSize <= structure.streams()[block.stream].info.frameSize &&
           block.number == structure.nextFrame(block.stream, 0, 0).number;
}

/// Reads parts of a file in ascending order, and throws if one can't be read. If the blocks are small, reads
/// several MB at a time. This saves the drive a million reads.
class BlockReader {
public:
    BlockReader(const VideoLibraryFile& file, std::uint64_t fileSize) : m_file(file), m_fileSize(fileSize) {}

    void read(std::uint64_t position, void* data, std::uint64_t size) {
        const std::uint64_t distance = position - std::exchange(m_lastPosition, position);
        if (position < m_begin || position + size > m_begin + m_ahead.size()) {
            if (distance > smallBlock) {
                readFile(position, data, size);
                return;
            }
            m_ahead.resize(std::max(std::min(readAhead, m_fileSize - position), size));
            m_begin = position;
            if (!m_file.read(position, m_ahead.data(), m_ahead.size())) {
                // The bytes that the drive can't read may be pixels, which aren't needed here. So read just
                // the requested bytes.
                m_ahead.clear();
                readFile(position, data, size);
                return;
            }
        }
        std::memcpy(data, m_ahead.data() + (position - m_begin), size);
    }

private:
    static constexpr std::uint64_t smallBlock = 128 << 10, readAhead = 4 << 20;

    void readFile(std::uint64_t position, void* data, std::uint64_t size) const {
        if (!m_file.read(position, data, size))
            m_file.fail("read", errno);
    }

    const VideoLibraryFile& m_file;
    const std::uint64_t m_fileSize;
    std::uint64_t m_lastPosition = 0;
    /// The bytes of the file from `m_begin` on.
    std::vector<std::uint8_t> m_ahead;
    std::uint64_t m_begin = 0;
};

/// A drive can find this many frames in no time.
constexpr std::uint64_t fewFrames = 1000;

/// Goes from block to block as long as they are complete, and adds them to the structure.
void addWholeBlocks(const VideoLibraryFile& file, RecordingStructure& structure, bool trustsTables,
                    FrameJournal& journal) {
    const std::uint64_t fileSize = file.writtenEnd(structure.position());
    BlockReader reader(file, fileSize);
    FrameBlock block;
    const auto readNext = [&] {
        if (structure.hasFullTable() && !trustsTables)
            structure.addFullTable();
        if (structure.position() + sizeof block > fileSize)
            return false;
        reader.read(structure.position(), &block, sizeof block);
        return true;
    };
    if (!readNext())
        return;
    while (isNext(structure, block)) {
        const std::uint64_t end = structure.position() + frameBlockSize(block.payloadSize);
        if (end > fileSize)
            return;
        Seam seam;
        const std::uint64_t seamOffset = end - sizeof seam.offset;
        reader.read(seamOffset, &seam, std::min<std::uint64_t>(sizeof seam, fileSize - seamOffset));
        if (seam.offset != structure.position())
            return;
        if (structure.hasFullTable()) {
            structure.addFullTable();
        } else {
            journal.add(structure.position(), block);
            structure.addFrame(block);
        }
        block = seam.next;
        if (structure.hasFullTable() && !trustsTables && !readNext())
            return;
    }
}

/// Adds all complete frames to the structure, beginning with those in the journal. If many others were found,
/// also stores their positions in the journal, so that the next search doesn't have to find them again.
void addWholeFrames(const VideoLibraryFile& file, RecordingStructure& structure, bool trustsTables) {
    FrameJournal journal(file.path());
    const auto writeJournal = [&] {
        if (journal.countUnwrittenAfter(0) > fewFrames)
            journal.writeUpTo(structure.position());
    };
    journal.recoverFrames(file, structure);
    try {
        addWholeBlocks(file, structure, trustsTables, journal);
    } catch (...) {
        writeJournal();
        throw;
    }
    writeJournal();
}

} // namespace

std::unique_ptr<RecordingStructure> findWholeFrames(VideoLibraryFile& file,
                                                    std::vector<RecordingStructure::Stream> streams) {
    auto structure = std::make_unique<RecordingStructure>(file, std::move(streams));
    addWholeFrames(file, *structure, true);
    return structure->hasFrames() ? std::move(structure) : nullptr;
}

std::unique_ptr<RecordingStructure> findFramesWithoutIndex(VideoLibraryFile& file,
                                                           std::vector<RecordingStructure::Stream> streams) {
    auto structure = std::make_unique<RecordingStructure>(file, std::move(streams));
    structure->index().holdAll();
    try {
        addWholeFrames(file, *structure, false);
    } catch (const Common::GeneralException&) {
        if (file.isCanceled())
            throw;
        // The frames before the position that the drive can't read are complete.
    }
    return structure->hasFrames() ? std::move(structure) : nullptr;
}
