#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/genicam/driver/frame_format.h"

/// For older hosts: stores in `parameters` which conversion modules are needed to show pictures of this
/// format, and their settings.
void describeLegacyConversion(const FrameFormat& format, const std::string& programFolder,
                              const DeviceDriver::OpenParameters& parameters);
