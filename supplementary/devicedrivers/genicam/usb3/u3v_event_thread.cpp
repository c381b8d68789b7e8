#include "supplementary/devicedrivers/genicam/usb3/u3v_event_thread.h"

#include <QThread>

U3VEventThread::U3VEventThread(libusb_context* context)
    : m_context(context), m_running(std::async(std::launch::async, [this] { run(); })) {}

U3VEventThread::~U3VEventThread() {
    m_isStopped = true;
    libusb_interrupt_event_handler(m_context);
    m_running.wait();
}

void U3VEventThread::run() {
    QThread::currentThread()->setObjectName("LibUsb Event Handling Thread");
    while (!m_isStopped) {
        timeval longestWait{2, 0};
        libusb_handle_events_timeout_completed(m_context, &longestWait, nullptr);
    }
}
