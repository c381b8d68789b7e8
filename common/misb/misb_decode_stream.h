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
    /// If `groupAddress` is a multicast address, joins this group on the network interface with
    /// `bindAddress`.
    MISBDecodeStream(const char* bindAddress, int port, const char* groupAddress, bool decodes);
    ~MISBDecodeStream();

    /// Enables or disables decoding of a stream and its metadata. A stream that was enabled several times
    /// must be disabled as often.
    void setDecoding(int id, bool enable);
    /// Called by the stream's decoder.
    void pushFrame(int id, DecoderFrameInfo frame);
    /// Returns the oldest frame. From then on, newer frames don't replace it.
    DecoderFrameInfo peekFrame(int id);
    DecoderFrameInfo takeFrame(int id);
    /// Returns true if there are streams with pictures and all of them are decoded on hardware.
    bool allHardware();

private:
    struct Stream {
        int timesEnabled = 0;
        std::unique_ptr<PESDecode> decoder{};                 ///< created when the first picture begins
        std::optional<std::deque<DecoderFrameInfo>> frames{}; ///< created with the first frame
    };

    void open(const char* bindAddress, int port, const char* groupAddress);
    void watchGroup(const boost::asio::ip::address& group, const boost::asio::ip::address& local);
    void receive();
    void readDatagram(std::size_t size);
    /// Returns null if the stream isn't enabled. Before the first picture, also returns null until a picture
    /// begins in `packet`.
    PESDecode* wantedDecoder(int pid, const std::uint8_t* packet);
    DecoderFrameInfo& oldestFrame(int id);

    const DecoderSettings m_settings = DecoderSettings::read();
    const bool m_decodes;
    boost::asio::io_context m_context;
    boost::asio::ip::udp::socket m_socket{m_context};
    boost::asio::steady_timer m_watch{m_context};

    // Used only on the receiving thread.
    std::array<std::uint8_t, 65536> m_datagram, m_previousDatagram;
    std::size_t m_previousSize = 0;
    bool m_hasPrograms = false;
    bool m_hasReceived = false; ///< since the last check of the group

    std::mutex m_mutex; ///< protects the streams; only the receiving thread passes packets to their decoders
    std::map<int, Stream> m_streams;
    std::thread m_thread;
};
