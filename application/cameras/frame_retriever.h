#pragma once

#include "application/engine/hosting/camera_services.h"
#include "common/data/frame.h"

#include <map>
#include <set>

namespace Ostrel {

/// Reads the frames of one moment out of the recording under review, those of all cameras side
/// by side. Empty for a camera that has none there.
std::map<CameraKey, Common::FrameHandle> retrieveFrames(const std::set<CameraKey>& cameras,
                                                        Common::Timestamp time);

} // namespace Ostrel
