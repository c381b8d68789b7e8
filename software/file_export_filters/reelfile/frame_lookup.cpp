/*
 * Turns a frame number or a time into the position of a frame in the file. `load` parses the
 * master index into a list of tables per stream, or `use` takes such lists ready-made. `byNumber`
 * and `byTime` then pick a table from the list, get its entries through `entriesOf`, and pick one
 * entry. `entriesOf` prefers tables in memory, reads others from the file, and rebuilds a table
 * from the frames if its entries contradict the list. Both lookups can change which tables are
 * loaded, so even they need exclusive access.
 */
#include "software/file_export_filters/reelfile/frame_lookup.h"

#include "common/data/index_at_time.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

using namespace FileLayout;

namespace {

// Shared by all streams: with 3 streams, each may hold 10 / 3 = 3 tables, and with more than 10
// streams still one.
constexpr std::size_t maxLoadedTables = 10;
constexpr std::size_t maxCheckedTables = 200;

/// Returns the index of the last element whose key isn't greater than `sought`, or 0 if there is none.
template <typename Elements, typename Key>
std::size_t lastUpTo(const Elements& elements, std::uint64_t sought, Key key) {
    // With the keys 0, 100 and 200 and 150 sought, `after` points to 200, so the result is 1.
    const auto after =
        std::upper_bound(elements.begin(), elements.end(), sought,
                         [key](std::uint64_t value, const auto& element) { return value < key(element); });
    return after == elements.begin() ? 0 : std::size_t(after - elements.begin()) - 1;
}

/// Returns the index of the frame at this time. A frame's time lasts until the next frame, unless the clock
/// was set back after it.
std::size_t entryIndexAt(const std::vector<IndexEntry>& entries, std::uint64_t time) {
    return Common::indexAtTime(entries.size(), time, [&](std::size_t index) {
        const std::uint64_t begin = entries[index].timestamp;
        // With the times 100, 140 and 120, the first frame covers 100 to 139. The second covers
        // just 140, because the next time is lower, and the last one covers just 120.
        const std::uint64_t next = index + 1 < entries.size() ? entries[index + 1].timestamp : begin;
        return std::pair(begin, next > begin ? next - 1 : begin);
    });
}

} // namespace

bool FrameLookup::load(std::uint64_t masterIndex) {
    MasterIndexHead head;
    // The head stores its own offset, so a head that was written for another place is rejected.
    // The size is limited by that of the file, so that a damaged value can't demand a huge buffer.
    if (!m_file.read(masterIndex, head) || head.tag != MasterIndexHead::validTag ||
        head.offset != masterIndex || head.size > m_file.size())
        return false;
    std::vector<std::uint8_t> block(head.size);
    if (!m_file.read(masterIndex, block.data(), block.size()))
        return false;

    std::size_t position = sizeof head;
    const auto take = [&](void* destination, std::uint64_t size) {
        // `position` is already behind the block if `head.size` is smaller than the head itself.
        // `std::min` then makes the rest 0 instead of letting the subtraction wrap around.
        if (size > block.size() - std::min(position, block.size()))
            return false;
        std::memcpy(destination, block.data() + position, size);
        position += size;
        return true;
    };
    std::vector<StreamTables> counts;
    // The list grows record by record, so a damaged count fails at the end of the block instead of
    // reserving memory for all of them.
    for (std::uint32_t i = 0; i < head.streamCount; ++i)
        if (!take(&counts.emplace_back(), sizeof(StreamTables)))
            return false;
    std::vector<StreamIndex> streams;
    for (const StreamTables& count : counts) {
        StreamIndex& stream = streams.emplace_back(StreamIndex{count.stream, {}, {}});
        for (std::uint32_t i = 0; i < count.tableCount; ++i)
            if (!take(&stream.tables.emplace_back(), sizeof(TableInfo)))
                return false;
    }
    // Reached after the whole block was parsed, so a failure leaves the previous streams in place.
    use(std::move(streams));
    return true;
}

