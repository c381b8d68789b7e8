#pragma once

#include "common/system/timestamp.h"

#include <QString>

namespace Ostrel {

/// Creates and names the folder for one recording in one format, `<destination>/<recording>/<format>`. The
/// recording is named after its start time, as in "Recording_2024-05-01_13_45_10", until the user gives it
/// another name. Its formats share the folder `<recording>`, unless they have different destinations.
class RecordingFolder {
public:
    RecordingFolder(const QString& destination, const QString& format);

    /// Creates the folder for a new recording, named after its start time. Throws on failure. Before that,
    /// the drive must have passed a `DestinationCheck`.
    void create(Common::Timestamp startTime);
    /// Removes the folder again, unless there is something in it.
    void removeEmpty() const;
    /// Renames the recording and all its files. If something can't be renamed, it keeps its name, and a
    /// message is shown.
    void rename(const QString& newName, const QString& extension);

    const QString& path() const { return m_path; }
    /// The names of all files start with this name.
    const QString& name() const { return m_name; }
    /// The name that the recording was created with.
    const QString& defaultName() const { return m_defaultName; }

private:
    bool renameFolder(const QString& newName);
    bool renameFiles(const QString& newName, const QString& extension) const;

    const QString m_destination;
    const QString m_format;
    QString m_path;
    QString m_name;
    QString m_defaultName;
};

} // namespace Ostrel
