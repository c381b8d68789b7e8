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

/// Names a recording in the registry: its file's name up to the first dot. Empty: none.
using RecordingKey = QString;
using RecordingKeySet = std::set<RecordingKey>;
inline constexpr char MEMORY_RECORDING_KEY[] = "MEMORY_RECORDING_KEY";

// Under review each stream is a camera, too.

inline CameraKey reviewCameraKey(const Lumetra::ExportFilter::CameraData& stream) {
    return CameraKey(stream.stream) + 1;
}
/// The camera's place in `RecordingInfo::cameraData`.
inline std::size_t streamOfReviewCamera(CameraKey camera) {
    return std::size_t(camera) - 1;
}

/// A recording as the search for files finds it.
struct FileInfo {
    QString name;
    Common::Timestamp start;
    Common::Timestamp stop;
    /// In bytes.
    std::int64_t size = 0;
    RecordingKey key;
    /// Absolute; empty for a recording in memory.
    QString path;
};

/// A recording that can be reviewed. The registry owns it in the main thread; who holds one
/// keeps it beyond its place there.
struct RecordingInfo {
    /// Of the first and the last frame of all streams; 0 until the recording was read once.
    Common::Timestamp start;
    Common::Timestamp stop;
    QString name;
    QString path;
    std::int64_t size = 0;
    /// Empty until the recording was read once.
    Lumetra::ExportFilter::CameraDataList cameraData;
    boost::shared_ptr<FileSink> reader;
    std::map<Common::Timestamp, QString> events;
    /// The review directory that it lies in; -1: none.
    int directoryIndex = -1;

    RecordingInfo() = default;
    explicit RecordingInfo(const FileInfo& file)
        : start(file.start), stop(file.stop), name(file.name), path(file.path), size(file.size) {}
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::RecordingKeySet)
