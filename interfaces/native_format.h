#pragma once

#include <cstdint>

namespace Lumetra {

/// The name of the native recording format. The file name of its module is derived from it.
inline constexpr char nativeFormatLabel[] = "Ostrel Video Library";

/// Minimum disk space that a recording in the native format leaves free, in bytes. The recording ends before
/// less than this is left.
inline constexpr std::uint64_t nativeFormatMinFreeSpace = 100 << 20;

/// Extensions of the small files beside an unfinished recording. They contain its event markers and the
/// positions of its frames.
inline constexpr char markerJournalExtension[] = ".markers";
inline constexpr char frameJournalExtension[] = ".frames";
/// The extensions of all files that must be renamed and deleted together with their recording.
inline constexpr const char* companionExtensions[] = {markerJournalExtension, frameJournalExtension};

} // namespace Lumetra
