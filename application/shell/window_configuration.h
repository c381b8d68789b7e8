#pragma once

#include <QSettings>

#include <cstdint>

namespace Ostrel {

/// One video window's group of the configuration file, or with a name a group in it. Changes
/// are stored when the object goes; when that fails, the user is told once.
class WindowConfiguration : public QSettings {
public:
    explicit WindowConfiguration(std::uint64_t window, const QString& group = {});
    ~WindowConfiguration() override;

    /// How many windows are stored.
    static std::uint64_t windowCount();
    static void setWindowCount(std::uint64_t count);
    /// Forgets one window; those behind it move up.
    static void removeWindow(std::uint64_t window);
};

} // namespace Ostrel
