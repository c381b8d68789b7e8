#pragma once

#include "software/file_export_filters/reelfile/event_markers.h"
#include "software/file_export_filters/reelfile/frame_journal.h"
#include "software/file_export_filters/reelfile/marker_journal.h"
#include "software/file_export_filters/reelfile/recording_structure.h"
#include "software/file_export_filters/reelfile/video_library_file.h"
#include "software/file_export_filters/reelfile/write_cache.h"

#include <QString>

#include <mutex>
#include <vector>

/// A recording that is being written, with the frames of all its cameras. Thread-safe.
class WholeVLFileWriter {
public:
    /// Replaces an existing file. Throws if that is in use or can't be written. The drive gets the data in
    /// chunks of `chunkSize` bytes.
    WholeVLFileWriter(const QString& path, std::vector<RecordingStructure::Stream> streams,
                      std::uint64_t chunkSize);
    /// Finishes the file, unless `finish` was called.
    ~WholeVLFileWriter();

    std::size_t streamCount() const { return m_structure.streams().size(); }
    /// Queues a frame. Waits while the cache is full. Returns false after a failed write, and after the
    /// recording is finished. Throws if the drive is full, or if it doesn't support larger files.
    bool writeFrame(std::uint32_t stream, std::uint64_t timestamp, const void* data, std::uint64_t size);
    EventMarkers& eventMarkers() { return m_markers; }

    /// Closes the file, or removes it if it has no frames. Returns false if not everything could be written.
    /// Frames that have reached the drive are kept.
    bool finish();

    /// Returns why writing failed. Only the first call returns this, because all frames fail after the first
    /// failure.
    std::string takeError();

private:
    void checkSpace(std::uint64_t blockSize) const;
    void fail(const std::string& error);
    void closeFile();

    VideoLibraryFile m_file;
    /// Space that is left free on the drive for the system and for closing the file.
    const std::uint64_t m_minFreeSpace;

    std::mutex m_mutex;
    // Protected by `m_mutex`.
    RecordingStructure m_structure;
    /// Null once the recording is finished.
    std::unique_ptr<WriteCache> m_cache;
    bool m_hasFailed = false;
    std::string m_error;

    /// Has its own lock, so that a marker doesn't have to wait for a frame.
    EventMarkers m_markers;
    /// As long as there is a cache, only its `beforeSync` function writes these two files. Other threads add
    /// frames to the frame journal.
    FrameJournal m_frameJournal;
    MarkerJournal m_markerJournal;
};
