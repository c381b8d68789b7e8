#pragma once

enum class UsbSetup { Missing, Declined, Done };

/// Called if no USB3 Vision camera is available for a new device. Offers to run the program that sets up this
/// computer for such cameras.
UsbSetup offerUsbSetup();
