#pragma once

#include <QCoreApplication>

/// Gives people the right to open cameras, and the cameras room for their pictures.
inline QString usbSetupProgram() {
    return qEnvironmentVariable("GENICAM_PATH", QCoreApplication::applicationDirPath()) + "/usb3/u3vsetup";
}
