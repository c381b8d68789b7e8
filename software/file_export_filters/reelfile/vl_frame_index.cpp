/*
 * Collects where the frames of each stream lie in the file and packs these entries into blocks.
 * `add` puts an entry into the stream's open table. Once `hasFullTable` returns true, the block
 * from `tableBlock` has to be written, and `closeTable` called with the same offset. At the end,
 * the tables listed by `openTables` are closed in the same way before `masterIndex` packs the
 * summaries. Nothing here locks or checks stream numbers.
 */
#include "software/file_export_filters/reelfile/vl_frame_index.h"

#include <algorithm>
#include <cstring>
#include <iterator>

using namespace FileLayout;

std::uint64_t VLFrameIndex::frameCount() const {
    std::uint64_t count = 0;
    for (const Stream& stream : m_streams)
        count += stream.frameCount;
    return count;
}

void VLFrameIndex::add(std::uint32_t number, const IndexEntry& entry) {
    Stream& stream = m_streams[number];
    // `closeTable` doesn't reset the count, so a stream enters `m_order` just once, with its first
    // frame.
    if (stream.frameCount++ == 0)
        m_order.push_back(number);
    stream.openTable.push_back(entry);
}

// Tests for equality, so ask after each `add`: a table that has grown past the limit no longer
// counts as full.
bool VLFrameIndex::hasFullTable(std::uint32_t stream) const {
    return m_streams[stream].openTable.size() == entriesPerTable;
}

std::vector<std::uint8_t> VLFrameIndex::tableBlock(std::uint32_t stream, std::uint64_t offset) const {
    const std::vector<IndexEntry>& entries = m_streams[stream].openTable;
    const std::size_t payload = entries.size() * sizeof(IndexEntry);
    std::vector<std::uint8_t> block(frameBlockSize(payload));
    // `next` is the position right behind this block, so the block must be written at exactly
    // `offset`.
    const FrameBlock head{.payloadSize = std::uint32_t(payload), .next = offset + block.size()};
    std::memcpy(block.data(), &head, sizeof head);
    std::memcpy(block.data() + sizeof head, entries.data(), payload);
    std::memcpy(block.data() + block.size() - sizeof offset, &offset, sizeof offset);
    return block;
}

// The table must not be empty, because `front` and `back` need an entry. With 250 frames counted
// and 50 of them in the open table, `firstFrame` is 200.
TableInfo VLFrameIndex::openTableInfo(const Stream& stream, std::uint64_t offset) {
    const std::size_t entryCount = stream.openTable.size();
    return {.offset = offset,
            .size = std::uint32_t(frameBlockSize(entryCount * sizeof(IndexEntry))),
            .firstFrame = stream.frameCount - entryCount,
            .entryCount = std::uint32_t(entryCount),
            .firstTime = stream.openTable.front().timestamp,
            .lastTime = stream.openTable.back().timestamp};
}

void VLFrameIndex::closeTable(std::uint32_t number, std::uint64_t offset) {
    Stream& stream = m_streams[number];
    stream.closedTables.push_back(openTableInfo(stream, offset));
    if (m_holdsAll)
        stream.heldTables[stream.closedTables.size() - 1] = std::move(stream.openTable);
    // Gives a table that was moved from a defined, empty state.
    stream.openTable.clear();
}

std::vector<std::uint32_t> VLFrameIndex::openTables() const {
    std::vector<std::uint32_t> streams;
    std::ranges::copy_if(m_order, std::back_inserter(streams),
                         [this](std::uint32_t stream) { return !m_streams[stream].openTable.empty(); });
    return streams;
}

std::vector<std::uint8_t> VLFrameIndex::masterIndex(std::uint64_t offset) const {
    std::size_t size = sizeof(MasterIndexHead);
    for (const std::uint32_t stream : m_order)
        size += sizeof(StreamTables) + m_streams[stream].closedTables.size() * sizeof(TableInfo);

    std::vector<std::uint8_t> block(roundUp(size));
    std::uint8_t* next = block.data();
    const auto put = [&next](const void* data, std::size_t size) {
        std::memcpy(next, data, size);
        next += size;
    };
    const MasterIndexHead head{
        .offset = offset, .streamCount = std::uint32_t(m_order.size()), .size = std::uint32_t(block.size())};
    put(&head, sizeof head);
    for (const std::uint32_t stream : m_order) {
        const StreamTables tables{stream, std::uint32_t(m_streams[stream].closedTables.size())};
        put(&tables, sizeof tables);
    }
    // The table infos follow in the same stream order as the counts above, which are what
    // separates them. Streams with 3 and 2 tables give two counts, then five infos.
    for (const std::uint32_t stream : m_order)
        put(m_streams[stream].closedTables.data(), m_streams[stream].closedTables.size() * sizeof(TableInfo));
    return block;
}

std::vector<StreamIndex> VLFrameIndex::streams() const {
    std::vector<StreamIndex> streams;
    for (const std::uint32_t number : m_order) {
        const Stream& stream = m_streams[number];
        StreamIndex& index =
            streams.emplace_back(StreamIndex{number, stream.closedTables, stream.heldTables});
        if (!stream.openTable.empty()) {
            // The key is the index that the next line's `push_back` fills, so this must come
            // first. Offset 0 is a placeholder for a table without a place in the file.
            index.unwrittenTables[index.tables.size()] = stream.openTable;
            index.tables.push_back(openTableInfo(stream, 0));
        }
    }
    return streams;
}
