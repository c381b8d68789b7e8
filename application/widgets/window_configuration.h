#pragma once

#include "application/engine/configuration_file.h"

#include <cstdint>

namespace Ostrel {

/// A video window's own group of the configuration file. Everything that is saved for a single window belongs
/// there.
class WindowConfiguration : public ConfigurationFile {
public:
    /// Opens the group of the window at position `window` among the saved ones, or the group named `group`
    /// inside it.
    explicit WindowConfiguration(std::uint64_t window, const QString& group = {});

    /// Returns the number of saved windows.
    static std::uint64_t windowCount();
    static void setWindowCount(std::uint64_t count);
    /// Removes a saved window. The windows after it move up by one position.
    static void removeWindow(std::uint64_t window);
};

} // namespace Ostrel
