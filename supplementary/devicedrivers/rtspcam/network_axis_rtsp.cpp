#include "supplementary/devicedrivers/rtspcam/network_axis_rtsp.h"

#include <vector>

NetworkAxisRtsp::NetworkAxisRtsp(std::unique_ptr<StreamPort> port, const Rtp::Stream& stream,
                                 const DeviceDriver::Host& host, FrameQueue& frames)
    : m_port(std::move(port)), m_host(host), m_frames(frames), m_thread([this, stream] { run(stream); }) {}

NetworkAxisRtsp::~NetworkAxisRtsp() {
    m_isEnding = true;
    m_thread.join();
}

void NetworkAxisRtsp::run(const Rtp::Stream& stream) {
    Rtp::Depacketizer depacketizer(stream);
    std::vector<std::uint8_t> datagram(0x10000);
    while (!m_isEnding) {
        const auto size = m_port->receive(datagram, std::chrono::milliseconds(100));
        if (!size)
            continue;
        m_lastPacket = Clock::now();
        for (Rtp::Frame& frame : depacketizer.add(datagram.data(), *size))
            m_frames.push(
                {std::move(frame), m_host.currentTime(), stream.payloadType == Rtp::jpegPayloadType});
        m_hasLostPackets = depacketizer.hasLostPackets();
    }
}
