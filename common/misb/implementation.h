#pragma once

#include <string>

// What a session may run on, as settings and the log name it. The lowest byte tells the kind,
// the next one how the hardware is reached.
enum Implementation : int {
    AutomaticImplementation = 0,
    SoftwareImplementation = 1,
    HardwareImplementation = 2, ///< the first adapter; 5 to 7 are the next ones
    AnyHardwareImplementation = 4,
    VaapiAcceleration = 0x400,
};

/// "Hardware VAAPI".
std::string implementationText(int implementation);

/// 0 software, 1 a hardware device, 2 other.
int implementationKind(int implementation);

/// 1 to 4, 0 when it is no hardware device.
int hardwareAdapter(int implementation);
