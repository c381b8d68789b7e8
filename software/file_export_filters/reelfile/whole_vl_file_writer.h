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

/// A recording being written, with the frames of all its cameras. May be used from any thread.
class WholeVLFileWriter {
public:
    /// Replaces an existing file; raises when that is in use or can't be written. The drive
    /// gets the data in chunks of so many bytes.
    WholeVLFileWriter(const QString& path, std::vector<RecordingStructure::Stream> streams,
                      std::uint64_t chunkSize);
    /// Finishes the file, unless that was done.
    ~WholeVLFileWriter();

    std::size_t streamCount() const { return m_structure.streams().size(); }
    /// Queues the frame, waiting while the cache is full. False once anything could not be
    /// written, and when the recording is finished; raises when the drive is full.
    bool writeFrame(std::uint32_t stream, std::uint64_t timestamp, const void* data, std::uint64_t size);
    EventMarkers& eventMarkers() { return m_markers; }

    /// Closes the file, or removes it when it has no frame. False when not everything could be
    /// written; the frames that reached the drive are kept.
    bool finish();

    /// Why writing failed. Told once: after the first failure every frame fails.
    std::string takeError();

private:
    void checkSpace(std::uint64_t blockSize) const;
    void fail(const std::string& error);
    void closeFile();

    VideoLibraryFile m_file;
    /// Left on the drive for the system and for closing the file.
    const std::uint64_t m_minFreeSpace;

    std::mutex m_mutex;
    // Guarded by the mutex.
    RecordingStructure m_structure;
    /// Null when the recording is finished.
    std::unique_ptr<WriteCache> m_cache;
    bool m_hasFailed = false;
    std::string m_error;

    /// Has its own lock: a marker must not wait for a frame.
    EventMarkers m_markers;
    /// Of the cache's thread while there is one, which these also tell what to keep.
    FrameJournal m_frameJournal;
    MarkerJournal m_markerJournal;
};
