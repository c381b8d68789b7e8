#include "application/engine/library/recording_files.h"

#include "application/engine/file_error_text.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/status_messages.h"
#include "common/system/run_in_background.h"
#include "interfaces/native_format.h"

#include <QDir>

#include <memory>
#include <thread>
#include <vector>

namespace Ostrel {

namespace {

constexpr int maxFolderDepth = 3;

QFileInfoList find(const QDir& folder, const FileSink& reader, const QString& extension, int depth) {
    const QDir::Filters alsoFolders =
        depth < maxFolderDepth ? QDir::Dirs | QDir::NoDotAndDotDot : QDir::Files;
    QFileInfoList files, inner;
    // Get files and folders with one request, because each request to a network drive takes time.
    for (const QFileInfo& entry : folder.entryInfoList(QDir::Files | alsoFolders, QDir::Name))
        if (entry.isDir())
            inner += entry;
        else if (entry.fileName().endsWith(extension, Qt::CaseInsensitive))
            files += entry;
    for (const QFileInfo& entry : inner)
        files += find(QDir(entry.absoluteFilePath()), reader, extension, depth + 1);
    const bool isRecording =
        depth == 1 || depth == maxFolderDepth || files.size() <= 1 || reader.oneFramePerFile();
    return isRecording ? files : QFileInfoList();
}

void warn(const QString& message) {
    showMessage(Common::Log::Warning, message.toStdString(), renameTopic);
}

/// Returns the folders below the review directory that were created for this recording, starting with the
/// inner one: the folder of its format, and the folder with its name. They are recognized by their names. All
/// other folders belong to the user.
std::vector<QDir> ownFolders(const QFileInfo& file, const QString& name, const QString& reviewDirectory) {
    std::vector<QDir> folders;
    QDir folder = file.absoluteDir();
    for (const QString& own : {QString(ExportFilterManager::nativeFormatName()), name}) {
        const bool isBelow = reviewDirectory.isEmpty() ||
                             folder.absolutePath().startsWith(QDir(reviewDirectory).absolutePath() + '/');
        if (folder.dirName() != own || !isBelow)
            continue;
        folders.push_back(folder);
        folder.cdUp();
    }
    return folders;
}

void removeEmpty(const std::vector<QDir>& folders) {
    for (const QDir& folder : folders)
        QDir().rmdir(folder.absolutePath());
}

} // namespace

QFileInfoList findRecordingFiles(const QString& reviewDirectory, const FileSink& reader) {
    return find(QDir(reviewDirectory), reader, reader.fileNamePattern().mid(1), 1);
}

QString renameRecordingFile(const QString& path, const QString& reviewDirectory, const QString& newName) {
    const QFileInfo old(path);
    const std::vector<QDir> folders = ownFolders(old, old.baseName(), reviewDirectory);
    const QFileInfo renamed(old.absoluteDir(), newName + '.' + old.suffix());
    QFile file(path);
    if (!file.rename(renamed.absoluteFilePath())) {
        warn("Failed to name file \"" + old.fileName() + "\". " + CommonQt::fileErrorText(file.error()));
        return {};
    }
    for (const char* const extension : Lumetra::companionExtensions)
        QFile::rename(path + extension, renamed.absoluteFilePath() + extension);
    if (folders.empty() || folders.back().dirName() != old.baseName())
        return renamed.absoluteFilePath();

    const QString oldFolder = folders.back().absolutePath();
    const QString newFolder = QFileInfo(oldFolder).path() + '/' + newName;
    if (QDir().rename(oldFolder, newFolder))
        return newFolder + renamed.absoluteFilePath().mid(oldFolder.size());
    warn("Failed to rename directory. \"" + oldFolder +
         "\". Please ensure the directory is not open when attempting to rename.");
    return renamed.absoluteFilePath();
}

bool deleteRecordingFile(const RecordingInfo& recording, const QString& reviewDirectory) {
    // It can take a drive several seconds to delete a large file, but it doesn't start before the file is
    // closed. So keep the file open, and close it in the background.
    const auto openHandle = std::make_shared<QFile>(recording.path);
    openHandle->open(QFile::ReadOnly);
    QFile file(recording.path);
    bool isRemoved = file.remove();
    if (!isRemoved) {
        // Some network drives don't delete open files, and consider a file open for a moment after it was
        // closed.
        openHandle->close();
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        isRemoved = file.remove();
    }
    if (!isRemoved) {
        showMessage(Common::Log::Error, "Failed to delete file \"" +
                                            QFileInfo(recording.path).fileName().toStdString() + "\". " +
                                            CommonQt::fileErrorText(file.error()).toStdString());
        return false;
    }
    for (const char* const extension : Lumetra::companionExtensions)
        QFile::remove(recording.path + extension);
    const std::vector<QDir> folders = ownFolders(QFileInfo(recording.path), recording.name, reviewDirectory);
    removeEmpty(folders);
    Common::runInBackground([openHandle, folders] {
        openHandle->close();
        // A network drive may have kept the file until now, so try to remove the folders again.
        removeEmpty(folders);
    });
    return true;
}

} // namespace Ostrel
