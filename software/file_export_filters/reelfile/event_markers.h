#pragma once

#include "interfaces/export_filter.h"
#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <mutex>

/// The event markers of a recording: a text at a time. Kept in memory until the recording is
/// closed. May be used from any thread.
class EventMarkers {
public:
    using Map = Lumetra::ExportFilter::EventMarkers;

    /// False at a time that has one, and when the file has no room for another.
    bool add(std::uint64_t time, const QString& text);
    bool remove(std::uint64_t time);
    /// The first with this text.
    void removeNamed(const QString& text);
    Map all() const;

    /// Reads those of the file, if it has any.
    void load(const VideoLibraryFile& file, const FileLayout::SceneBlock& scene);
    /// Writes the markers, or answers false if none has changed: over the file's marker area, or behind its
    /// end into a new one, which is entered in the scene. Their times go through `clampToRecording`.
    bool store(VideoLibraryFile& file, FileLayout::SceneBlock& scene);

private:
    mutable std::mutex m_mutex;
    // Guarded by the mutex.
    Map m_markers;
    bool m_hasChanged = false;
    /// Of the file, when it is one that we can write over.
    std::uint64_t m_area = 0;
};
