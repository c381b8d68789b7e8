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

    /// Makes the folder of a new recording, named after its start, on a drive that has answered
    /// (`DestinationCheck`). Raises when that can't be made.
    void create(Common::Timestamp startTime);
    /// Takes it away again, unless something lies in it.
    void removeEmpty() const;
    /// Gives the recording and all its files another name. What can't be renamed keeps its name,
    /// with a message to the user.
    void rename(const QString& newName, const QString& extension);

    const QString& path() const { return m_path; }
    /// With which the names of all files begin.
    const QString& name() const { return m_name; }
    /// The one that it was created with.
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
