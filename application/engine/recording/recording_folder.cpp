/*
 * Makes the folder of a recording in one format, and later renames it together with its files.
 * `create` has to come first, since it sets the path and name that the other methods work on.
 * Objects for other formats may share the parent folder, so each one accepts that another has
 * already made or renamed it. `m_path` follows the folder at once, while `m_name` changes only
 * after all files have been renamed.
 */
#include "application/engine/recording/recording_folder.h"

#include "application/engine/file_error_text.h"
#include "application/engine/file_names.h"
#include "application/engine/status_messages.h"
#include "common/system/raise.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

namespace Ostrel {

namespace {

QString nameAfter(Common::Timestamp startTime) {
    QString time = startTime.toLocalString(0).c_str();
    return "Recording_" + time.replace(' ', '_').replace(':', '_');
}

} // namespace

RecordingFolder::RecordingFolder(const QString& destination, const QString& format)
    : m_destination(destination), m_format(format) {}

void RecordingFolder::create(Common::Timestamp startTime) {
    const QString base = nameAfter(startTime);
    m_name = base;
    // Another recording may have started in the same second.
    for (int number = 2;; ++number) {
        const QDir recording(m_destination + '/' + m_name);
        m_path = recording.filePath(m_format);
        // `mkpath` also succeeds if the folder exists, which lets several formats share it.
        // `mkdir` fails in that case, so a second recording in the same format moves on to a new
        // name.
        if (QDir().mkpath(recording.path()) && recording.mkdir(m_format))
            break;
        // Only a name that is taken is worth another attempt. On a drive that can't be written to,
        // the loop would otherwise never end.
        if (!QFileInfo::exists(m_path))
            Common::raise(Common::text("The folder \"", m_path.toStdString(), "\" can't be made."));
        // The number is added to `base`, so the names end in "_2" and "_3", not in "_2_3".
        m_name = base + '_' + QString::number(number);
    }
    m_defaultName = m_name;
}

void RecordingFolder::removeEmpty() const {
    // `rmdir` removes only empty folders. The shared parent therefore stays until the last
    // format's folder is gone.
    if (QDir().rmdir(m_path))
        QDir().rmdir(QFileInfo(m_path).path());
}

void RecordingFolder::rename(const QString& newName, const QString& extension) {
    const QString name = toFileName(newName);
    // The folder comes first, because `renameFiles` looks for the files in the updated `m_path`.
    if (name != m_name && renameFolder(name) && renameFiles(name, extension))
        m_name = name;
}

bool RecordingFolder::renameFolder(const QString& newName) {
    const QString newPath = m_destination + '/' + newName + '/' + m_format;
    // This is the case if an earlier attempt renamed the folder but not all of its files.
    if (m_path == newPath)
        return true;
    // This must precede the check for a taken name, as a folder renamed by another format would
    // look taken.
    if (!QFileInfo::exists(m_path)) {
        // Another format of the recording may already have renamed the folder.
        if (QFileInfo::exists(newPath))
            m_path = newPath;
        return true;
    }
    const QString oldFolder = QFileInfo(m_path).path();
    const QString newFolder = m_destination + '/' + newName;
    const bool isTaken = QFileInfo::exists(newFolder);
    QFile folder(oldFolder);
    // If the name is taken, `rename` isn't called and `error` says nothing, hence the separate
    // text below.
    if (isTaken || !folder.rename(newFolder)) {
        showMessage(Common::Log::Warning,
                    Common::text("Failed to name the file/folder at \"", oldFolder.toStdString(),
                                 "\". The default file/folder names will be used. ",
                                 isTaken ? "There is already a folder with that name."
                                         : CommonQt::fileErrorText(folder.error()).toStdString()));
        return false;
    }
    m_path = newPath;
    return true;
}

bool RecordingFolder::renameFiles(const QString& newName, const QString& extension) const {
    const QDir folder(m_path);
    bool allRenamed = true;
    for (const QString& oldName : folder.entryList(QDir::Files | QDir::Hidden)) {
        if (!oldName.startsWith(m_name))
            continue;
        // The user may have typed the extension as a part of the previous name. One file then has exactly
        // this name, so treat the extension as its ending.
        QString ending = oldName.mid(m_name.size());
        if (ending.isEmpty())
            ending = extension;
        // With the extension ".avi", "Run_1.avi" becomes "Test_1.avi" if "Run" is renamed to
        // "Test". If the new name is "Test.avi", "Run.avi" becomes "Test.avi" and not
        // "Test.avi.avi".
        const bool hasEnding = ending == extension && newName.endsWith(extension);
        QFile file(folder.filePath(oldName));
        if (file.rename(folder.filePath(hasEnding ? newName : newName + ending)))
            continue;
        allRenamed = false;
        showMessage(Common::Log::Warning,
                    Common::text("Failed to name file \"", folder.filePath(oldName).toStdString(),
                                 "\". The default file name will be used. ",
                                 CommonQt::fileErrorText(file.error()).toStdString()));
    }
    return allRenamed;
}

} // namespace Ostrel
