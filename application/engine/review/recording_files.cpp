/*
 * Finds, renames and deletes recording files together with their companion files and surrounding
 * folders. The search descends from the review directory, while renaming and deleting start at the
 * file and then turn to the folders above it. A failure with the main file is announced and ends
 * the operation; one with a companion is ignored.
 */
#include "application/engine/review/recording_files.h"

#include "application/engine/announce.h"
#include "application/engine/file_error_text.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/operations/file_sink.h"
#include "interfaces/native_format.h"

#include <QDir>

namespace Ostrel {

namespace {

constexpr int deepestFolder = 3;

QFileInfoList find(const QDir& folder, const FileSink& reader, int depth) {
    QFileInfoList files = folder.entryInfoList({reader.fileNamePattern()}, QDir::Files, QDir::Name);
    // The review directory has depth 1, so the search ends two levels below it. The caller at
    // depth 2 judges these files.
    if (depth == deepestFolder)
        return files;
    for (const QFileInfo& inner : folder.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
        files += find(QDir(inner.absoluteFilePath()), reader, depth + 1);
    // Below the review directory, a folder is judged together with its subfolders: two files in
    // all drop both, unless the reader stores one frame per file.
    const bool isRecording = depth == 1 || files.size() <= 1 || reader.oneFramePerFile();
    return isRecording ? files : QFileInfoList();
}

void warn(const QString& message) {
    announce(Common::Log::Warning, message.toStdString());
}

/// Renames the folder right below the review directory. Returns where the file is then.
QString renameOwnFolder(const QFileInfo& file, const QDir& reviewDirectory, const QString& newName) {
    QStringList parts = reviewDirectory.relativeFilePath(file.absoluteFilePath()).split('/');
    const QString folder = parts.first();
    if (folder != newName && !QDir(reviewDirectory).rename(folder, newName)) {
        warn("Failed to rename directory. \"" + reviewDirectory.filePath(folder) +
             "\". Please ensure the directory is not open when attempting to rename.");
        // The file already has its new name, only its folder keeps the old one.
        return file.absoluteFilePath();
    }
    // With the new name `b`, `a/x/b.raw` becomes `b/x/b.raw`.
    parts.first() = newName;
    return reviewDirectory.absoluteFilePath(parts.join('/'));
}

} // namespace

QFileInfoList findRecordingFiles(const QString& reviewDirectory, const FileSink& reader) {
    return find(QDir(reviewDirectory), reader, 1);
}

QString renameRecordingFile(const QString& path, const QString& reviewDirectory, const QString& newName) {
    const QFileInfo old(path);
    const QFileInfo renamed(old.absoluteDir(), newName + '.' + old.suffix());
    QFile file(path);
    if (!file.rename(renamed.absoluteFilePath())) {
        warn("Failed to name file \"" + old.fileName() + "\". " + CommonQt::fileErrorText(file.error()));
        return {};
    }
    for (const char* const extension : Lumetra::companionExtensions)
        QFile::rename(path + extension, renamed.absoluteFilePath() + extension);
    const QDir directory(QDir::cleanPath(reviewDirectory));
    // The slash keeps `/rev2` from passing as a folder below `/rev`. It also excludes a file
    // directly in the review directory, which has no folder of its own to rename.
    const bool isBelow =
        !reviewDirectory.isEmpty() && renamed.absolutePath().startsWith(directory.absolutePath() + '/');
    return isBelow ? renameOwnFolder(renamed, directory, newName) : renamed.absoluteFilePath();
}

bool deleteRecordingFile(const RecordingInfo& recording, const QString& reviewDirectory) {
    QFile file(recording.path);
    if (!file.remove()) {
        announce(Common::Log::Error, "Failed to delete file \"" +
                                         QFileInfo(recording.path).fileName().toStdString() + "\". " +
                                         CommonQt::fileErrorText(file.error()).toStdString());
        return false;
    }
    for (const char* const extension : Lumetra::companionExtensions)
        QFile::remove(recording.path + extension);
    // That of the format, and that of the recording. The rest of it keeps them.
    QDir folder = QFileInfo(recording.path).absoluteDir();
    for (int level = 0; level < 2 && folder != QDir(reviewDirectory); ++level) {
        const QString name = folder.dirName();
        // The name is taken before `cdUp`, because `rmdir` removes the folder from its parent. A
        // folder with any other name ends the climb.
        if (!folder.cdUp() || (name != ExportFilterManager::nativeFormatName() && name != recording.name))
            break;
        folder.rmdir(name);
    }
    return true;
}

} // namespace Ostrel
