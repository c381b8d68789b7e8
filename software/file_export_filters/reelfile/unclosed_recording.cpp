#include "software/file_export_filters/reelfile/unclosed_recording.h"

#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <algorithm>
#include <cerrno>

using namespace FileLayout;

namespace {

/// The end of a block and the beginning of the next: they lie side by side.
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

/// Of what the file must have.
void read(const VideoLibraryFile& file, std::uint64_t position, void* data, std::uint64_t size) {
    if (!file.read(position, data, size))
        file.fail("read", errno);
}

/// Steps from block to block, with one small read for each.
void addWholeBlocks(const VideoLibraryFile& file, RecordingStructure& structure, bool trustsTables) {
    const std::uint64_t fileSize = file.size();
    FrameBlock block;
    if (structure.position() + sizeof block > fileSize)
        return;
    read(file, structure.position(), &block, sizeof block);
    while (isNext(structure, block)) {
        const std::uint64_t end = structure.position() + frameBlockSize(block.payloadSize);
        if (end > fileSize)
            return;
        Seam seam;
        const std::uint64_t seamOffset = end - sizeof seam.offset;
        read(file, seamOffset, &seam, std::min<std::uint64_t>(sizeof seam, fileSize - seamOffset));
        if (seam.offset != structure.position())
            return;
        if (structure.hasFullTable())
            structure.addFullTable();
        else
            structure.addFrame(block);
        block = seam.next;
        if (structure.hasFullTable() && !trustsTables) {
            structure.addFullTable();
            if (structure.position() + sizeof block > fileSize)
                return;
            read(file, structure.position(), &block, sizeof block);
        }
    }
}

} // namespace

std::unique_ptr<RecordingStructure> findWholeFrames(VideoLibraryFile& file,
                                                    std::vector<RecordingStructure::Stream> streams) {
    auto structure = std::make_unique<RecordingStructure>(file, std::move(streams));
    addWholeBlocks(file, *structure, true);
    return structure->hasFrames() ? std::move(structure) : nullptr;
}

std::unique_ptr<RecordingStructure> findFramesWithoutIndex(VideoLibraryFile& file,
                                                           std::vector<RecordingStructure::Stream> streams) {
    auto structure = std::make_unique<RecordingStructure>(file, std::move(streams));
    structure->index().holdAll();
    addWholeBlocks(file, *structure, false);
    return structure->hasFrames() ? std::move(structure) : nullptr;
}