void FrameLookup::use(std::vector<StreamIndex> streams) {
    m_streams.clear();
    for (StreamIndex& stream : streams)
        m_streams.push_back({std::move(stream), {}});
}

bool FrameLookup::isConsistent() const {
    std::size_t checkedTables = 0;
    for (const Stream& stream : m_streams) {
        std::uint64_t frames = 0;
        for (const TableInfo& table : stream.index.tables) {
            // Frame numbers must continue without a gap: after tables with 3 and 2 frames, the
            // next one must begin at 5. These comparisons need no read, so they go on for the
            // remaining tables when the limit, which counts the tables of all streams together, is
            // used up.
            if (table.firstFrame != frames || table.entryCount == 0 || table.entryCount > entriesPerTable ||
                (checkedTables++ < maxCheckedTables && !isConsistent(table, readTable(table))))
                return false;
            frames += table.entryCount;
        }
    }
    return true;
}

bool FrameLookup::isConsistent(const TableInfo& table, const Entries& entries) const {
    if (entries.empty() || entries.front().timestamp != table.firstTime ||
        entries.back().timestamp != table.lastTime)
        return false;
    std::uint64_t end = 0;
    for (const IndexEntry& entry : entries) {
        // Offsets must ascend without overlaps, so comparing the last `end` with the file size is
        // enough for all entries.
        if (entry.offset < end || entry.offset % blockUnit != 0 || entry.size % blockUnit != 0 ||
            entry.size == 0)
            return false;
        end = entry.offset + entry.size;
    }
    return end <= m_file.size();
}

FrameLookup::Entries FrameLookup::readTable(const TableInfo& table) const {
    // A damaged count can't make this longer than one full table.
    Entries entries(std::min(table.entryCount, entriesPerTable));
    const std::uint64_t size = entries.size() * sizeof(IndexEntry);
    const std::uint64_t begin = sizeof(FrameBlock) + table.firstEntry * std::uint64_t(sizeof(IndexEntry));
    FrameBlock head;
    if (!m_file.read(table.offset, head) || head.tag != FrameBlock::validTag ||
        head.stream != FrameBlock::indexTable || begin + size > table.size ||
        !m_file.read(table.offset + begin, entries.data(), size))
        entries.clear();
    return entries;
}

FrameLookup::Entries FrameLookup::findEntries(const TableInfo& table, std::uint32_t stream,
                                              std::uint64_t begin) const {
    // Entries begin as lost, with size 0, and stay so if their frame isn't found. Their times are
    // made up at the end: lost frames after one at 500 get 501, 502 and so on.
    Entries entries(std::min(table.entryCount, entriesPerTable), IndexEntry{0, table.firstTime, 0});
    const std::uint64_t end = std::min(table.offset, m_file.size());
    FrameBlock head;
    for (std::uint64_t offset = begin, size; offset < end; offset += size) {
        std::uint64_t ownOffset = 0;
        const bool isBlock = m_file.read(offset, head) && head.tag == FrameBlock::validTag;
        size = isBlock ? frameBlockSize(head.payloadSize) : blockUnit;
        // A block ends with its own offset. Checking both ends shows that it is complete, and that
        // its tag isn't just payload that looks like one.
        if (!isBlock || !m_file.read(offset + size - sizeof ownOffset, ownOffset) || ownOffset != offset) {
            // The next complete block begins at one of the following units.
            size = blockUnit;
            continue;
        }
        // For a frame from before this table, the difference wraps around to a huge number, so the
        // one comparison below rejects frames on both sides.
        const std::uint64_t index = head.number - table.firstFrame;
        if (head.stream == stream && index < entries.size())
            entries[index] = {offset, head.timestamp, std::uint32_t(size)};
    }
    // Lost frames keep their numbers.
    for (std::size_t i = 1; i < entries.size(); ++i)
        if (entries[i].size == 0)
            entries[i].timestamp = entries[i - 1].timestamp + 1;
    return entries;
}

