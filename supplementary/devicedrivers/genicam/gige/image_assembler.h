#pragma once

#include "supplementary/devicedrivers/genicam/gige/gvsp_header.h"
#include "supplementary/devicedrivers/genicam/row_padding.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

/// Puts the packets of a GigE Vision stream together into images, even if packets arrive in the wrong order
/// or more than once. An image is complete when its leader, its trailer and all of its payload have arrived.
/// If the camera ended the image early, the rows that it didn't send are black. Used only on the thread that
/// receives the packets.
class ImageAssembler {
public:
    /// Has a resolution of one nanosecond.
    using Time = std::chrono::system_clock::time_point;

    /// Receives the images.
    class Receiver {
    public:
        virtual ~Receiver() = default;
        /// Returns a buffer for the next image including its padding. If it returns null, the image is lost.
        virtual std::uint8_t* beginImage(const RowPadding& padding) = 0;
        /// `arrival` is the time at which the image's trailer arrived.
        virtual void endImage(Time arrival, std::uint64_t cameraTicks, bool isComplete) = 0;
        virtual void loseImages(std::uint64_t count) = 0;
    };

    /// `imageSize` is the size without padding, in bytes. `packetSize` is the packet size reported by the
    /// camera, or 0. It is used only until the packets themselves show their size. If `keepsIncomplete` is
    /// true, an image is lost only if none of its payload arrives. Missing parts are filled with 0.
    ImageAssembler(Receiver& receiver, std::size_t imageSize, const std::atomic<std::size_t>& packetSize,
                   bool keepsIncomplete = false);

    void take(const GvspHeader& header, const std::uint8_t* payload, std::size_t size, Time arrival);
    /// Called when the stream has ended.
    void finish();
    /// Returns the payload type from the leader, as defined by GigE Vision, or 0 if there was no leader yet.
    std::uint16_t payloadType() const { return m_payloadType; }

    // Most packets arrive in the expected order, so they can be received directly at their final position

    /// The position of one packet's payload in the image.
    struct Slot {
        std::uint8_t* data = nullptr;
        std::size_t size = 0;
        std::uint32_t block = 0;
        std::uint32_t packet = 0;
        bool isExtended = false;

        bool operator==(const Slot&) const = default;
        /// Returns false if a different packet was received there.
        bool isFor(const GvspHeader& header, std::size_t payloadSize) const;
    };
    /// Returns the slot of the packet that is expected after `ahead` other packets. The slot has no data if
    /// its position is unknown, or if the packet has already arrived.
    Slot nextSlot(std::uint32_t ahead) const;
    /// Call this instead of `take` if the packet was received in its slot.
    void takeInPlace(const Slot& slot);

private:
    void begin(const GvspHeader& header, const RowPadding& padding);
    void beginReception(const RowPadding& padding);
    /// Ends an image that isn't complete. It is lost, unless incomplete images are wanted.
    void end();
    void countGap();
    void clearMissing();
    void takeLeader(const GvspHeader& header, const std::uint8_t* payload, std::size_t size);
    void takePayload(const GvspHeader& header, const std::uint8_t* payload, std::size_t size);
    void learnPayloadSize(const GvspHeader& header, std::size_t size);
    Slot slotOf(std::uint32_t packet) const;
    void markReceived(const Slot& slot);
    void endIfComplete();
    bool isEarlyEnd() const;

    Receiver& m_receiver;
    const std::size_t m_plainSize;
    const std::atomic<std::size_t>& m_packetSize;
    const bool m_keepsIncomplete;
    std::uint16_t m_payloadType = 0;
    /// Payload size of all packets except the last one of an image. 0 if it isn't known yet.
    std::size_t m_payloadSize = 0;
    RowPadding m_padding;
    /// Size of the image including row padding, in bytes.
    std::size_t m_imageSize;

    // Images lost between those received

    struct Leader {
        std::uint32_t block = 0;
        std::uint64_t ticks = 0;
        bool operator==(const Leader&) const = default;
    };
    /// The latest leaders. They are needed because networks repeat packets, sometimes late.
    std::array<Leader, 8> m_leaders;
    std::size_t m_nextLeader = 0;
    /// All lost blocks up to this one have been counted.
    std::uint32_t m_countedBlock = 0;
    /// Number of blocks missing between `m_countedBlock` and the current block. They count as lost only after
    /// another packet has confirmed the current block ID.
    std::optional<std::uint32_t> m_gap;

    // The block being received, or the last one

    bool m_isOpen = false;
    bool m_isExtended = false;
    std::uint32_t m_block = 0;
    std::uint8_t* m_image = nullptr;
    bool m_hasLeader = false;
    std::uint64_t m_cameraTicks = 0;
    bool m_hasTrailer = false;
    Time m_arrival;
    /// Packet number of the trailer. The packets from 1 to the one before it are the payload.
    std::uint32_t m_trailerPacket = 0;
    /// Number of rows according to the trailer. 0 if the trailer doesn't have it, or reports an error.
    std::uint32_t m_sentRows = 0;
    /// Whether each packet has arrived. The index is the packet ID, which starts at 1. Empty if there are
    /// none.
    std::vector<bool> m_isReceived;
    std::size_t m_missingBytes = 0;
    /// The highest packet ID received so far, plus 1.
    std::uint32_t m_nextPacket = 1;
};
