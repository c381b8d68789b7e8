#include "supplementary/devicedrivers/genicam/driver/usb_setup.h"

#include "supplementary/devicedrivers/common/screen.h"
#include "supplementary/devicedrivers/common/serve_events.h"

#include <QFileInfo>
#include <QMessageBox>
#include <QProcess>

bool runUsbSetup(const std::string& programFolder) {
    const QString installation = qEnvironmentVariable("GENICAM_PATH", QString::fromStdString(programFolder));
    const QString program = installation + "/usb3/u3vsetup";
    if (!QFileInfo(program).isExecutable() || !DeviceDriver::hasScreen())
        return false;
    const auto answer = QMessageBox::warning(
        nullptr, "No Cameras Available",
        "There are no cameras available to create a new device. Either there are no cameras plugged in or "
        "the "
        "Ventrock USB3 Vision driver is not installed.\n\nWould you like to run the Ventrock USB3 Vision "
        "driver installer?\n\nNote: If Ostrel was not run as an administrator the driver installer will not "
        "run. If it does not run, please close Ostrel and relaunch as an administrator.",
        QMessageBox::Yes | QMessageBox::No, QMessageBox::No);
    if (answer != QMessageBox::Yes)
        return false;
    awaitServingEvents([&] { return QProcess::execute(program, {}); });
    return true;
}
