#pragma once

enum class UsbSetup { Missing, Declined, Done };

/// When no USB3 Vision camera is left for a new device, the user may run the program that sets up what
/// those cameras need.
UsbSetup offerUsbSetup();
