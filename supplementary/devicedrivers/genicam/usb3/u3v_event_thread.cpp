/*
 * Runs libusb's event loop on its own thread from construction until destruction.
 */
#include "supplementary/devicedrivers/genicam/usb3/u3v_event_thread.h"

#include <QThread>

U3VEventThread::U3VEventThread(libusb_context* context, CameraServices& services)
    : m_context(context),
      m_services(services),
      m_running(std::async(std::launch::async, [this] { run(); })) {}

U3VEventThread::~U3VEventThread() {
    // Set before the interrupt; otherwise the loop could miss the flag and wait up to 2 seconds
    // more.
    m_isStopped = true;
    libusb_interrupt_event_handler(m_context);
    m_running.wait();
}

void U3VEventThread::run() {
    QThread::currentThread()->setObjectName("LibUsb Event Handling Thread");
    // An error that repeats is logged only once in a row.
    for (int problem = 0, before = 0; !m_isStopped; before = problem) {
        timeval timeout{2, 0};
        problem = libusb_handle_events_timeout_completed(m_context, &timeout, nullptr);
        if (problem != 0 && problem != before)
            m_services.logVerbose(QString("VRQ: ERROR handling transfer callback! : %1").arg(problem));
    }
}
