#pragma once

#include "installers/common/computer.h"
#include "installers/u3vsetup/usb_model.h"

#include <vector>

/// What is plugged in, as the kernel tells it.
struct UsbDevice {
    enum class State {
        Ready,
        /// A USB3 Vision camera that is slower than it could be.
        OnUsb2Port,
        NoCamera,
        /// No camera, and of USB 1 or 2.
        Old,
        Unknown,
    };

    bool isCamera() const { return state == State::Ready || state == State::OnUsb2Port; }

    UsbModel model;
    QString description;
    State state = State::Unknown;
    /// Of the kernel, that uses it now; empty: none.
    QString driver;
    /// Whoever may write this file can use the device.
    QString node;
};

/// One of each model.
std::vector<UsbDevice> findUsbDevices(const Computer& computer);
