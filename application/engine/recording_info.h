#pragma once

#include "application/engine/hosting/camera_services.h"
#include "interfaces/export_filter.h"

#include <boost/shared_ptr.hpp>

#include <QMetaType>
#include <QString>

#include <map>
#include <set>

namespace Ostrel {

class FileSink;

/// Identifies a recording in the `RecordingsManager`: its file name up to the first dot. Empty: no recording.
using RecordingKey = QString;
using RecordingKeySet = std::set<RecordingKey>;
inline constexpr char MEMORY_RECORDING_KEY[] = "MEMORY_RECORDING_KEY";

// During a review, each stream of the recording is also a camera.

inline CameraKey reviewCameraKey(const Lumetra::ExportFilter::CameraData& stream) {
    return CameraKey(stream.stream) + 1;
}
/// Returns the index of the camera's stream in `RecordingInfo::cameraData`.
inline std::size_t streamOfReviewCamera(CameraKey camera) {
    return std::size_t(camera) - 1;
}

/// Describes a recording's file that a search has found.
struct FileInfo {
    QString name;
    Common::Timestamp start;
    Common::Timestamp stop;
    /// In bytes.
    std::int64_t size = 0;
    RecordingKey key;
    /// Absolute path; empty for a recording in memory.
    QString path;
};

/// A recording that can be reviewed. Owned by the `RecordingsManager`, which changes it on the main thread.
/// Other code may hold a pointer to it after it was removed from the list.
struct RecordingInfo {
    /// Times of the first and the last frame of all streams; 0 until the recording was first opened.
    Common::Timestamp start;
    Common::Timestamp stop;
    QString name;
    QString path;
    std::int64_t size = 0;
    /// Empty until the recording was first opened.
    Lumetra::ExportFilter::CameraDataList cameraData;
    boost::shared_ptr<FileSink> reader;
    std::map<Common::Timestamp, QString> events;
    /// Index of the review directory that contains the recording; -1: none.
    int directoryIndex = -1;

    RecordingInfo() = default;
    explicit RecordingInfo(const FileInfo& file)
        : start(file.start), stop(file.stop), name(file.name), path(file.path), size(file.size) {}
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::RecordingKeySet)
