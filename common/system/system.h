#pragma once

#include "common/bastra/string.h"

#include <cstdint>
#include <string>

/// The few services of the operating system that everybody needs.
namespace Common::System {

/// Defined in common_qt: it asks the screen.
bool isControlKeyDown();
std::int32_t processorCount();
/// In bytes; all ones when the system can't tell.
std::uint64_t totalPhysicalMemory();

/// With its parents; absolute paths only. True when it was made or was there.
bool createDirectory(const std::string& path);
/// Before the last backslash, else before the last slash, else nothing.
std::string directoryOf(const std::string& path);
Bastra::String programDataFolder();
/// The documents folder: of those that the system has named, the first that still has our settings.
Bastra::String userFolder();

/// The system's message for an error number.
Bastra::String windowsErrorText(std::int32_t code);
Bastra::String lastErrorText();

} // namespace Common::System
