/*
 * Runs the receiving loop of one stream on its own thread. `begin` blocks until `run` reports
 * through a promise whether the stream has started. `receive` then polls for packets until the
 * atomic flag is set, and `wait` joins the thread through its future.
 */
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"

#include "supplementary/devicedrivers/genicam/genicam_stream.h"

#include <QThread>

#include <chrono>
#include <thread>

GenicamGrabberThread::GenicamGrabberThread(std::shared_ptr<GenicamStream> stream)
    : m_stream(std::move(stream)) {}

GenicamGrabberThread::~GenicamGrabberThread() {
    // The future is invalid if `begin` was never called or `wait` has already finished.
    if (!m_running.valid())
        return;
    requestStop();
    wait();
}

bool GenicamGrabberThread::begin() {
    m_running = std::async(std::launch::async, [this] { run(); });
    try {
        // The promise works only once, so a grabber can't be begun a second time.
        const bool isReady = m_isReady.get_future().get();
        if (!isReady)
            wait();
        return isReady;
    } catch (...) {
        wait();
        throw;
    }
}

void GenicamGrabberThread::requestStop() {
    m_isStopped = true;
    m_stream->stopStreaming();
}

void GenicamGrabberThread::wait() {
    if (m_running.valid())
        m_running.get();
}

void GenicamGrabberThread::run() {
    QThread::currentThread()->setObjectName("GenICam Grabber Thread");
    try {
        const bool isReady = m_stream->start();
        m_isReady.set_value(isReady);
        if (!isReady)
            return;
    } catch (...) {
        return m_isReady.set_exception(std::current_exception());
    }
    // `receive` catches exceptions from packet processing, so the stream is stopped after such an
    // error, too.
    receive();
    m_stream->stop();
}

void GenicamGrabberThread::receive() {
    constexpr std::chrono::milliseconds pause{1};
    try {
        while (!m_isStopped)
            if (!m_stream->processPackets())
                std::this_thread::sleep_for(pause);
    } catch (...) {
        m_stream->sendLogMessage(CameraServices::Error, "Error reading image data. ",
                                 "Please ensure that the record memory setting is not too high. The "
                                 "acquisition will now be aborted.");
    }
}
