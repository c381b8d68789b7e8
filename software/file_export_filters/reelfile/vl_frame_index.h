#pragma once

#include "software/file_export_filters/reelfile/file_layout.h"

#include <cstdint>
#include <map>
#include <vector>

/// Where the frames of one stream lie.
struct StreamIndex {
    std::uint32_t stream;
    std::vector<FileLayout::TableInfo> tables;
    /// By their places in `tables`: those that the file doesn't have.
    std::map<std::size_t, std::vector<FileLayout::IndexEntry>> unwrittenTables;
};

/// Where the frames of a recording lie, collected while it is written. Of each stream only
/// the entries of its last table are held; whoever owns the index writes out the others.
class VLFrameIndex {
public:
    explicit VLFrameIndex(std::uint32_t streamCount) : m_streams(streamCount) {}
    /// From now on it holds all entries: those in the file are not to be trusted.
    void holdAll() { m_holdsAll = true; }

    std::uint64_t frameCount(std::uint32_t stream) const { return m_streams[stream].frameCount; }
    /// Of all streams.
    std::uint64_t frameCount() const;
    void add(std::uint32_t stream, const FileLayout::IndexEntry& entry);

    bool hasFullTable(std::uint32_t stream) const;
    /// The open table as a block for this place in the file.
    std::vector<std::uint8_t> tableBlock(std::uint32_t stream, std::uint64_t offset) const;
    /// The open table lies in the file: the next one begins.
    void closeTable(std::uint32_t stream, std::uint64_t offset);

    /// Streams with an open table, in the order of their first frames.
    std::vector<std::uint32_t> openTables() const;
    /// Once all tables are closed.
    std::vector<std::uint8_t> masterIndex(std::uint64_t offset) const;
    /// To look frames up while there is no master index.
    std::vector<StreamIndex> streams() const;

private:
    struct Stream {
        std::uint64_t frameCount = 0;
        std::vector<FileLayout::IndexEntry> openTable;
        std::vector<FileLayout::TableInfo> closedTables;
        std::map<std::size_t, std::vector<FileLayout::IndexEntry>> heldTables;
    };
    static FileLayout::TableInfo openTableInfo(const Stream& stream, std::uint64_t offset);

    bool m_holdsAll = false;
    std::vector<Stream> m_streams;
    /// Streams with frames, in the order of their first ones.
    std::vector<std::uint32_t> m_order;
};
