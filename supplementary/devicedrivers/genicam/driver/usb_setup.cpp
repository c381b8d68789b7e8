#include "supplementary/devicedrivers/genicam/driver/usb_setup.h"

#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/common/screen.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_setup_program.h"

#include <QFileInfo>
#include <QMessageBox>
#include <QProcess>

UsbSetup offerUsbSetup() {
    const QString program = usbSetupProgram();
    if (!QFileInfo(program).isExecutable() || !DeviceDriver::canShowDialogs())
        return UsbSetup::Missing;
    const auto answer = QMessageBox::warning(
        nullptr, "No Cameras Available",
        "There are no cameras available to create a new device. Either there are no cameras plugged in or "
        "the Ventrock USB3 Vision driver is not installed.\n\nWould you like to run the Ventrock USB3 Vision "
        "driver installer?",
        QMessageBox::Yes | QMessageBox::No, QMessageBox::No);
    if (answer != QMessageBox::Yes)
        return UsbSetup::Declined;
    runProcessingEvents([&] { return QProcess::execute(program, {}); });
    return UsbSetup::Done;
}
