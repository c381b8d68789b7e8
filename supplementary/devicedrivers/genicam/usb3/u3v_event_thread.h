#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <atomic>
#include <future>

/// Has the ends of transfers told, as long as it lives.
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