FrameLookup::Stream* FrameLookup::find(std::uint32_t number) {
    const auto found = std::ranges::find_if(
        m_streams, [number](const Stream& stream) { return stream.index.stream == number; });
    // A stream without tables counts as missing, so callers can rely on there being at least one
    // table.
    return found == m_streams.end() || found->index.tables.empty() ? nullptr : &*found;
}

// `number` must be a valid index into the stream's tables. The reference to a loaded table holds
// until a later call for the same stream drops that table.
const FrameLookup::Entries& FrameLookup::entriesOf(Stream& stream, std::size_t number) {
    if (const auto unwritten = stream.index.unwrittenTables.find(number);
        unwritten != stream.index.unwrittenTables.end())
        return unwritten->second;
    const auto found = std::ranges::find(stream.loaded, number, &LoadedTable::number);
    if (found != stream.loaded.end()) {
        stream.loaded.splice(stream.loaded.begin(), stream.loaded, found);
        return stream.loaded.front().entries;
    }

    const TableInfo& table = stream.index.tables[number];
    Entries entries = readTable(table);
    // A table that couldn't be read is empty, and fails this check too.
    if (!isConsistent(table, entries)) {
        // The frames in a table are stored after the stream's previous table.
        const TableInfo before = number > 0 ? stream.index.tables[number - 1] : TableInfo();
        entries = findEntries(table, stream.index.stream,
                              number > 0 ? before.offset + before.size : DeviceDescriptionBlock::firstOffset);
    }
    if (stream.loaded.size() >= std::max<std::size_t>(maxLoadedTables / m_streams.size(), 1))
        stream.loaded.pop_back();
    stream.loaded.push_front({number, std::move(entries)});
    return stream.loaded.front().entries;
}

std::optional<FrameLookup::Frame> FrameLookup::byNumber(std::uint32_t streamNumber, std::uint64_t number) {
    Stream* const stream = find(streamNumber);
    if (!stream)
        return {};
    const std::size_t table =
        lastUpTo(stream->index.tables, number, [](const TableInfo& info) { return info.firstFrame; });
    // For a number after the last frame, `lastUpTo` returns the last table, and the index is then
    // beyond its entries.
    const std::uint64_t index = number - stream->index.tables[table].firstFrame;
    const Entries& entries = entriesOf(*stream, table);
    if (index >= entries.size())
        return {};
    return Frame{number, entries[index]};
}

/// Returns the index of the table for this time. Only reads tables during which the clock was set back.
std::size_t FrameLookup::tableAt(Stream& stream, std::uint64_t time) {
    return Common::indexAtTime(stream.index.tables.size(), time, [&](std::size_t number) {
        const std::uint64_t first = stream.index.tables[number].firstTime;
        const std::uint64_t last = stream.index.tables[number].lastTime;
        if (first <= last)
            return std::pair(first, last);
        const Entries& entries = entriesOf(stream, number);
        // This range ends before it begins, so no time is in it.
        if (entries.empty())
            return std::pair(allOnes, std::uint64_t(0));
        const std::size_t index = entryIndexAt(entries, time);
        const std::uint64_t begin = entries[index].timestamp;
        // With the times 100, 200, 50 and 80 and 150 sought, index 0 gives the range 100 to 150,
        // which contains the sought time. Without a later frame to end it, the range is just the
        // frame's own time.
        const bool isWithin = index + 1 < entries.size() && entries[index + 1].timestamp > time;
        return std::pair(begin, isWithin ? time : begin);
    });
}

std::optional<FrameLookup::Frame> FrameLookup::byTime(std::uint32_t streamNumber, std::uint64_t time) {
    Stream* const stream = find(streamNumber);
    if (!stream)
        return {};
    const std::size_t table = tableAt(*stream, time);
    // Fetched after `tableAt`, whose own calls of `entriesOf` can drop loaded tables.
    const Entries& entries = entriesOf(*stream, table);
    if (entries.empty())
        return {};
    const std::size_t index = entryIndexAt(entries, time);
    return Frame{stream->index.tables[table].firstFrame + index, entries[index]};
}
