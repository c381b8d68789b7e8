#pragma once

#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"

namespace DirectShow {

/// Sends the camera's text and a line break to its COM port. Returns false if the port can't be opened or
/// doesn't accept any data.
bool sendText(const DirectShowConfig& config);

} // namespace DirectShow
