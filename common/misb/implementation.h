#pragma once

#include <string>

// What a session runs on. These numbers appear in settings and in the log. The lowest byte is the type, the
// next one the way in which the hardware is accessed.
enum Implementation : int {
    AutomaticImplementation = 0,
    SoftwareImplementation = 1,
    HardwareImplementation = 2, ///< the first adapter; 5 to 7 are the following ones
    AnyHardwareImplementation = 4,
    VaapiAcceleration = 0x400,
};

/// Returns a text such as "Hardware VAAPI".
std::string implementationText(int implementation);

/// Returns 0 for software, 1 for a hardware device, 2 for anything else.
int implementationKind(int implementation);

/// Returns the number of the hardware device, from 1 to 4, or 0 if it isn't a hardware device.
int hardwareAdapter(int implementation);
