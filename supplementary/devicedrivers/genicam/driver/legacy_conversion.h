#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/genicam/driver/frame_format.h"

/// For older hosts: names the modules, with their settings, that make a picture of these pixels.
void describeLegacyConversion(const FrameFormat& format, const std::string& programFolder,
                              const DeviceDriver::OpenParameters& parameters);
