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

/// The pictures of a USB3 Vision camera. Each comes as a leader, the payload in one or more transfers,
/// and a trailer. Transfers are queued ahead, in the thread that receives; whoever serves libusb's events
/// (`U3VEventThread`) puts down what came.
class U3VStream : public GenicamStream {
    Q_OBJECT

public:
    U3VStream(std::shared_ptr<U3VPort> port, const U3VConfig& settings, CameraServices& services);
    ~U3VStream() override;

    bool start() override;
    bool stop() override;
    bool processPackets() override;
    /// The camera sends as soon as its acquisition starts.
    bool startStreaming() override { return true; }
    bool stopStreaming() override;
    void abort() override;
    void sendLogMessage(CameraServices::Severity severity, const QString& title,
                        const QString& text) override;

    /// Before the first start, with what the camera's features announce for one picture; 0: nothing. What
    /// `abort` has ended may begin again. Between `stop` and another `start` no picture is lost that has
    /// come.
    void arm(std::int64_t announcedPayload);
    /// The camera's part of it ends.
    void disableStreaming();

    struct Problems {
        std::uint64_t droppedFrames = 0;
        int restarts = 0;
    };
    /// Since the last call.
    Problems takeProblems();

signals:
    /// Nothing comes any more: the acquisition must start anew. Once for each start.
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

    // `m_mutex` is held.

    bool canQueueTransfer() const;
    void queueTransfers();
    std::shared_ptr<Block> makeBlock() const;
    /// Returns a `libusb_error`.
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

    // Set while nothing is received.
    std::int64_t m_announcedPayload = 0;
    std::uint64_t m_registers = 0;
    // A picture has three sizes. Its pixels fill `bufferSize()` bytes; the camera sends `m_payloadSize`,
    // which may have more behind them; its transfers have room for `m_blockSize`, as they end at whole
    // packets. The last payload transfer has room for one more packet if it also receives the empty packet
    // that follows the payload.
    std::uint64_t m_payloadSize = 0;
    std::uint64_t m_blockSize = 0;
    /// The transfers of one picture.
    std::vector<Step> m_steps;
    // What the transfers have shown of this camera; it takes another start to heed it.
    /// A payload that fills its transfers is followed by an empty packet.
    bool m_endsEmpty = false;
    /// `size` bytes come where so many are announced.
    struct {
        std::uint64_t announced = 0, size = 0;
    } m_sentPayload;
    std::optional<USBDevice::Claim> m_claim;

    /// The receiving thread's own.
    std::uint64_t m_frameNumber = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by `m_mutex`.
    bool m_isStopping = false;
    /// Between `start` and `stop`.
    bool m_isReceiving = false;
    /// Nothing more is queued until the next start.
    bool m_isStalled = false;
    /// The system takes no more transfers until one has ended.
    bool m_isSystemFull = false;
    // Once for each arming.
    bool m_hasReportedMemoryShortage = false, m_hasReportedSlowHost = false;
    std::list<Transfer> m_inFlight;
    std::uint64_t m_bytesInFlight = 0;
    std::list<std::shared_ptr<Block>> m_complete;
    /// The picture that is being queued, and the step that comes next.
    std::shared_ptr<Block> m_nextBlock;
    std::size_t m_nextStep = 0;
    std::chrono::steady_clock::time_point m_lastProgress;
    std::optional<std::uint64_t> m_lastBlockId;
    CameraClock m_clock;
    std::ptrdiff_t m_consecutiveErrors = 0;
    Problems m_problems;
};
