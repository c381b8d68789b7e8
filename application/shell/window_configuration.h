#pragma once

#include <QSettings>

#include <cstdint>

namespace Ostrel {

/// One video window's group of the configuration file, or with a name a group in it, for as
/// long as the object lives. Changes are stored at its end; the first failure is reported.
class WindowConfiguration {
public:
    explicit WindowConfiguration(std::uint64_t window, const QString& group = {});
    ~WindowConfiguration();
    WindowConfiguration(const WindowConfiguration&) = delete;
    WindowConfiguration& operator=(const WindowConfiguration&) = delete;

    QSettings* operator->() { return &m_file; }
    QSettings& operator*() { return m_file; }

    /// How many windows are stored.
    static std::uint64_t windowCount();
    static void setWindowCount(std::uint64_t count);
    /// Moves all that is stored of one window to another's place.
    static void move(std::uint64_t from, std::uint64_t to);

private:
    QSettings m_file;
    bool m_isChanged = false;
};

} // namespace Ostrel
