#pragma once

#include <cstdint>

namespace Lumetra {

/// The label of the native recording format; its module's file is named after it.
inline constexpr char nativeFormatLabel[] = "Ostrel Video Library";

/// In bytes: a recording ends before the drive has less room than that.
inline constexpr std::uint64_t nativeFormatKeptFree = 100 << 20;

/// Of the file beside an unfinished recording that has its event markers. It shares its fate.
inline constexpr char keptMarkersExtension[] = ".markers";

} // namespace Lumetra
