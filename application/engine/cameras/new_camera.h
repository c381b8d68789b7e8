#pragma once

#include "application/engine/cameras/camera_settings.h"

class StreamingDevice;

namespace Ostrel {

/// Returns the configuration of a filter or driver as a block of fixed size, with zeros after its end.
/// Returns only zeros if `configuration` is null.
Camera::Settings::Block settingsBlock(const Common::BufferHandle& configuration);

/// Returns the settings for a new camera whose driver has just been opened.
Camera::Settings newCameraSettings(const QString& name, const StreamingDevice& device);

} // namespace Ostrel
