#pragma once

#include "common/data/frame.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"

#include <QObject>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

/// Passes the pictures of one camera to the host. A `GenicamGrabberThread` receives the pictures, and the
/// host's acquisition thread takes them. In ring mode, the host provides buffers, which are filled in turn.
/// In hand-over mode, each picture becomes a new frame, which is handed over to the host.
class GenicamStream : public QObject {
    Q_OBJECT

public:
    static constexpr std::chrono::milliseconds frameTimeout{2000};

    /// A frame and what the camera has sent with it.
    struct ReceivedFrame {
        Common::FrameHandle frame;
        /// Timestamp from the camera's clock. 0 if the camera hasn't sent one.
        std::uint64_t cameraTicks = 0;
        bool isComplete = true;
        /// Number of frames lost between the last call to `takeLostFrames` and the moment when `takeFrame`
        /// returned this one.
        std::uint64_t lostFrames = 0;

        explicit operator bool() const { return frame != nullptr; }
    };
    /// Options for drivers that need a different behavior.
    struct HandOverOptions {
        /// Maximum number of frames that wait for the host. If there are more, the oldest one is lost. 0:
        /// limited only by memory.
        std::size_t maxWaitingFrames = 0;
        /// Also hands over incomplete frames. Missing parts are filled with 0.
        bool includesIncomplete = false;
    };

    GenicamStream();
    ~GenicamStream() override;

    // Called on the receiving thread

    /// Gets ready to receive. The camera doesn't start sending until this function has returned. If the
    /// camera can't be started, returns false or throws.
    virtual bool start() = 0;
    /// Called last.
    virtual bool stop() = 0;
    /// Performs one step of the reception. It may have to wait, but not after `stopStreaming` or `abort` has
    /// been called. Returns true if the next step should follow immediately, instead of after 1 ms.
    virtual bool processPackets() = 0;

    // Called by the camera to which the stream belongs

    /// If the transport requires it, prepares the camera to send its pictures to this stream. The camera
    /// sends them once its acquisition starts.
    virtual bool startStreaming() = 0;
    /// Does the same as `abort`. If the transport requires it, also makes the camera stop sending. May be
    /// called on any thread, but not at the same time as `startStreaming`.
    virtual bool stopStreaming() = 0;
    /// Ends the reception, even while it is waiting for a free buffer of the host. Thread-safe.
    virtual void abort() = 0;
    virtual void sendLogMessage(CameraServices::Severity, const QString& /*title*/, const QString& /*text*/) {
    }

    // Ring mode: pictures are stored in buffers of the host, except for two that are never written

    void setHostBuffers(void** buffers, int count, int bufferSize, int payloadSize);
    /// Returns the buffer for the next picture.
    void* currentBuffer() const;
    void pushFilled(std::uint64_t frameTime, int index = -1);
    /// Moves on to the next buffer. Returns true if this had to wait for the host.
    bool advanceRing();
    /// Returns the index of the next filled buffer, or -1 if there was none in time.
    int takeFilledBuffer(std::uint64_t* frameTime);

    // Hand-over mode

    void setDataType(const Common::DataTypeHandle& dataType);
    bool isHandOverMode() const;
    /// Takes effect when the camera is started the next time.
    void setHandOverOptions(const HandOverOptions& options);
    const HandOverOptions& handOverOptions() const { return m_handOverOptions; }
    const Common::DataTypeHandle& dataType() const;
    /// Adds a frame for the host. If `hasMemory` is false and more than three frames are waiting, discards
    /// the oldest one and returns false. The caller must then count it as lost.
    bool pushHandedOver(ReceivedFrame received, bool hasMemory = true);
    bool handedOverEmpty() const;
    /// Returns the next frame for the host. If none arrives in time, the result has no frame.
    ReceivedFrame takeFrame(std::chrono::milliseconds timeout = frameTimeout);

    // Both modes

    /// Returns the size of a frame in bytes.
    int bufferSize() const;
    /// Returns the payload size that the camera reports for one picture, in bytes.
    int payloadSize() const;
    /// Counts frames that never reach the host. Thread-safe.
    void countLostFrames(std::uint64_t count) { m_lostFrames += count; }
    /// Returns the number of frames lost since the last call.
    std::uint64_t takeLostFrames() { return m_lostFrames.exchange(0); }
    /// Discards all pictures that are waiting for the host.
    void clear();
    void reset();
    /// Ends all waits. Later ones also end immediately, until `setHostBuffers` or `setDataType` is called
    /// again.
    void requestStop();

private:
    struct FilledBuffer {
        int index;
        std::uint64_t frameTime;
    };

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    bool m_isStopped = false;
    std::deque<FilledBuffer> m_filled;
    /// True if the host has taken a buffer. It may read that buffer until it takes the next one.
    bool m_isOneLent = false;
    std::deque<ReceivedFrame> m_handedOver;

    std::atomic<std::uint64_t> m_lostFrames = 0;

    // Set before the receiving thread starts.
    void** m_hostBuffers = nullptr;
    int m_ringSize = 1;
    int m_ringIndex = 0;
    int m_bufferSize = 0;
    int m_payloadSize = 0;
    Common::DataTypeHandle m_dataType;
    HandOverOptions m_handOverOptions;
};
