#pragma once

#include <atomic>
#include <future>
#include <memory>

class GenicamStream;

/// Receives the pictures of one camera while it is armed. Call `begin` first, and only then make the camera
/// send (`GenicamStream::startStreaming`). To stop, call `requestStop` and then `wait`.
class GenicamGrabberThread {
public:
    explicit GenicamGrabberThread(std::shared_ptr<GenicamStream> stream);
    GenicamGrabberThread(const GenicamGrabberThread&) = delete;
    GenicamGrabberThread& operator=(const GenicamGrabberThread&) = delete;
    ~GenicamGrabberThread();

    /// Starts the thread, and waits until the stream is ready to receive. Returns false if the stream can't
    /// start. The thread has then ended. Propagates exceptions from the stream.
    bool begin();
    /// Makes the thread stop, and calls `GenicamStream::stopStreaming`, which may also make the camera stop
    /// sending.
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
