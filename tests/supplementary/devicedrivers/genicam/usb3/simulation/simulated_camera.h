#pragma once

#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/usb_bus.h"

#include <cstdint>
#include <cstring>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <thread>
#include <vector>

/// A USB3 Vision camera as the bus sees it. It has registers, which are accessed through the control
/// endpoints, and sends pictures and events. In the picture of block n, the byte with the index i is
/// `pixel(n, i)`.
class SimulatedCamera : public UsbFunction {
public:
    // Addresses of its registers.
    enum Address : std::uint64_t {
        Memory = 0x10000,
        Technology = 0x20000,
        Stream = 0x21000,
        Events = 0x22000,
        Features = 0x23000,
        Width = Features,
        Height = Features + 0x04,
        PixelFormat = Features + 0x08,
        PayloadSize = Features + 0x0C,
        AcquisitionStart = Features + 0x10,
        AcquisitionStop = Features + 0x14,
        TransportLocked = Features + 0x18,
        ExposureTime = Features + 0x1C,
        EventNotification = Features + 0x20,
        Manifest = 0x24000,
        Description = 0x30000,
        End = 0x40000,
    };
    /// The camera's clock: the time when it was last read, which is when the first block begins, and the
    /// duration of each block.
    static constexpr std::uint64_t firstTimestamp = 1'000'000, nanosecondsOfBlock = 10'000'000;
    /// What can happen to a block.
    enum class Fault {
        None,
        Missing,
        Cut,
        WithoutPayload,
        Halt,
        EndsEarly,
        EndsEarlyWithChunkData,
        /// The camera's buffer is full, so it ends the block early and reports an error.
        Overflow,
    };
    /// Peculiarities of some cameras on the market. The simulated camera only has those that were passed to
    /// `learn`.
    enum class Habit {
        /// There is also an empty packet after a payload that fills its transfers.
        EndsWithAnEmptyPacket,
        /// After a stop, the camera sends nothing until its stream's endpoint has been halted and cleared.
        StaysDarkAfterAStop,
        /// The camera announces twice the size that it needs, and doesn't mark the end of the payload.
        AnnouncesTwice,
        ReportsNoSizesAtFirst,
    };
    struct Command {
        std::uint16_t code;
        std::uint64_t address;
        std::uint32_t length;
    };

    SimulatedCamera(const std::string& serial, std::uint32_t width, std::uint32_t height);
    ~SimulatedCamera() override;

    void learn(Habit habit);
    /// Sends pictures with only this number of bytes, without announcing it.
    void sendOnly(std::size_t bytes);
    /// A block that ends early has the first quarter of its rows.
    static constexpr std::uint32_t earlyDivisor = 4;

    static std::uint8_t pixel(std::uint64_t block, std::size_t index) {
        return std::uint8_t((block + index) % 251);
    }

    template <typename Value>
    Value get(std::uint64_t address) const {
        const std::lock_guard lock(bus().mutex);
        return value<Value>(address);
    }
    template <typename Value>
    void set(std::uint64_t address, Value value) {
        const std::lock_guard lock(bus().mutex);
        std::memcpy(m_memory.data() + address, &value, sizeof value);
    }
    std::vector<Command> takeCommands();
    /// Sends an event as soon as the host is waiting for one.
    void sendEvent(std::vector<std::uint8_t> packet,
                   libusb_transfer_status status = LIBUSB_TRANSFER_COMPLETED);

    // Protected by the bus' mutex, or set before the camera is plugged in.

    std::map<std::uint64_t, Fault> faults;
    /// Number of replies that are sent before the next acknowledge: pending ones, and late ones to previous
    /// commands.
    int pendingAcknowledges = 0;
    int lateAcknowledges = 0;
    bool rejectsCommands = false;
    /// The largest transfer that the camera accepts, in bytes.
    std::uint32_t maxTransferSize = 1u << 31;
    std::chrono::microseconds framePause{2000};
    /// Number of pixels in each row that are only padding, according to the leader.
    std::uint16_t rowPadding = 0;
    /// Size of each transfer of the latest complete picture.
    std::vector<int> streamTransfers;
    std::uint32_t highestExposure = 0;

private:
    using Bytes = std::vector<std::uint8_t>;

    template <typename Value>
    Value value(std::uint64_t address) const {
        Value result;
        std::memcpy(&result, m_memory.data() + address, sizeof result);
        return result;
    }
    template <typename Value>
    void put(std::uint64_t address, Value value) {
        std::memcpy(m_memory.data() + address, &value, sizeof value);
    }
    void putText(std::uint64_t address, const std::string& text);

    int takeCommand(const std::uint8_t* bytes, int length) override;
    int writeResponse(std::uint8_t* bytes, int length) override;
    void haltCleared() override;
    void unplugged() override;
    void written(std::uint64_t address);

    void stream();
    bool isStreaming() const;
    void sendBlock(std::unique_lock<std::mutex>& lock, std::uint64_t id, Fault fault);
    bool send(std::unique_lock<std::mutex>& lock, const std::uint8_t* bytes, std::size_t length);
    bool endPayload(std::unique_lock<std::mutex>& lock, std::size_t sentSize);
    /// Returns null if the block is no longer needed.
    libusb_transfer* waitForTransfer(std::unique_lock<std::mutex>& lock);
    void endTransfer();
    bool has(Habit habit) const { return m_habits.contains(habit); }

    /// Size of the payload that is really sent, in bytes.
    std::size_t m_payload;
    std::set<Habit> m_habits;
    Bytes m_memory = Bytes(End);
    std::vector<Command> m_commands;
    std::deque<Bytes> m_acknowledges;
    Bytes m_pattern;
    std::vector<int> m_transferSizes;
    /// Number of bytes in the transfer that was queued first.
    std::size_t m_filled = 0;
    bool m_isDark = false;
    std::uint64_t m_nextBlock = 0;
    /// Number of acquisitions so far, and the acquisition of the block being sent.
    int m_run = 0, m_runOfBlock = 0;
    bool m_isEnding = false;
    std::thread m_thread;
};
