#pragma once

#include <QMap>
#include <QStringList>
#include <QVariant>
#include <QVector>

#include <optional>
#include <vector>

namespace Ostrel {

/// A visit to the configuration file, or to one group in it. It sees what was stored last, by
/// whomever. What it changes is there for all others when the visit ends, and reaches the drive
/// a moment later, on a thread of its own: nobody waits for the drive. The file is read as soon as
/// it is there, for a home folder may be away for a moment, and again before a change is stored if
/// another computer has written it meanwhile. For all threads; when storing fails, the user is told
/// once.
class ConfigurationFile {
public:
    explicit ConfigurationFile(const QString& group = {});
    ~ConfigurationFile();
    ConfigurationFile(const ConfigurationFile&) = delete;
    ConfigurationFile& operator=(const ConfigurationFile&) = delete;

    QVariant value(const QString& key, const QVariant& otherwise = {}) const;
    bool contains(const QString& key) const;
    void setValue(const QString& key, const QVariant& value);
    /// With all that lies below it; the empty key stands for the whole group.
    void remove(const QString& key);

    using Values = QMap<QString, QVariant>;
    /// All that lies below a key.
    Values values(const QString& key) const;

    /// Groups that are numbered from 1.
    QVector<Values> list(const QString& name) const;
    void setList(const QString& name, const QVector<Values>& groups);

    /// Returns when all that has changed is on the drive, or couldn't be stored.
    static void waitUntilStored();
    /// For the start of a program: waits until all changes are stored, then reads the file again at the next
    /// access. Changes that couldn't be stored are lost.
    static void reload();

    struct Change {
        QString key;
        /// None: removed.
        std::optional<QVariant> value;
    };

private:
    void change(Change change);

    /// Empty, or with a slash at its end.
    const QString m_group;
    Values m_values;
    std::vector<Change> m_changes;
};

} // namespace Ostrel
