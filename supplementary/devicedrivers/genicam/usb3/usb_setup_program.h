#pragma once

#include <QCoreApplication>

/// Returns the path of the program that gives users the right to open cameras, and the system more memory for
/// their pictures.
inline QString usbSetupProgram() {
    return qEnvironmentVariable("GENICAM_PATH", QCoreApplication::applicationDirPath()) + "/usb3/u3vsetup";
}
