#pragma once

#include "common/misb/pes_decode.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

/// Receives a transport stream from the network on its own thread, for as long as this object exists, and
/// keeps the latest frames of the streams that are enabled. Each of these has a `PESDecode`, which makes the
/// frames from the stream's packets. Throws if something fails.
class MISBDecodeStream {
public:
    /// `group` is joined if it is a multicast address, on the interface of the other one.
    MISBDecodeStream(const char* bindAddress, int port, const char* groupAddress, bool decodes);
    ~MISBDecodeStream();

    /// Counts: a stream is wanted until it was disabled as often as it was enabled. Its metadata
    /// go with it.
    void setDecoding(int id, bool enable);
    /// For the stream's decoder.
    void pushFrame(int id, DecoderFrameInfo frame);
    /// The oldest frame. It isn't dropped for newer ones any more.
    DecoderFrameInfo peekFrame(int id);
    DecoderFrameInfo takeFrame(int id);
    /// Whether there are pictures, all decoded on hardware.
    bool allHardware();

private:
    struct Stream {
        int timesEnabled = 0;
        std::unique_ptr<PESDecode> decoder{};                 ///< from the first packet on
        std::optional<std::deque<DecoderFrameInfo>> frames{}; ///< from the first frame on
    };

    void open(const char* bindAddress, int port, const char* groupAddress);
    void watchGroup(const boost::asio::ip::address& group, const boost::asio::ip::address& local);
    void receive();
    void readDatagram(std::size_t size);
    /// Null also until a picture begins in that packet.
    PESDecode* wantedDecoder(int pid, const std::uint8_t* packet);
    DecoderFrameInfo& oldestFrame(int id);

    const DecoderSettings m_settings = DecoderSettings::read();
    const bool m_decodes;
    boost::asio::io_context m_context;
    boost::asio::ip::udp::socket m_socket{m_context};
    boost::asio::steady_timer m_watch{m_context};

    // Of the receiving thread.
    std::array<std::uint8_t, 65536> m_datagram, m_previousDatagram;
    std::size_t m_previousSize = 0;
    bool m_hasPrograms = false;
    bool m_hasReceived = false; ///< since the watch looked last

    std::mutex m_mutex; ///< guards the streams; only the receiving thread gives packets to their decoders
    std::map<int, Stream> m_streams;
    std::thread m_thread;
};
