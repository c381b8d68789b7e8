#pragma once

#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/vl_frame_index.h"

#include <cstdint>
#include <list>
#include <optional>
#include <vector>

class VideoLibraryFile;

/// Finds the frames of a recording that is open for review. Index tables are read when they are needed. For
/// each stream, only the last ones used are kept. Not thread-safe.
class FrameLookup {
public:
    struct Frame {
        std::uint64_t number;
        FileLayout::IndexEntry entry;
    };

    /// `file` must outlive this object.
    explicit FrameLookup(const VideoLibraryFile& file) : m_file(file) {}

    /// Reads the master index at this offset. Returns false if it is damaged.
    bool load(std::uint64_t masterIndex);
    void use(std::vector<StreamIndex> streams);
    /// Returns true if the tables follow each other and point to positions in the file. In a very long
    /// recording, only reads the first tables, because each may cost the drive a seek.
    bool isConsistent() const;

    std::optional<Frame> byNumber(std::uint32_t stream, std::uint64_t number);
    /// Returns the last frame at or before `time`. If there is none, returns the first frame.
    std::optional<Frame> byTime(std::uint32_t stream, std::uint64_t time);

private:
    using Entries = std::vector<FileLayout::IndexEntry>;
    struct LoadedTable {
        std::size_t number;
        Entries entries;
    };
    struct Stream {
        StreamIndex index;
        /// The last table used comes first.
        std::list<LoadedTable> loaded;
    };

    bool isConsistent(const FileLayout::TableInfo& table, const Entries& entries) const;
    /// Returns nothing if there is no table.
    Entries readTable(const FileLayout::TableInfo& table) const;
    /// Restores the entries of a damaged table from the frames themselves, which are between `begin` and the
    /// table.
    Entries findEntries(const FileLayout::TableInfo& table, std::uint32_t stream, std::uint64_t begin) const;
    Stream* find(std::uint32_t stream);
    const Entries& entriesOf(Stream& stream, std::size_t table);
    std::size_t tableAt(Stream& stream, std::uint64_t time);

    const VideoLibraryFile& m_file;
    std::vector<Stream> m_streams;
};
