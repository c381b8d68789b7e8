#pragma once

#include "application/engine/configuration_file.h"

#include <cstdint>

namespace Ostrel {

/// One video window's group of the configuration file, or with a name a group in it.
class WindowConfiguration : public ConfigurationFile {
public:
    explicit WindowConfiguration(std::uint64_t window, const QString& group = {});

    /// How many windows are stored.
    static std::uint64_t windowCount();
    static void setWindowCount(std::uint64_t count);
    /// Forgets one window; those behind it move up.
    static void removeWindow(std::uint64_t window);
};

} // namespace Ostrel
