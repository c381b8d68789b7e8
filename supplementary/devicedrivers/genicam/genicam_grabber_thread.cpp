#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"

#include "supplementary/devicedrivers/genicam/genicam_stream.h"

#include <chrono>
#include <thread>

GenicamGrabberThread::GenicamGrabberThread(std::shared_ptr<GenicamStream> stream)
    : m_stream(std::move(stream)) {
    setObjectName("GenICam Grabber Thread");
}

GenicamGrabberThread::~GenicamGrabberThread() {
    if (isRunning())
        requestStop();
    wait();
}

bool GenicamGrabberThread::begin() {
    start();
    try {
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

void GenicamGrabberThread::run() {
    try {
        const bool isReady = m_stream->start();
        m_isReady.set_value(isReady);
        if (!isReady)
            return;
    } catch (...) {
        return m_isReady.set_exception(std::current_exception());
    }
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
