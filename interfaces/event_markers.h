#pragma once

#include "interfaces/export_filter.h"

namespace Lumetra {

/// As a recording keeps its markers, so that each is found beside a frame: one from before the first belongs
/// to that, one of its last moment, or of a pause that lasted until the end, to the last.
ExportFilter::EventMarkers clampToRecording(const ExportFilter::EventMarkers& markers,
                                            std::uint64_t firstTime, std::uint64_t lastTime);

} // namespace Lumetra
