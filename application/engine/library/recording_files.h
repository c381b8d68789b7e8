#pragma once

#include "application/engine/recording_info.h"

#include <QFileInfo>

namespace Ostrel {

// Finds, renames and deletes the files of recordings. A file is either directly in a review directory or in
// folders of its own: <review directory>/<recording>/<format>/<file>. If something fails, the user sees a
// message.

/// Returns the recordings in a review directory that `reader` can open, sorted by name. Folders that contain
/// several files aren't recordings.
QFileInfoList findRecordingFiles(const QString& reviewDirectory, const FileSink& reader);

/// Renames a recording, and the folder that has the same name. Returns the new path of the file, or an empty
/// string if it keeps its name.
QString renameRecordingFile(const QString& path, const QString& reviewDirectory, const QString& newName);

/// Deletes a recording, and also its own folders below the review directory if they are empty afterwards. It
/// may take the drive some seconds to free the space.
bool deleteRecordingFile(const RecordingInfo& recording, const QString& reviewDirectory);

} // namespace Ostrel
