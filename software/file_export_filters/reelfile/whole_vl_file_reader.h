#pragma once

#include "interfaces/export_filter.h"
#include "software/file_export_filters/reelfile/event_markers.h"
#include "software/file_export_filters/reelfile/frame_lookup.h"
#include "software/file_export_filters/reelfile/recording_structure.h"
#include "software/file_export_filters/reelfile/video_library_file.h"

#include <memory>
#include <mutex>
#include <vector>

/// A recording that is open for review. Thread-safe.
///
/// If a recording was never closed, because the program crashed or the drive failed, its next reader finishes
/// it: it finds the complete frames and writes the missing index. But other computers may not see the lock of
/// a file that is still being written. So the file's header names the computer that writes it, and all others
/// leave the file as it is until it hasn't changed for an hour.
class WholeVLFileReader {
public:
    using CameraData = Lumetra::ExportFilter::CameraData;
    using CameraDataHandle = Lumetra::ExportFilter::CameraDataHandle;
    using CameraDataList = Lumetra::ExportFilter::CameraDataList;

    explicit WholeVLFileReader(const QString& path) : m_file(path), m_lookup(m_file) {}

    /// False while somebody writes the file; raises when it is no recording or a damaged one.
    /// One that was never closed is finished first. Where that can't be, or another computer may still write
    /// it, it opens all the same.
    bool open();
    /// Ends that from another thread. What it has found by then is kept for the next time.
    void cancelOpening() { m_file.cancelReading(); }
    bool isCanceled() const { return m_file.isCanceled(); }
    /// What the user should know about the opened recording, or nothing.
    const std::string& warning() const { return m_warning; }
    /// Writes changed event markers into the file.
    void storeMarkers();

    /// Nothing when there is no such frame.
    std::optional<FrameLookup::Frame> findFrameByNumber(std::uint32_t stream, std::uint64_t number);
    std::optional<FrameLookup::Frame> findFrameByTime(std::uint32_t stream, std::uint64_t time);
    /// `allOnes` stands for the frame after the one that was read last.
    Common::FrameHandle readFrame(std::uint32_t stream, std::uint64_t number);

    CameraDataList cameraData();
    /// Stores a changed description of a stream; false when the file can't take it.
    bool updateCameraData(const CameraData& camera);

    /// Null when the file may only be read.
    EventMarkers* changeableMarkers() { return m_isChangeable ? &m_markers : nullptr; }
    EventMarkers::Map eventMarkers() const { return m_markers.all(); }

private:
    struct Stream {
        FileLayout::StreamEntry entry;
        /// Empty when its frames can't be used.
        Common::DataTypeHandle dataType;
        /// What a whole image takes in memory; 0 when it is compressed.
        std::uint32_t imageSize = 0;
        std::uint64_t lastFrameRead = 0;
    };

    void load(const FileLayout::VLFileHeader& header);
    /// `isFinal`: nobody writes it any more.
    void finishAndLoad(std::uint32_t streamCount, bool isFinal);
    /// Takes a damaged recording from its frames alone. False when there are fewer than so many.
    bool loadWholeFrames(std::uint32_t streamCount, std::uint64_t minFrames);
    void use(RecordingStructure& structure);
    std::uint64_t frameCount() const;
    void recoverMarkers();
    void addStream(const FileLayout::StreamEntry& entry);
    /// Takes the data type from the stream's entry.
    void setDataType(Stream& stream) const;
    Stream* find(std::uint32_t stream);
    [[noreturn]] void raiseDamaged(const char* reason) const;

    VideoLibraryFile m_file;
    std::string m_warning;
    bool m_isChangeable = false;
    std::vector<RecordingStructure::Stream> m_descriptions;
    const std::unique_ptr<FileLayout::SceneBlock> m_scene = std::make_unique<FileLayout::SceneBlock>();
    EventMarkers m_markers;

    std::mutex m_mutex;
    // Guarded by the mutex.
    std::vector<Stream> m_streams;
    FrameLookup m_lookup;
};
