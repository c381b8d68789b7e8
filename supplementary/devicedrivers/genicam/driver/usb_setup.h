#pragma once

/// When no USB3 Vision camera is left for a new device, the user may run the program that sets up what
/// those cameras need. False: it isn't there, or not wanted.
bool runUsbSetup();
