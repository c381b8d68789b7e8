#include "supplementary/devicedrivers/genicam/usb3/u3v_event_thread.h"

U3VEventThread::U3VEventThread(libusb_context* context) : m_context(context) {
    setObjectName("LibUsb Event Handling Thread");
    start();
}

U3VEventThread::~U3VEventThread() {
    m_isStopped = true;
    libusb_interrupt_event_handler(m_context);
    wait();
}

void U3VEventThread::run() {
    while (!m_isStopped) {
        timeval longestWait{2, 0};
        libusb_handle_events_timeout_completed(m_context, &longestWait, nullptr);
    }
}
