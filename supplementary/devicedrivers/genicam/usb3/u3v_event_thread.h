#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <atomic>
#include <future>

/// Processes libusb's events on its own thread for as long as this object exists. libusb then calls the
/// callbacks of transfers that have ended.
///
/// These callbacks may only record what has arrived. They must not send requests to the camera or wait for
/// other threads, because no other transfer can be completed in the meantime. libusb may also call them on
/// any other thread that is waiting for a reply from a USB3 Vision camera.
class U3VEventThread {
public:
    explicit U3VEventThread(libusb_context* context, CameraServices& services);
    U3VEventThread(const U3VEventThread&) = delete;
    U3VEventThread& operator=(const U3VEventThread&) = delete;
    ~U3VEventThread();

private:
    void run();

    libusb_context* const m_context;
    CameraServices& m_services;
    std::atomic<bool> m_isStopped = false;
    const std::future<void> m_running;
};
