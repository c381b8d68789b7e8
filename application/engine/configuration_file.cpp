#include "application/engine/configuration_file.h"

#include "application/engine/application.h"
#include "application/engine/blocking_work.h"
#include "application/engine/meta_types.h"
#include "application/engine/status_messages.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSettings>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <thread>
#include <tuple>

#include <sys/stat.h>
#include <unistd.h>

namespace Ostrel {

namespace {

using Values = ConfigurationFile::Values;

/// Calls `visit` with an iterator to each value below `key`. `visit` returns the iterator to continue with.
template <typename Map, typename Visit>
void visitBelow(Map& values, const QString& key, const Visit& visit) {
    const QString start = key + '/';
    for (auto value = values.lowerBound(start); value != values.end() && value.key().startsWith(start);)
        value = visit(value);
}

void apply(const ConfigurationFile::Change& change, Values& values) {
    if (change.value) {
        values[change.key] = *change.value;
        return;
    }
    values.remove(change.key);
    visitBelow(values, change.key, [&](Values::iterator value) { return values.erase(value); });
}

Values read(const QString& path) {
    const QSettings file(path, QSettings::IniFormat);
    Values values;
    for (const QString& key : file.allKeys())
        values[key] = file.value(key);
    return values;
}

/// Identifies the file by its inode, size and modification time, because each save creates a new file. Empty
/// if there is no file that can be read.
using Version = std::optional<std::tuple<ino_t, off_t, time_t, long>>;

Version versionOf(const QString& path) {
    QFile file(path);
    struct stat status;
    if (!QFileInfo(path).isFile() || !file.open(QFile::ReadOnly) || ::fstat(file.handle(), &status) != 0)
        return {};
    return std::tuple(status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

/// Renames a settings file that exists but can't be read, so that its settings aren't lost when the file is
/// replaced.
void keepUnreadable(const QString& path) {
    if (!QFileInfo(path).isFile() || ::access(QFile::encodeName(path), R_OK) == 0)
        return;
    const QString kept = path + ".unreadable";
    if (std::rename(QFile::encodeName(path), QFile::encodeName(kept)) == 0)
        showMessage(Common::Log::Warning, "The settings in \"" + path.toStdString() +
                                              "\" can't be read. They are kept as \"" + kept.toStdString() +
                                              "\".");
}

/// Returns true if the file contains this number of values and ends with a complete line. Qt doesn't report a
/// full drive as an error if at least a part of the file could be written.
bool hasAll(const QString& path, int values) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        return false;
    // Each value is on a line of its own. The other lines are empty or contain a group's name.
    int count = 0;
    QByteArray line = "\n";
    while (!file.atEnd()) {
        line = file.readLine();
        count += line != "\n" && !line.startsWith('[');
    }
    return line.endsWith('\n') && count == values;
}

/// Replaces the settings file. Readers always find either the old file or the complete new one, even after a
/// power failure. Returns the version of the new file, or nothing on failure.
Version replace(const QString& link, const Values& values) {
    // Some users keep the file elsewhere and have only a symbolic link here. In that case, replace the file
    // itself.
    const QString target = QFileInfo(link).canonicalFilePath(), path = target.isEmpty() ? link : target;
    QDir().mkpath(QFileInfo(path).path());
    keepUnreadable(path);
    const QString next = path + ".new";
    int stored;
    {
        // Only this user may read the file, because it contains the settings for the cameras.
        QFile created(next);
        created.open(QFile::WriteOnly);
        created.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
        created.close();
        // `QSettings` also syncs the file to the drive.
        QSettings file(next, QSettings::IniFormat);
        file.clear();
        for (auto value = values.begin(); value != values.end(); ++value)
            file.setValue(value.key(), value.value());
        file.sync();
        if (file.status() != QSettings::NoError)
            return {};
        stored = file.allKeys().size();
    }
    // Read the version before the file is renamed. Afterwards, another computer could already have replaced
    // it.
    const Version version = versionOf(next);
    if (hasAll(next, stored) && std::rename(QFile::encodeName(next), QFile::encodeName(path)) == 0)
        return version;
    QFile::remove(next);
    return {};
}

/// Holds the current settings, including changes that haven't been written yet, and runs the thread that
/// writes them.
class Store {
public:
    static Store& instance() {
        // Never destroyed, because its thread may still be waiting for the drive when the program ends.
        static auto* const store = new Store;
        static const struct End {
            ~End() { store->wait(); }
        } end;
        return *store;
    }

    Values values() {
        const QString path = Application::configurationFilePath();
        const std::lock_guard lock(m_mutex);
        // Read the file as soon as it exists.
        if (const Version found = m_version ? Version() : versionOf(path))
            take(found, read(path));
        return m_values;
    }

    void change(const std::vector<ConfigurationFile::Change>& changes) {
        const QString path = Application::configurationFilePath();
        const std::lock_guard lock(m_mutex);
        m_path = path;
        for (const auto& change : changes)
            apply(change, m_values);
        m_unstored.insert(m_unstored.end(), changes.begin(), changes.end());
        ++m_changed;
        m_wake.notify_all();
    }

    void reload() {
        wait();
        const std::lock_guard lock(m_mutex);
        m_values.clear();
        m_unstored.clear();
        m_version.reset();
    }

    void wait() {
        std::unique_lock lock(m_mutex);
        if (m_stored != m_changed && m_tried == m_changed)
            ++m_changed; // The last attempt has failed, so try again.
        ++m_waiting;
        m_wake.notify_all();
        // At the end of the program, several callers wait, one after the other. Only the first one waits for
        // an unresponsive drive.
        m_isDriveUnresponsive =
            m_isDriveUnresponsive ||
            !m_done.wait_for(lock, driveWakeUpTimeout, [this, last = m_changed] { return m_tried >= last; });
        --m_waiting;
    }

private:
    Store() {
        // Make Qt create its static data for settings files and registered types first. Otherwise, it would
        // be destroyed at the end of the program while this store still needs it.
        registerMetaTypes();
        read(Application::configurationFilePath());
        std::thread([this] { run(); }).detach();
    }

    /// Takes over the values from the file, then applies all changes that haven't been written yet. Called
    /// with `m_mutex` locked.
    void take(const Version& version, const Values& stored) {
        m_version = version;
        m_values = stored;
        for (const auto& change : m_unstored)
            apply(change, m_values);
    }

    void run() {
        bool hasFailed = false;
        std::unique_lock lock(m_mutex);
        while (true) {
            m_wake.wait(lock, [this] { return m_tried != m_changed; });
            // Wait for more changes before writing, because turning a mouse wheel makes many small ones.
            // Don't wait if a caller is waiting for them.
            m_wake.wait_for(lock, std::chrono::milliseconds(200), [this] { return m_waiting > 0; });
            const QString path = m_path;
            const Version known = m_version;
            lock.unlock();
            // Another computer that uses the same home folder may have changed the file.
            const Version found = versionOf(path);
            const Values others = found && found != known ? read(path) : Values();
            lock.lock();
            if (found && found != known)
                take(found, others);
            const std::uint64_t last = m_changed;
            const auto count = std::ptrdiff_t(m_unstored.size());
            const Values values = m_values;
            lock.unlock();
            const Version stored = replace(path, values);
            const bool isStored = stored.has_value();
            if (!isStored && !hasFailed)
                showMessage(Common::Log::Error,
                            "The settings could not be saved to \"" + path.toStdString() +
                                "\". Make sure that the file can be written and that there is space left.");
            hasFailed = !isStored;
            lock.lock();
            m_tried = last;
            m_isDriveUnresponsive = false;
            if (isStored) {
                m_stored = last;
                m_version = stored;
                m_unstored.erase(m_unstored.begin(), m_unstored.begin() + count);
            }
            m_done.notify_all();
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::condition_variable m_done;
    // Protected by `m_mutex`
    QString m_path;
    Values m_values;
    /// Version of the file that was last read or written.
    Version m_version;
    std::vector<ConfigurationFile::Change> m_unstored;
    // Numbers of all changes, of those that the thread has tried to write, and of those that are on the
    // drive.
    std::uint64_t m_changed = 0;
    std::uint64_t m_tried = 0;
    std::uint64_t m_stored = 0;
    int m_waiting = 0;
    /// `wait` has timed out, and the thread is still waiting for the drive.
    bool m_isDriveUnresponsive = false;
};

} // namespace

ConfigurationFile::ConfigurationFile(const QString& group)
    : m_group(group.isEmpty() ? group : group + '/'), m_values(Store::instance().values()) {}

ConfigurationFile::~ConfigurationFile() {
    if (!m_changes.empty())
        Store::instance().change(m_changes);
}

QVariant ConfigurationFile::value(const QString& key, const QVariant& otherwise) const {
    return m_values.value(m_group + key, otherwise);
}

bool ConfigurationFile::contains(const QString& key) const {
    return m_values.contains(m_group + key);
}

void ConfigurationFile::setValue(const QString& key, const QVariant& value) {
    change({m_group + key, value});
}

void ConfigurationFile::remove(const QString& key) {
    change({key.isEmpty() ? m_group.chopped(1) : m_group + key, std::nullopt});
}

void ConfigurationFile::change(Change change) {
    apply(change, m_values);
    m_changes.push_back(std::move(change));
}

ConfigurationFile::Values ConfigurationFile::values(const QString& key) const {
    Values found;
    visitBelow(m_values, m_group + key, [&](Values::const_iterator value) {
        found[value.key().mid(m_group.size() + key.size() + 1)] = value.value();
        return ++value;
    });
    return found;
}

QVector<ConfigurationFile::Values> ConfigurationFile::list(const QString& name) const {
    QVector<Values> groups;
    // A damaged file may contain a huge size, and the program would never finish starting.
    const int size = std::min(value(name + "/size").toInt(), m_values.size());
    for (int number = 1; number <= size; ++number)
        groups += values(name + '/' + QString::number(number));
    return groups;
}

void ConfigurationFile::setList(const QString& name, const QVector<Values>& groups) {
    remove(name);
    setValue(name + "/size", groups.size());
    for (int i = 0; i < groups.size(); ++i)
        for (auto value = groups[i].begin(); value != groups[i].end(); ++value)
            setValue(name + '/' + QString::number(i + 1) + '/' + value.key(), value.value());
}

void ConfigurationFile::waitUntilStored() {
    Store::instance().wait();
}

void ConfigurationFile::reload() {
    Store::instance().reload();
}

} // namespace Ostrel
