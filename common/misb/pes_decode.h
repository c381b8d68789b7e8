#pragma once

#include "common/misb/picture_decoder.h"

#include <boost/asio/thread_pool.hpp>

#include <functional>
#include <span>

struct DecoderSettings {
    bool enableHardware = true;
    bool enableDecodeOutput = true;          ///< logs each packet
    std::uint32_t bitStreamSize = 5'242'880; ///< maximum size of a payload

    /// Reads the library's settings file. Throws if a value is invalid.
    static DecoderSettings read();
};

/// Puts the PES packets of one stream together, and passes on the pictures in them. A `PictureDecoder`
/// decodes the pictures on another thread, so that the next packets can arrive in the meantime. Packets with
/// a gap are dropped.
class PESDecode {
public:
    using Receiver = std::function<void(DecoderFrameInfo)>;

    /// If `decodes` is false, payloads are passed on as they are received.
    PESDecode(int id, const DecoderSettings& settings, bool decodes, Receiver receiver);

    /// Returns true if a transport packet is the first one of a picture. Returns false for metadata, which
    /// isn't passed on.
    static bool beginsPicture(const std::uint8_t* packet);

    /// Processes the next transport packet of the stream.
    void push(const std::uint8_t* packet);
    /// Thread-safe.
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
    std::optional<H264MISBPacket> m_packet; ///< the one being assembled
    int m_packetCounter = 0;
    bool m_isUnbound = false;                                 ///< length unknown until the next packet
    bool m_hasReportedGap = false, m_hasReportedLoss = false; ///< since the current packet started

    std::atomic<int> m_waiting = 0; ///< number of packets that wait for the thread
    PictureDecoder m_decoder;       ///< used only on the thread
    boost::asio::thread_pool m_thread{1};
};
