#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/rtspcam/frame_queue.h"
#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>

/// Receives one stream, on a thread of its own, into a queue.
class NetworkAxisRtsp {
public:
    using Clock = std::chrono::steady_clock;

    NetworkAxisRtsp(std::unique_ptr<StreamPort> port, const Rtp::Stream& stream,
                    const DeviceDriver::Host& host, FrameQueue& frames);
    ~NetworkAxisRtsp();

    /// Of any packet, those of reports too.
    Clock::time_point lastPacketTime() const { return m_lastPacket; }
    bool hasLostPackets() const { return m_hasLostPackets; }

private:
    void run(const Rtp::Stream& stream);

    const std::unique_ptr<StreamPort> m_port;
    const DeviceDriver::Host& m_host;
    FrameQueue& m_frames;
    std::atomic<Clock::time_point> m_lastPacket = Clock::now();
    std::atomic<bool> m_hasLostPackets = false;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
