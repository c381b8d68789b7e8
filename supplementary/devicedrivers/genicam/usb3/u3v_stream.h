#pragma once

#include "supplementary/devicedrivers/genicam/camera_clock.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_registers.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_transfer_layout.h"

#include <list>
#include <memory>
#include <optional>
#include <vector>

/// Receives the pictures of a USB3 Vision camera. Each picture consists of a leader, the payload in one or
/// more transfers, and a trailer. The receiving thread queues transfers in advance. The thread that processes
/// libusb's events (`U3VEventThread`) stores what has arrived.
class U3VStream : public GenicamStream {
    Q_OBJECT

public:
    U3VStream(std::shared_ptr<U3VPort> port, const U3VConfig& settings, CameraServices& services);
    ~U3VStream() override;

    bool start() override;
    bool stop() override;
    bool processPackets() override;
    /// Does nothing, because the camera sends as soon as its acquisition starts.
    bool startStreaming() override { return true; }
    bool stopStreaming() override;
    void abort() override;
    void sendLogMessage(CameraServices::Severity severity, const QString& title,
                        const QString& text) override;

    /// Must be called before the first `start`, and again after `abort`. `announcedPayload` is the size of a
    /// picture's payload according to the camera's features, or 0 if it is unknown. After that, `stop` and
    /// `start` may be called repeatedly, without losing pictures that have already arrived.
    void arm(std::int64_t announcedPayload);
    /// Disables the stream in the camera.
    void disableStreaming();

    struct Problems {
        std::uint64_t droppedFrames = 0;
        int restarts = 0;
    };
    /// Returns the problems since the last call.
    Problems takeProblems();

signals:
    /// There are no more pictures, so the acquisition must be restarted. Emitted only once after each
    /// `start`.
    void sigStartReconnect();

private:
    struct Block;
    struct Transfer;
    enum class Kind { Leader, Payload, EmptyPacket, Trailer };
    struct Step {
        Kind kind;
        std::uint64_t offset;
        std::uint32_t length;
    };

    std::uint32_t get(U3VRegister::Stream offset) const;
    void set(U3VRegister::Stream offset, std::uint32_t value);
    void readClock();
    void agreeOnTransfers();
    void planTransfers(const U3VTransferLayout& layout, std::uint32_t leaderCapacity,
                       std::uint32_t trailerCapacity);
    void deliver(const Block& block);

    // Must be called with `m_mutex` locked, except for `onTransferEnd`, which locks it

    bool canQueueTransfer() const;
    void queueTransfers();
    std::shared_ptr<Block> makeBlock() const;
    /// Returns 0 or a `libusb_error`.
    int submit(const Step& step);
    void handleSubmitError(int problem);

    static void LIBUSB_CALL onTransferEnd(libusb_transfer* usb);
    void takeTransfer(const Transfer& transfer);
    static std::uint64_t endBeforeTrailer(const Transfer& transfer);
    bool isStall(const Transfer& transfer);
    bool readLeader(Block& block, int size);
    void countDrops(std::uint64_t count);
    void beginRestart();

    const std::shared_ptr<U3VPort> m_port;
    const std::shared_ptr<USBDevice> m_device;
    const U3VConfig m_settings;
    CameraServices& m_services;

    // Only changed while nothing is being received.
    std::int64_t m_announcedPayload = 0;
    std::uint64_t m_registers = 0;
    // A picture has three sizes. Its pixels fill `bufferSize()` bytes. The camera sends `m_payloadSize`
    // bytes, which may include other data after the pixels. The transfers have a capacity of `m_blockSize`
    // bytes, because they end at whole packets. The last payload transfer is one packet longer if it also
    // receives the empty packet that follows the payload.
    std::uint64_t m_payloadSize = 0;
    std::uint64_t m_blockSize = 0;
    /// The transfers of one picture.
    std::vector<Step> m_steps;
    // What the transfers have shown about this camera. This takes effect at the next `start`.
    /// True if an empty packet follows a payload that fills its transfers.
    bool m_endsEmpty = false;
    /// The camera sends `size` bytes if it announces `announced` bytes.
    struct {
        std::uint64_t announced = 0, size = 0;
    } m_sentPayload;
    std::optional<USBDevice::Claim> m_claim;

    /// Receiving thread only.
    std::uint64_t m_frameNumber = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    bool m_isStopping = false;
    /// True between `start` and `stop`.
    bool m_isReceiving = false;
    /// If true, nothing more is queued until the next `start`.
    bool m_isStalled = false;
    /// True if the system has rejected a transfer. It is submitted again when another transfer has ended, and
    /// regularly in `processPackets`.
    bool m_isSystemFull = false;
    // Each problem is reported only once after `arm`.
    bool m_hasReportedMemoryShortage = false, m_hasReportedSlowHost = false;
    std::list<Transfer> m_inFlight;
    std::uint64_t m_bytesInFlight = 0;
    std::list<std::shared_ptr<Block>> m_complete;
    /// The picture being queued, and the index of its next transfer in `m_steps`.
    std::shared_ptr<Block> m_nextBlock;
    std::size_t m_nextStep = 0;
    std::chrono::steady_clock::time_point m_lastProgress;
    std::optional<std::uint64_t> m_lastBlockId;
    CameraClock m_clock;
    std::ptrdiff_t m_consecutiveErrors = 0;
    Problems m_problems;
};
