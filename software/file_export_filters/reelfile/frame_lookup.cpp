#include "software/file_export_filters/reelfile/frame_lookup.h"

#include "software/file_export_filters/reelfile/video_library_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

using namespace FileLayout;

namespace {

constexpr std::size_t mostTables = 10;

/// The place of the last element whose key is not above the one sought, or of the first.
template <typename Elements, typename Key>
std::size_t lastUpTo(const Elements& elements, std::uint64_t sought, Key key) {
    const auto behind =
        std::upper_bound(elements.begin(), elements.end(), sought,
                         [key](std::uint64_t value, const auto& element) { return value < key(element); });
    return behind == elements.begin() ? 0 : std::size_t(behind - elements.begin()) - 1;
}

} // namespace

bool FrameLookup::load(std::uint64_t masterIndex) {
    MasterIndexHead head;
    if (!m_file.read(masterIndex, head) || head.tag != MasterIndexHead::validTag ||
        head.offset != masterIndex || head.size > m_file.size())
        return false;
    std::vector<std::uint8_t> block(head.size);
    if (!m_file.read(masterIndex, block.data(), block.size()))
        return false;

    std::size_t position = sizeof head;
    const auto take = [&](void* destination, std::uint64_t size) {
        if (size > block.size() - std::min(position, block.size()))
            return false;
        std::memcpy(destination, block.data() + position, size);
        position += size;
        return true;
    };
    std::vector<StreamTables> counts;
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
    use(std::move(streams));
    return true;
}

void FrameLookup::use(std::vector<StreamIndex> streams) {
    for (StreamIndex& stream : streams)
        m_streams.push_back({std::move(stream), {}});
}

FrameLookup::Stream* FrameLookup::find(std::uint32_t number) {
    const auto found = std::ranges::find_if(
        m_streams, [number](const Stream& stream) { return stream.index.stream == number; });
    return found == m_streams.end() || found->index.tables.empty() ? nullptr : &*found;
}

const FrameLookup::Entries& FrameLookup::entriesOf(Stream& stream, std::size_t number) {
    if (!stream.index.unwrittenTable.empty() && number + 1 == stream.index.tables.size())
        return stream.index.unwrittenTable;
    const auto found = std::ranges::find(stream.loaded, number, &LoadedTable::number);
    if (found != stream.loaded.end()) {
        stream.loaded.splice(stream.loaded.begin(), stream.loaded, found);
        return stream.loaded.front().entries;
    }

    const TableInfo& table = stream.index.tables[number];
    Entries entries(std::min(table.entryCount, entriesPerTable));
    const std::uint64_t size = entries.size() * sizeof(IndexEntry);
    const std::uint64_t begin = sizeof(FrameBlock) + table.firstEntry * std::uint64_t(sizeof(IndexEntry));
    FrameBlock head;
    if (!m_file.read(table.offset, head) || head.tag != FrameBlock::validTag ||
        head.stream != FrameBlock::indexTable || begin + size > table.size ||
        !m_file.read(table.offset + begin, entries.data(), size))
        entries.clear();

    if (stream.loaded.size() >= std::max<std::size_t>(mostTables / m_streams.size(), 1))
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
    const std::uint64_t place = number - stream->index.tables[table].firstFrame;
    const Entries& entries = entriesOf(*stream, table);
    if (place >= entries.size())
        return {};
    return Frame{number, entries[place]};
}

std::optional<FrameLookup::Frame> FrameLookup::byTime(std::uint32_t streamNumber, std::uint64_t time) {
    Stream* const stream = find(streamNumber);
    if (!stream)
        return {};
    const std::size_t table =
        lastUpTo(stream->index.tables, time, [](const TableInfo& info) { return info.firstTime; });
    const Entries& entries = entriesOf(*stream, table);
    if (entries.empty())
        return {};
    const std::size_t place =
        lastUpTo(entries, time, [](const IndexEntry& entry) { return entry.timestamp; });
    return Frame{stream->index.tables[table].firstFrame + place, entries[place]};
}
