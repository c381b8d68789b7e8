#pragma once

namespace Lumetra {

/// The label of the native recording format; its module's file is named after it.
inline constexpr char nativeFormatLabel[] = "Ostrel Video Library";

/// Of the file beside an unfinished recording that has its event markers. It shares its fate.
inline constexpr char keptMarkersExtension[] = ".markers";

} // namespace Lumetra
