#pragma once

#include <QSettings>

#include <cstdint>

namespace Ostrel {

/// One video window's group of the configuration file, or with a name a group in it. One at a
/// time, in the main thread. What changes reaches the drive a moment later, together; when
/// that fails, the user is told once.
class WindowConfiguration {
public:
    explicit WindowConfiguration(std::uint64_t window, const QString& group = {});
    ~WindowConfiguration();
    WindowConfiguration(const WindowConfiguration&) = delete;
    WindowConfiguration& operator=(const WindowConfiguration&) = delete;

    QSettings& operator*() const { return m_file; }
    QSettings* operator->() const { return &m_file; }

    /// How many windows are stored.
    static std::uint64_t windowCount();
    static void setWindowCount(std::uint64_t count);
    /// Forgets one window; those behind it move up.
    static void removeWindow(std::uint64_t window);

    /// At the end of the program: stores what still waits.
    static void close();

private:
    QSettings& m_file;
};

} // namespace Ostrel
