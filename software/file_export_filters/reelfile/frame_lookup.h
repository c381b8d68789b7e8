#pragma once

#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/vl_frame_index.h"

#include <cstdint>
#include <list>
#include <optional>
#include <vector>

class VideoLibraryFile;

/// Finds the frames of a finished recording. Index tables are read when they are needed, and
/// of each stream only the latest are kept. Not to be used by two threads at once.
class FrameLookup {
public:
    struct Frame {
        std::uint64_t number;
        FileLayout::IndexEntry entry;
    };

    /// The file must outlive this.
    explicit FrameLookup(const VideoLibraryFile& file) : m_file(file) {}

    /// False when the master index there is damaged.
    bool load(std::uint64_t masterIndex);
    void use(std::vector<StreamIndex> streams);
    /// Whether the tables follow each other and point to places in the file. Of a very long
    /// recording only the first ones are read: each may cost the drive a seek.
    bool isConsistent() const;

    std::optional<Frame> byNumber(std::uint32_t stream, std::uint64_t number);
    /// The last frame at or before the time, or the first one.
    std::optional<Frame> byTime(std::uint32_t stream, std::uint64_t time);

private:
    using Entries = std::vector<FileLayout::IndexEntry>;
    struct LoadedTable {
        std::size_t number;
        Entries entries;
    };
    struct Stream {
        StreamIndex index;
        /// The last used first.
        std::list<LoadedTable> loaded;
    };

    bool isConsistent(const FileLayout::TableInfo& table, const Entries& entries) const;
    /// Empty when there is no table.
    Entries readTable(const FileLayout::TableInfo& table) const;
    /// Of a damaged table, from the frames themselves, which lie between these places.
    Entries findEntries(const FileLayout::TableInfo& table, std::uint32_t stream, std::uint64_t begin) const;
    Stream* find(std::uint32_t stream);
    const Entries& entriesOf(Stream& stream, std::size_t table);
    std::size_t tableAt(Stream& stream, std::uint64_t time);

    const VideoLibraryFile& m_file;
    std::vector<Stream> m_streams;
};
