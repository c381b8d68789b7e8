#pragma once

#include "installers/common/computer.h"
#include "installers/u3vsetup/usb_model.h"

#include <vector>

/// A USB device that is plugged in, as described by the kernel.
struct UsbDevice {
    enum class State {
        Ready,
        /// A USB3 Vision camera on a USB 2 port, where it is slower.
        OnUsb2Port,
        NoCamera,
        /// A USB 1 or USB 2 device that isn't a camera.
        Old,
        Unknown,
    };

    bool isCamera() const { return state == State::Ready || state == State::OnUsb2Port; }

    UsbModel model;
    QString description;
    State state = State::Unknown;
    /// The kernel driver that currently uses the device; empty if there is none.
    QString driver;
    /// The device file. Only users who can write to it can use the device.
    QString node;
};

/// Returns the connected devices, only one for each model.
std::vector<UsbDevice> findUsbDevices(const Computer& computer);
