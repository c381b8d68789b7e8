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

/// A USB3 Vision camera as the bus sees it: registers behind the control endpoints, pictures, events. The
/// picture of block n has `pixel(n, i)` as its byte i.
class SimulatedCamera : public UsbFunction {
public:
    // Where its registers lie.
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
    /// On its clock: when that was asked last, which is when the first block begins, and how long each takes.
    static constexpr std::uint64_t firstTimestamp = 1'000'000, nanosecondsOfBlock = 10'000'000;
    /// What befalls one block.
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
    /// Peculiarities of some cameras on the market. The simulated camera only has those that it was told to
    /// `learn`.
    enum class Habit {
        /// Behind a payload that fills its transfers, too.
        EndsWithAnEmptyPacket,
        /// Until its stream's endpoint was halted and cleared.
        StaysDarkAfterAStop,
        /// Twice the room that it needs; and it doesn't end its payload.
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
    /// Smaller pictures than it could, without announcing that.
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
    /// As soon as something listens.
    void sendEvent(std::vector<std::uint8_t> packet,
                   libusb_transfer_status status = LIBUSB_TRANSFER_COMPLETED);

    // Guarded by the bus' mutex, or set before the camera is plugged in.

    std::map<std::uint64_t, Fault> faults;
    /// Sent before the next acknowledge: pending ones, and late ones to earlier commands.
    int pendingAcknowledges = 0;
    int lateAcknowledges = 0;
    bool rejectsCommands = false;
    /// More than so many bytes in one transfer it doesn't agree to.
    std::uint32_t maxTransferSize = 1u << 31;
    std::chrono::microseconds framePause{2000};
    /// So many pixels of each row are none, it says.
    std::uint16_t rowPadding = 0;
    /// The room in each transfer of the latest whole picture.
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
    /// Null: nobody wants the block any more.
    libusb_transfer* waitForTransfer(std::unique_lock<std::mutex>& lock);
    void endTransfer();
    bool has(Habit habit) const { return m_habits.contains(habit); }

    /// What it really sends.
    std::size_t m_payload;
    std::set<Habit> m_habits;
    Bytes m_memory = Bytes(End);
    std::vector<Command> m_commands;
    std::deque<Bytes> m_acknowledges;
    Bytes m_pattern;
    std::vector<int> m_transferSizes;
    /// Bytes in the transfer that was queued first.
    std::size_t m_filled = 0;
    bool m_isDark = false;
    std::uint64_t m_nextBlock = 0;
    /// Acquisitions so far, and that of the block on its way.
    int m_run = 0, m_runOfBlock = 0;
    bool m_isEnding = false;
    std::thread m_thread;
};
