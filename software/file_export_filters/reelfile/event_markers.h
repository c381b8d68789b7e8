#pragma once

#include "interfaces/export_filter.h"
#include "software/file_export_filters/reelfile/file_layout.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <mutex>

/// The event markers of a recording. Each consists of a time and a text. Changes are kept in memory until
/// `store` writes them to the file. Thread-safe.
class EventMarkers {
public:
    using Map = Lumetra::ExportFilter::EventMarkers;

    /// Returns false if there already is a marker at this time, or if the file has no space for another one.
    bool add(std::uint64_t time, const QString& text);
    bool remove(std::uint64_t time);
    /// Removes the first marker with this text.
    void removeNamed(const QString& text);
    Map all() const;

    /// Reads the markers in the file, if it has any.
    void load(const VideoLibraryFile& file, const FileLayout::SceneBlock& scene);
    /// Writes the markers to the file's marker area. If the file has none that can be overwritten, creates
    /// one at its end, and enters it in `scene`. Adjusts the times with `clampToRecording`. Returns false if
    /// no marker has changed.
    bool store(VideoLibraryFile& file, FileLayout::SceneBlock& scene);

private:
    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    Map m_markers;
    bool m_hasChanged = false;
    /// Offset of the file's marker area, or 0 if there is none that can be overwritten.
    std::uint64_t m_area = 0;
};
