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
    /// To the nanosecond.
    using Time = std::chrono::system_clock::time_point;

    /// Who wants the images.
    class Receiver {
    public:
        virtual ~Receiver() = default;
        /// Room for the next image; null: there is none, and it gets lost.
        virtual std::uint8_t* beginImage(const RowPadding& padding) = 0;
        /// `arrival` is its trailer's.
        virtual void endImage(Time arrival, std::uint64_t cameraTicks, bool isComplete) = 0;
        virtual void loseImages(std::uint64_t count) = 0;
    };

    /// `imageSize` is without padding. `packetSize` is what the camera says of it, if anything, and holds
    /// until a packet came that isn't the last of its image: they tell it themselves. With `keepsIncomplete`
    /// an image isn't lost as long as a piece of it has come: the others are 0.
    ImageAssembler(Receiver& receiver, std::size_t imageSize, const std::atomic<std::size_t>& packetSize,
                   bool keepsIncomplete = false);

    void take(const GvspHeader& header, const std::uint8_t* payload, std::size_t size, Time arrival);
    /// The stream has ended.
    void finish();
    /// The standard's number for the kind of data that comes; 0: no leader has told it yet.
    std::uint16_t payloadType() const { return m_payloadType; }

    // Most packets come as expected: they can be received where they belong

    /// Where one packet's payload belongs.
    struct Slot {
        std::uint8_t* data = nullptr;
        std::size_t size = 0;
        std::uint32_t block = 0;
        std::uint32_t packet = 0;
        bool isExtended = false;

        bool operator==(const Slot&) const = default;
        /// False: what was received there is something else.
        bool isFor(const GvspHeader& header, std::size_t payloadSize) const;
    };
    /// Of the packet that comes after `ahead` others. Without data where that isn't known, and where the
    /// packet is there already.
    Slot nextSlot(std::uint32_t ahead) const;
    /// Instead of `take`.
    void takeInPlace(const Slot& slot);

private:
    void begin(const GvspHeader& header, const RowPadding& padding);
    void beginReception(const RowPadding& padding);
    /// Loses the image unless it is whole, or enough.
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
    /// Of each packet but the last of an image; 0: not known yet.
    std::size_t m_payloadSize = 0;
    RowPadding m_padding;
    /// With it.
    std::size_t m_imageSize;

    // What was lost between the images

    struct Leader {
        std::uint32_t block = 0;
        std::uint64_t ticks = 0;
        bool operator==(const Leader&) const = default;
    };
    /// The latest ones: networks repeat packets, some of them late.
    std::array<Leader, 8> m_leaders;
    std::size_t m_nextLeader = 0;
    /// Up to this block all is counted.
    std::uint32_t m_countedBlock = 0;
    /// Between that one and the present one. It counts once something else confirms the present number.
    std::optional<std::uint32_t> m_gap;

    // The block that is being received, or the last one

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
    /// By packet number, from 1 on; empty: none.
    std::vector<bool> m_isReceived;
    std::size_t m_missingBytes = 0;
    /// After the furthest packet so far.
    std::uint32_t m_nextPacket = 1;
};
