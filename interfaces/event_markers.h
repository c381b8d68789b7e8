#pragma once

#include "interfaces/export_filter.h"

namespace Lumetra {

/// Returns the markers as they are stored in a recording: between `firstTime` and `lastTime`, the times of
/// its first and last frame, so that each marker belongs to a frame. Earlier markers move to the first frame.
/// Later ones, which were set in the last moment or during a pause that lasted until the end, move to the
/// last frame.
ExportFilter::EventMarkers clampToRecording(const ExportFilter::EventMarkers& markers,
                                            std::uint64_t firstTime, std::uint64_t lastTime);

} // namespace Lumetra
