#pragma once

#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"

namespace DirectShow {

/// Sends the camera's text and an end of line to its COM port; false when that can't be opened
/// or takes nothing.
bool sendText(const DirectShowConfig& config);

} // namespace DirectShow
