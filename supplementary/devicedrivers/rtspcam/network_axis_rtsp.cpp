/*
 * Turns the datagrams of one port into frames on a thread that lives as long as the object. Each
 * datagram must belong to the stream and come from an accepted sender before it counts for the
 * statistics, the time of the last packet or the frames. Results leave the thread through the
 * queue and atomic members.
 */
#include "supplementary/devicedrivers/rtspcam/network_axis_rtsp.h"

#include "supplementary/devicedrivers/rtspcam/reception/reception_statistics.h"

#include <optional>
#include <vector>

// The thread starts in the initializer list, so `m_thread` must stay the last member: `run` uses
// the others at once. It gets copies of `stream` and `choice`, but `host` and `frames` must
// outlive this object.
NetworkAxisRtsp::NetworkAxisRtsp(std::unique_ptr<StreamPort> port, const Rtp::StreamDescription& stream,
                                 const Rtp::SenderFilter& choice, const DeviceDriver::Host& host,
                                 FrameQueue& frames)
    : m_port(std::move(port)),
      m_host(host),
      m_frames(frames),
      m_thread([this, stream, choice] { run(stream, choice); }) {}

NetworkAxisRtsp::~NetworkAxisRtsp() {
    m_isEnding = true;
    m_thread.join();
}

void NetworkAxisRtsp::run(const Rtp::StreamDescription& stream, Rtp::SenderFilter choice) {
    Rtp::Depacketizer depacketizer(stream);
    std::vector<std::uint8_t> datagram(0x10000);
    constexpr std::chrono::seconds reportInterval(4);
    Rtp::ReceptionStatistics statistics;
    Clock::time_point nextReport;
    while (!m_isEnding) {
        const auto received = m_port->receive(datagram, std::chrono::milliseconds(100));
        const auto packet = received ? depacketizer.read({datagram.data(), received->size}) : std::nullopt;
        const auto now = Clock::now();
        if (!packet || !choice.accepts({packet->ssrc, received->port}, now))
            continue;
        m_lastPacket = now;
        m_hasPackets = true;
        statistics.add(*packet);
        // `nextReport` starts at the clock's epoch, so the first accepted packet already triggers
        // a report. Without packets, none are sent.
        if (now >= nextReport) {
            m_port->sendReport(statistics.makeReport());
            nextReport = now + reportInterval;
        }
        for (Rtp::Frame& frame : depacketizer.add(*packet))
            m_frames.push({std::move(frame), m_host.currentTime(), stream.isJpeg});
        if (depacketizer.takeLoss())
            m_frames.addLoss();
        m_problem = depacketizer.problem();
    }
}
