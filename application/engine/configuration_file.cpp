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

/// Calls `visit` with the place of each value below the key, and goes on where it returns.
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

/// Each store makes a new file. None: there is none that can be read.
using Version = std::optional<std::tuple<ino_t, off_t, time_t, long>>;

Version versionOf(const QString& path) {
    QFile file(path);
    struct stat status;
    if (!QFileInfo(path).isFile() || !file.open(QFile::ReadOnly) || ::fstat(file.handle(), &status) != 0)
        return {};
    return std::tuple(status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

/// One that can't be read may hold what nobody here knows of.
void keepUnreadable(const QString& path) {
    if (!QFileInfo(path).isFile() || ::access(QFile::encodeName(path), R_OK) == 0)
        return;
    const QString kept = path + ".unreadable";
    if (std::rename(QFile::encodeName(path), QFile::encodeName(kept)) == 0)
        showMessage(Common::Log::Warning, "The settings in \"" + path.toStdString() +
                                              "\" can't be read. They are kept as \"" + kept.toStdString() +
                                              "\".");
}

/// Of a full drive Qt notices no more than that it takes nothing at all.
bool hasAll(const QString& path, int values) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        return false;
    // A value has a line of its own, among those of the groups' names.
    int count = 0;
    QByteArray line = "\n";
    while (!file.atEnd()) {
        line = file.readLine();
        count += line != "\n" && !line.startsWith('[');
    }
    return line.endsWith('\n') && count == values;
}

/// Whoever reads the file, after a power cut too, finds the old one or the new one. None: it has failed.
Version replace(const QString& link, const Values& values) {
    // Some keep the file elsewhere, and only a link to it here.
    const QString target = QFileInfo(link).canonicalFilePath(), path = target.isEmpty() ? link : target;
    QDir().mkpath(QFileInfo(path).path());
    keepUnreadable(path);
    const QString next = path + ".new";
    int stored;
    {
        // What cameras were set up with is nobody else's business.
        QFile created(next);
        created.open(QFile::WriteOnly);
        created.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
        created.close();
        // Syncs what it has written.
        QSettings file(next, QSettings::IniFormat);
        file.clear();
        for (auto value = values.begin(); value != values.end(); ++value)
            file.setValue(value.key(), value.value());
        file.sync();
        if (file.status() != QSettings::NoError)
            return {};
        stored = file.allKeys().size();
    }
    // Before another computer can put its own there.
    const Version version = versionOf(next);
    if (hasAll(next, stored) && std::rename(QFile::encodeName(next), QFile::encodeName(path)) == 0)
        return version;
    QFile::remove(next);
    return {};
}

/// What the file holds, or will in a moment, and the thread that writes it.
class Store {
public:
    static Store& instance() {
        // Never destroyed: its thread may still wait for the drive when the program ends.
        static auto* const store = new Store;
        static const struct End {
            ~End() { store->wait(); }
        } end;
        return *store;
    }

    Values values() {
        const QString path = Application::configurationFilePath();
        const std::lock_guard lock(m_mutex);
        // As soon as it is there.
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
            ++m_changed; // It has failed: once more.
        ++m_waiting;
        m_wake.notify_all();
        // At the program's end several wait, one after the other.
        m_isDriveUnresponsive =
            m_isDriveUnresponsive ||
            !m_done.wait_for(lock, driveWakeUpTimeout, [this, last = m_changed] { return m_tried >= last; });
        --m_waiting;
    }

private:
    Store() {
        // What Qt keeps of such files and of their values' types must outlive this object, so it is made
        // first.
        registerMetaTypes();
        read(Application::configurationFilePath());
        std::thread([this] { run(); }).detach();
    }

    /// What has changed here counts more than what the file says. Called with the mutex held.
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
            // A hand on a mouse wheel makes many small changes.
            m_wake.wait_for(lock, std::chrono::milliseconds(200), [this] { return m_waiting > 0; });
            const QString path = m_path;
            const Version known = m_version;
            lock.unlock();
            // Another computer with the same home folder may have stored something.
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
    // Guarded by `m_mutex`.
    QString m_path;
    Values m_values;
    /// Of the file that was read or written last.
    Version m_version;
    std::vector<ConfigurationFile::Change> m_unstored;
    // Changes are counted: all, those that the thread has tried to store, and those on the drive.
    std::uint64_t m_changed = 0;
    std::uint64_t m_tried = 0;
    std::uint64_t m_stored = 0;
    int m_waiting = 0;
    /// Somebody has waited in vain, and the thread still does.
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
    // A damaged size would keep the program from starting.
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
