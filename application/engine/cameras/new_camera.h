#pragma once

#include "application/engine/cameras/camera_settings.h"

class StreamingDevice;

namespace Ostrel {

/// What a filter or driver has as its configuration, filled up with zeros; all zeros for none.
Camera::Settings::Block settingsBlock(const Common::BufferHandle& configuration);

/// Those of a new camera, as its driver has just been opened.
Camera::Settings newCameraSettings(const QString& name, const StreamingDevice& device);

} // namespace Ostrel
