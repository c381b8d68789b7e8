#pragma once

#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"
#include "software/file_export_filters/reelfile/vl_frame_index.h"

#include <QString>

#include <memory>
#include <vector>

/// Writes everything around the frames of a recording: headers, descriptions and index. The caller reports
/// each frame and each full index table that it adds to the file. This class then knows where the next one
/// goes, and closes the file in the end.
class RecordingStructure {
public:
    struct Stream {
        QString cameraName;
        StreamingDeviceInfo info;
    };

    RecordingStructure(VideoLibraryFile& file, std::vector<Stream> streams);
    /// Returns the streams that are described in a file, but at most `count`. Returns fewer if the
    /// descriptions are damaged.
    static std::vector<Stream> readStreams(const VideoLibraryFile& file, std::uint64_t firstDescriptionBlock,
                                           std::uint32_t count);

    /// Writes the headers and descriptions to an empty file. Until `close` is called, the header says that
    /// the recording isn't closed.
    void begin();
    /// Writes this header again. Other computers don't see the lock of the file. But they see that it has
    /// changed, and know that it is still being written, even if no frame arrives for hours. Thread-safe.
    void showPresence() { writeHeader(0); }
    /// Returns the number that identifies this computer in the header.
    static std::uint64_t thisComputer();
    /// Writes the index and the final headers. The index begins after the last frame, and replaces whatever
    /// is there.
    void close();

    const std::vector<Stream>& streams() const { return m_streams; }
    /// Offset of the next block.
    std::uint64_t position() const { return m_position; }
    bool hasFrames() const { return m_lastFrame != 0; }

    /// Returns the header for the next frame of a stream.
    FileLayout::FrameBlock nextFrame(std::uint32_t stream, std::uint64_t timestamp,
                                     std::uint32_t payload) const;
    void addFrame(const FileLayout::FrameBlock& frame);

    /// Returns true if the last frame filled its stream's table. This table must be the next block.
    bool hasFullTable() const { return m_hasFrameFilledTable; }
    std::vector<std::uint8_t> fullTable() const { return m_index.tableBlock(m_lastStream, m_position); }
    void addFullTable();

    VLFrameIndex& index() { return m_index; }
    /// The scene block, as it is in the file after `close`.
    FileLayout::SceneBlock& scene() { return *m_scene; }

private:
    void writeHeader(std::uint64_t endOfData);
    void writeDescriptions();
    void writeIndex();
    void writeStreamEntries();

    VideoLibraryFile& m_file;
    const std::vector<Stream> m_streams;
    std::unique_ptr<FileLayout::SceneBlock> m_scene;
    VLFrameIndex m_index;
    std::uint64_t m_position;
    std::uint64_t m_lastFrame = 0;
    std::uint32_t m_lastStream = 0;
    bool m_hasFrameFilledTable = false;
};
