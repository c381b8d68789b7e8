#pragma once

#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <QThread>

#include <atomic>

/// Has the ends of transfers told, as long as it lives.
class U3VEventThread : public QThread {
    Q_OBJECT

public:
    explicit U3VEventThread(libusb_context* context);
    ~U3VEventThread() override;

protected:
    void run() override;

private:
    libusb_context* const m_context;
    std::atomic<bool> m_isStopped = false;
};
