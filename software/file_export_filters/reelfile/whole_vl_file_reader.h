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

    /// Opens the recording. Returns false if it is being written. Throws if it isn't a recording, or if none
    /// of its frames can be found. If only a part of it is damaged, opens the rest; see `warning`.
    ///
    /// A recording that was never closed is finished first. If this isn't possible, or if another computer
    /// may still be writing the file, the recording is opened anyway.
    bool open();
    /// Ends `open` from another thread. The frames found until then are stored for the next time.
    void cancelOpening() { m_file.cancelReading(); }
    bool isCanceled() const { return m_file.isCanceled(); }
    /// Returns what the user should know about the opened recording, or an empty string.
    const std::string& warning() const { return m_warning; }
    /// Writes changed event markers into the file.
    void storeMarkers();

    /// Returns nothing if there is no such frame.
    std::optional<FrameLookup::Frame> findFrameByNumber(std::uint32_t stream, std::uint64_t number);
    std::optional<FrameLookup::Frame> findFrameByTime(std::uint32_t stream, std::uint64_t time);
    /// If `number` is `allOnes`, returns the frame after the last one read.
    Common::FrameHandle readFrame(std::uint32_t stream, std::uint64_t number);

    CameraDataList cameraData();
    /// Stores a changed description of a stream. Returns false if the file can't store it.
    bool updateCameraData(const CameraData& camera);

    /// Returns null if the file can't be changed.
    EventMarkers* changeableMarkers() { return m_isChangeable ? &m_markers : nullptr; }
    EventMarkers::Map eventMarkers() const { return m_markers.all(); }

private:
    struct Stream {
        FileLayout::StreamEntry entry;
        /// Null if the stream's frames can't be used.
        Common::DataTypeHandle dataType;
        /// Memory needed for a complete image, in bytes. 0 if the frames are compressed, or if the file is
        /// too small for such an image.
        std::uint32_t imageSize = 0;
        std::uint64_t lastFrameRead = 0;
    };

    void load(const FileLayout::VLFileHeader& header);
    /// `isFinal` is true if nothing is writing the recording any more.
    void finishAndLoad(std::uint32_t streamCount, bool isFinal);
    /// Loads a damaged recording, using only its frames. Returns false if there are fewer than `minFrames`.
    bool loadWholeFrames(std::uint32_t streamCount, std::uint64_t minFrames);
    void use(RecordingStructure& structure);
    std::uint64_t frameCount() const;
    void recoverMarkers();
    void addStream(const FileLayout::StreamEntry& entry);
    /// Sets the data type that the stream's entry describes.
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
    // Protected by `m_mutex`.
    std::vector<Stream> m_streams;
    FrameLookup m_lookup;
};
