#pragma once

#include "common/bastra/string.h"

#include <cstdint>
#include <string>

/// Services of the operating system that are needed everywhere.
namespace Common::System {

/// Defined in common_qt, because it needs the screen.
bool isControlKeyDown();
std::int32_t processorCount();
/// Returns the size in bytes, or the highest possible number if it is unknown.
std::uint64_t totalPhysicalMemory();

/// Creates a folder and its parents. The path must be absolute. Returns true if the folder exists afterwards.
bool createDirectory(const std::string& path);
/// Returns the part before the last backslash. If there is none, returns the part before the last slash, or
/// nothing.
std::string directoryOf(const std::string& path);
Bastra::String programDataFolder();
/// Returns the documents folder. If the system has had several of them over time, this is the first one that
/// still contains our settings.
Bastra::String userFolder();

/// Returns the system's message for an error number.
Bastra::String windowsErrorText(std::int32_t code);
Bastra::String lastErrorText();

} // namespace Common::System
