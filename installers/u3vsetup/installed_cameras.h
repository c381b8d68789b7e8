#pragma once

#include "installers/common/computer.h"
#include "installers/u3vsetup/usb_model.h"

#include <vector>

/// The models of USB3 Vision cameras that the users of this computer may open. Each model has a udev rule,
/// and an entry in a list that everyone can read. Changes require root.
namespace InstalledCameras {

struct Entry {
    UsbModel model;
    /// The name of the udev rule's file, the model, and the camera's name in brackets.
    QString text;

    QString description() const;
};

std::vector<Entry> list(const Computer& computer);
bool contains(const Computer& computer, const UsbModel& model);
void install(Computer& computer, const UsbModel& model);
void uninstall(Computer& computer, const UsbModel& model);

} // namespace InstalledCameras
