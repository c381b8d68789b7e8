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

    /// A frame with what the camera says of it.
    struct ReceivedFrame {
        Common::FrameHandle frame;
        /// The camera's own clock; 0: it told none.
        std::uint64_t cameraTicks = 0;
        bool isComplete = true;
        /// So many were lost up to this one, since the last `takeLostFrames`.
        std::uint64_t lostFrames = 0;

        explicit operator bool() const { return frame != nullptr; }
    };
    /// What a driver may want otherwise.
    struct HandOverOptions {
        /// Of more that wait the oldest are lost. 0: as many wait as there is memory for.
        std::size_t maxWaitingFrames = 0;
        /// Frames that didn't come whole, too: what is missing is 0.
        bool includesIncomplete = false;
    };

    GenicamStream();
    ~GenicamStream() override;

    // In the thread that receives

    /// Makes ready to receive: the camera sends only afterwards. False, or an exception: the camera
    /// can't be armed.
    virtual bool start() = 0;
    /// The last call.
    virtual bool stop() = 0;
    /// One step of reception, which waits no longer than until `stopStreaming` or `abort`. True: the
    /// next one follows at once, else a millisecond later.
    virtual bool processPackets() = 0;

    // For the camera that arms it

    /// Makes the camera send.
    virtual bool startStreaming() = 0;
    /// From any thread; both also end the wait for a free host buffer.
    virtual bool stopStreaming() = 0;
    virtual void abort() = 0;
    virtual void sendLogMessage(CameraServices::Severity, const QString& /*title*/, const QString& /*text*/) {
    }

    // Ring mode: buffers of the host, of which two are never written

    void setHostBuffers(void** buffers, int count, int bufferSize, int payloadSize);
    /// Where the next picture goes.
    void* currentBuffer() const;
    void pushFilled(std::uint64_t frameTime, int index = -1);
    /// To the next buffer. True: it had to wait for the host.
    bool advanceRing();
    /// -1: none came in time.
    int takeFilledBuffer(std::uint64_t* frameTime);

    // Hand-over mode

    void setDataType(const Common::DataTypeHandle& dataType);
    bool isHandOverMode() const;
    /// From the next arming on.
    void setHandOverOptions(const HandOverOptions& options);
    const HandOverOptions& handOverOptions() const { return m_handOverOptions; }
    const Common::DataTypeHandle& dataType() const;
    /// Without memory the oldest frame goes, if more than three wait: false, and it is the caller's to count.
    bool pushHandedOver(ReceivedFrame received, bool hasMemory = true);
    bool handedOverEmpty() const;
    /// Without a frame: none came in time.
    ReceivedFrame takeFrame(std::chrono::milliseconds timeout = frameTimeout);

    // Both

    /// Bytes of a frame.
    int bufferSize() const;
    /// What the camera announces for one picture.
    int payloadSize() const;
    /// They never reach the host. From any thread.
    void countLostFrames(std::uint64_t count) { m_lostFrames += count; }
    /// Since the last call.
    std::uint64_t takeLostFrames() { return m_lostFrames.exchange(0); }
    /// Drops what waits.
    void clear();
    void reset();
    /// Ends every wait, until a mode is set anew.
    void requestStop();

private:
    struct FilledBuffer {
        int index;
        std::uint64_t frameTime;
    };

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by `m_mutex`.
    bool m_isStopped = false;
    std::deque<FilledBuffer> m_filled;
    /// The host may read the buffer that it took last until it takes another.
    bool m_isOneLent = false;
    std::deque<ReceivedFrame> m_handedOver;

    std::atomic<std::uint64_t> m_lostFrames = 0;

    // Set before the thread starts.
    void** m_hostBuffers = nullptr;
    int m_ringSize = 1;
    int m_ringIndex = 0;
    int m_bufferSize = 0;
    int m_payloadSize = 0;
    Common::DataTypeHandle m_dataType;
    HandOverOptions m_handOverOptions;
};
