#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/rtspcam/frame_queue.h"
#include "supplementary/devicedrivers/rtspcam/reception/sender_filter.h"
#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>

/// Receives one stream on its own thread, and puts the frames into a `FrameQueue`.
class NetworkAxisRtsp {
public:
    using Clock = std::chrono::steady_clock;

    NetworkAxisRtsp(std::unique_ptr<StreamPort> port, const Rtp::StreamDescription& stream,
                    const Rtp::SenderFilter& choice, const DeviceDriver::Host& host, FrameQueue& frames);
    ~NetworkAxisRtsp();

    /// Returns when the latest packet with picture data arrived or, before the first one, when the reception
    /// began. Reports don't count, because they continue after the pictures have stopped.
    Clock::time_point lastPacketTime() const { return m_lastPacket; }
    bool hasPackets() const { return m_hasPackets; }
    /// Returns why the packets contain no usable frames, or null if there is no problem.
    const char* problem() const { return m_problem; }

private:
    void run(const Rtp::StreamDescription& stream, Rtp::SenderFilter choice);

    const std::unique_ptr<StreamPort> m_port;
    const DeviceDriver::Host& m_host;
    FrameQueue& m_frames;
    std::atomic<Clock::time_point> m_lastPacket = Clock::now();
    std::atomic<bool> m_hasPackets = false;
    std::atomic<const char*> m_problem = nullptr;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
