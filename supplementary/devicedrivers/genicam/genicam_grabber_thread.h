#pragma once

#include <atomic>
#include <future>
#include <memory>

class GenicamStream;

/// Receives one camera's pictures while it is armed. Its order: `begin`, then the camera is made to
/// send (`GenicamStream::startStreaming`), `requestStop`, `wait`.
class GenicamGrabberThread {
public:
    explicit GenicamGrabberThread(std::shared_ptr<GenicamStream> stream);
    GenicamGrabberThread(const GenicamGrabberThread&) = delete;
    GenicamGrabberThread& operator=(const GenicamGrabberThread&) = delete;
    ~GenicamGrabberThread();

    /// Runs, and waits until the stream is ready to receive. False: it can't be, and the thread has
    /// ended. What the stream raises comes out here.
    bool begin();
    /// Stops the camera's sending, too.
    void requestStop();
    void wait();

private:
    void run();
    void receive();

    const std::shared_ptr<GenicamStream> m_stream;
    std::promise<bool> m_isReady;
    std::atomic<bool> m_isStopped = false;
    std::future<void> m_running;
};
