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
    /// The streams that the descriptions of a file tell, at most so many; fewer when they are
    /// damaged.
    static std::vector<Stream> readStreams(const VideoLibraryFile& file, std::uint64_t firstDescriptionBlock,
                                           std::uint32_t count);

    /// Headers and descriptions of an empty file. Until `close`, its header says "unclosed".
    void begin();
    /// Writes that header anew, from any thread: by its change other computers, which don't see the file's
    /// lock, know that somebody is there, even if no frame comes for hours.
    void showPresence() { writeHeader(0); }
    /// As the header names whoever writes the file.
    static std::uint64_t thisComputer();
    /// Index, headers and all, behind the last frame and in place of what lies there.
    void close();

    const std::vector<Stream>& streams() const { return m_streams; }
    /// Where the next block goes.
    std::uint64_t position() const { return m_position; }
    bool hasFrames() const { return m_lastFrame != 0; }

    /// What the next frame of a stream must begin with.
    FileLayout::FrameBlock nextFrame(std::uint32_t stream, std::uint64_t timestamp,
                                     std::uint32_t payload) const;
    void addFrame(const FileLayout::FrameBlock& frame);

    /// Whether the last frame filled its stream's table, which then is the next block.
    bool hasFullTable() const { return m_hasFrameFilledTable; }
    std::vector<std::uint8_t> fullTable() const { return m_index.tableBlock(m_lastStream, m_position); }
    void addFullTable();

    VLFrameIndex& index() { return m_index; }
    /// As it stands in the file after `close`.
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
