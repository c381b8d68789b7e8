#pragma once

namespace Lumetra {

/// The label of the native recording format; its module's file is named after it.
inline constexpr char nativeFormatLabel[] = "Ostrel Video Library";

} // namespace Lumetra
