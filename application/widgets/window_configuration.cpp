/*
 * Maps zero-based window positions to numbered groups of the configuration file. The count and the
 * groups are stored separately, so removing a window has to change both and close the gap in the
 * numbering.
 */
#include "application/widgets/window_configuration.h"

namespace Ostrel {

namespace {

constexpr char countKey[] = "Windows/size";

QString windowGroup(std::uint64_t window) {
    // Position 0 is stored as "Windows/1".
    return QString("Windows/%1").arg(window + 1);
}

} // namespace

WindowConfiguration::WindowConfiguration(std::uint64_t window, const QString& group)
    : ConfigurationFile(group.isEmpty() ? windowGroup(window) : windowGroup(window) + '/' + group) {}

std::uint64_t WindowConfiguration::windowCount() {
    const ConfigurationFile file;
    const std::uint64_t stored = file.value(countKey).toULongLong();
    std::uint64_t count = 0;
    // The stored number may be damaged, so only count windows that are really there.
    while (count < stored && !file.values(windowGroup(count)).isEmpty())
        ++count;
    return count;
}

void WindowConfiguration::setWindowCount(std::uint64_t count) {
    ConfigurationFile().setValue(countKey, qulonglong(count));
}

void WindowConfiguration::removeWindow(std::uint64_t window) {
    ConfigurationFile file;
    const std::uint64_t last = file.value(countKey).toULongLong() - 1;
    for (; window < last; ++window) {
        const Values values = file.values(windowGroup(window + 1));
        // Empties the target first, because keys that the next window lacks would otherwise
        // survive. With three windows, removing position 0 copies "Windows/2" to "Windows/1" and
        // "Windows/3" to "Windows/2". The old "Windows/3" is removed after the loop.
        file.remove(windowGroup(window));
        for (auto value = values.begin(); value != values.end(); ++value)
            file.setValue(windowGroup(window) + '/' + value.key(), value.value());
    }
    file.remove(windowGroup(last));
    file.setValue(countKey, qulonglong(last));
}

} // namespace Ostrel
