#pragma once

#include "common/misb/picture_decoder.h"

#include <boost/asio/thread_pool.hpp>

#include <functional>
#include <span>

struct DecoderSettings {
    bool enableHardware = true;
    bool enableDecodeOutput = true;          ///< tells the log about each packet
    std::uint32_t bitStreamSize = 5'242'880; ///< the largest payload

    /// From the library's file. Throws what is wrong with a value.
    static DecoderSettings read();
};

/// Puts the PES packets of one stream together, and passes on the pictures in them. A `PictureDecoder`
/// decodes the pictures on another thread, so that the next packets can arrive in the meantime. Packets with
/// a gap are dropped.
class PESDecode {
public:
    using Receiver = std::function<void(DecoderFrameInfo)>;

    /// Without `decodes`, payloads are given on as they come.
    PESDecode(int id, const DecoderSettings& settings, bool decodes, Receiver receiver);

    /// Whether a stream's transport packet is the first one of a picture. Metadata aren't given on.
    static bool beginsPicture(const std::uint8_t* packet);

    /// The stream's next transport packet.
    void push(const std::uint8_t* packet);
    /// Any thread may ask.
    bool hasHardwareDecoder() const { return m_decoder.isHardware(); }

private:
    using Bytes = std::span<const std::uint8_t>;

    void start(Bytes content, int continuity);
    void append(Bytes content, int continuity, bool isFilledUp);
    void finish();
    void deliver(const H264MISBPacket& packet);
    std::optional<DecoderFrameInfo> open(const H264MISBPacket& packet);
    template <typename... Parts>
    void log(const Parts&... parts) const;

    const int m_id;
    const DecoderSettings m_settings;
    const bool m_decodes;
    const Receiver m_receiver;
    std::optional<H264MISBPacket> m_packet; ///< that is being put together
    int m_packetCounter = 0;
    bool m_isUnbound = false;                                 ///< the packet that started last
    bool m_hasReportedGap = false, m_hasReportedLoss = false; ///< since then

    std::atomic<int> m_waiting = 0; ///< for the thread
    PictureDecoder m_decoder;       ///< of the thread
    boost::asio::thread_pool m_thread{1};
};
