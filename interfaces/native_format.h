#pragma once

#include <cstdint>

namespace Lumetra {

/// The label of the native recording format; its module's file is named after it.
inline constexpr char nativeFormatLabel[] = "Ostrel Video Library";

/// In bytes: a recording ends before the drive has less room than that.
inline constexpr std::uint64_t nativeFormatMinFreeSpace = 100 << 20;

/// Of the small files beside an unfinished recording: its event markers, and where its frames lie.
inline constexpr char markerJournalExtension[] = ".markers";
inline constexpr char frameJournalExtension[] = ".frames";
/// All of them share its fate.
inline constexpr const char* companionExtensions[] = {markerJournalExtension, frameJournalExtension};

} // namespace Lumetra
