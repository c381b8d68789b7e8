#pragma once

#include "application/engine/recording_info.h"

#include <QFileInfo>

namespace Ostrel {

// Finds, renames and deletes the files of recordings. A file is either directly in a review directory or in
// folders of its own: <review directory>/<recording>/<format>/<file>. If something fails, the user sees a
// message.

/// The recordings in a review directory that the reader can open, by name. Folders that hold
/// several files are no recordings.
QFileInfoList findRecordingFiles(const QString& reviewDirectory, const FileSink& reader);

/// Gives a recording another name, and the folder that bears the old one. Returns the file's new
/// path; empty when it keeps its name.
QString renameRecordingFile(const QString& path, const QString& reviewDirectory, const QString& newName);

/// Deletes a recording, and its own folders below the review directory once they are empty. The drive may
/// have the room only some seconds later.
bool deleteRecordingFile(const RecordingInfo& recording, const QString& reviewDirectory);

} // namespace Ostrel
