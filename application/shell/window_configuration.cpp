/*
 * Stores per-window settings in numbered groups of one INI file, next to a count of the windows.
 * Each function opens the file anew, and those that write end in `store()`, which syncs and
 * reports the result.
 */
#include "application/shell/window_configuration.h"

#include "application/engine/application.h"
#include "application/engine/save_report.h"

#include <map>

namespace Ostrel {

namespace {

constexpr char countKey[] = "Windows/size";

// Indices start at 0 but groups at 1, so window 0 is in "Windows/1".
QString windowGroup(std::uint64_t window) {
    return QString("Windows/%1").arg(window + 1);
}

void store(QSettings& file) {
    static SaveReport report("The windows");
    // Write now, because the status only reflects a failed write after syncing.
    file.sync();
    report.note(file.status() != QSettings::AccessError, file.fileName().toStdString());
}

} // namespace

WindowConfiguration::WindowConfiguration(std::uint64_t window, const QString& group)
    : QSettings(Application::configurationFilePath(), QSettings::IniFormat) {
    beginGroup(windowGroup(window));
    if (!group.isEmpty())
        beginGroup(group);
}

WindowConfiguration::~WindowConfiguration() {
    store(*this);
}

std::uint64_t WindowConfiguration::windowCount() {
    return QSettings(Application::configurationFilePath(), QSettings::IniFormat)
        .value(countKey)
        .toULongLong();
}

void WindowConfiguration::setWindowCount(std::uint64_t count) {
    QSettings file(Application::configurationFilePath(), QSettings::IniFormat);
    file.setValue(countKey, qulonglong(count));
    store(file);
}

void WindowConfiguration::removeWindow(std::uint64_t window) {
    QSettings file(Application::configurationFilePath(), QSettings::IniFormat);
    const std::uint64_t last = file.value(countKey).toULongLong() - 1;
    // With 3 windows, removing index 0 copies group 2 to 1 and 3 to 2, then drops group 3.
    for (; window < last; ++window) {
        file.beginGroup(windowGroup(window + 1));
        std::map<QString, QVariant> values;
        // `allKeys()` includes nested groups, so they move too.
        for (const QString& key : file.allKeys())
            values[key] = file.value(key);
        file.endGroup();
        // Otherwise, keys missing in the moved window would keep the old values.
        file.remove(windowGroup(window));
        file.beginGroup(windowGroup(window));
        for (const auto& [key, value] : values)
            file.setValue(key, value);
        file.endGroup();
    }
    file.remove(windowGroup(last));
    file.setValue(countKey, qulonglong(last));
    store(file);
}

} // namespace Ostrel
