#pragma once

#include "software/file_export_filters/reelfile/file_layout.h"

#include <cstdint>
#include <map>
#include <vector>

/// The positions of a stream's frames.
struct StreamIndex {
    std::uint32_t stream;
    std::vector<FileLayout::TableInfo> tables;
    /// Tables that the file doesn't have, by their index in `tables`.
    std::map<std::size_t, std::vector<FileLayout::IndexEntry>> unwrittenTables;
};

/// The positions of all frames in a recording, collected while it is being written. Only the entries of each
/// stream's last table are kept. The owner writes the other tables to the file.
class VLFrameIndex {
public:
    explicit VLFrameIndex(std::uint32_t streamCount) : m_streams(streamCount) {}
    /// From now on, keeps all entries, because those in the file can't be trusted.
    void holdAll() { m_holdsAll = true; }

    std::uint64_t frameCount(std::uint32_t stream) const { return m_streams[stream].frameCount; }
    /// Returns the number of frames in all streams.
    std::uint64_t frameCount() const;
    void add(std::uint32_t stream, const FileLayout::IndexEntry& entry);

    bool hasFullTable(std::uint32_t stream) const;
    /// Returns the open table as a block for this offset in the file.
    std::vector<std::uint8_t> tableBlock(std::uint32_t stream, std::uint64_t offset) const;
    /// Begins the next table. The open one must be in the file at this offset.
    void closeTable(std::uint32_t stream, std::uint64_t offset);

    /// Returns the streams with an open table, in the order of their first frames.
    std::vector<std::uint32_t> openTables() const;
    /// Returns the master index as a block. All tables must be closed.
    std::vector<std::uint8_t> masterIndex(std::uint64_t offset) const;
    /// Returns the index in a form that can be used as long as there is no master index.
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
    /// Streams with frames, in the order of their first frames.
    std::vector<std::uint32_t> m_order;
};
