#pragma once

#include <QMap>
#include <QStringList>
#include <QVariant>
#include <QVector>

#include <optional>
#include <vector>

namespace Ostrel {

/// Reads and changes the program's configuration file, or one group in it. Any thread may create an object.
///
/// An object sees all changes that were made before it was created, even if they haven't been written to the
/// file yet. Its own changes take effect for others when it is destroyed. A background thread then writes
/// them to the file, so callers never wait for the drive, which may be busy with a recording. If writing
/// fails, an error is shown once.
///
/// The file may be missing at first, for example if the home folder isn't available for a moment, so it is
/// read as soon as it exists. If another computer has changed the file, it is read again before changes are
/// written.
class ConfigurationFile {
public:
    explicit ConfigurationFile(const QString& group = {});
    ~ConfigurationFile();
    ConfigurationFile(const ConfigurationFile&) = delete;
    ConfigurationFile& operator=(const ConfigurationFile&) = delete;

    QVariant value(const QString& key, const QVariant& otherwise = {}) const;
    bool contains(const QString& key) const;
    void setValue(const QString& key, const QVariant& value);
    /// Removes a key and everything below it. An empty key removes the whole group.
    void remove(const QString& key);

    using Values = QMap<QString, QVariant>;
    /// Returns all values below `key`, by their keys relative to it.
    Values values(const QString& key) const;

    /// Reads and writes a list of groups, which are numbered from 1 in the file.
    QVector<Values> list(const QString& name) const;
    void setList(const QString& name, const QVector<Values>& groups);

    /// Waits until all changes are on the drive or writing them has failed, but no longer than
    /// `driveWakeUpTimeout`. Use this only at the end of the program and in tests that read the file.
    static void waitUntilStored();
    /// For the start of a program: waits until all changes are stored, then reads the file again at the next
    /// access. Changes that couldn't be stored are lost.
    static void reload();

    struct Change {
        QString key;
        /// Empty if the key is removed.
        std::optional<QVariant> value;
    };

private:
    void change(Change change);

    /// Prefix of all keys: empty, or a group's name with a slash at the end.
    const QString m_group;
    Values m_values;
    std::vector<Change> m_changes;
};

} // namespace Ostrel
