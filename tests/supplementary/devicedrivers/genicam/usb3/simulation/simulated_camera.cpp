/*
 * Plays a camera on the simulated bus. Commands from the host read and write a register memory,
 * and a thread of the camera's own sends pictures into the transfers that the host has queued. The
 * two sides meet in the registers: a write can start, restart or stop the stream, and
 * `bus().changed` wakes the thread to look again. The bus's mutex guards this state. Functions
 * that take a `Lock` release it only while they wait, and the command functions don't lock at all,
 * so their caller has to hold the mutex.
 */
#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/simulated_camera.h"

#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/description.h"

#include <algorithm>
#include <utility>

namespace {

using Lock = std::unique_lock<std::mutex>;

constexpr std::uint32_t leaderMagic = 0x4C563355, trailerMagic = 0x54563355, controlMagic = 0x43563355;
constexpr int leaderSize = 52, trailerSize = 32;
// A packet with fewer bytes than this ends the transfer that it arrives in.
constexpr std::size_t packetSize = 1024;

// Offsets of the stream's registers.
constexpr int control = 0x04, requiredPayload = 0x08, requiredLeader = 0x10, requiredTrailer = 0x14,
              maximumLeader = 0x18, transferSize = 0x1C, transferCount = 0x20, finalSize1 = 0x24,
              finalSize2 = 0x28, maximumTrailer = 0x2C;

template <typename Value>
void setField(std::vector<std::uint8_t>& bytes, int offset, Value value) {
    // Copying bytes allows offsets that aren't aligned for the type, such as 8 bytes at offset 20.
    // The type of `value` decides how many bytes are written, so callers name it where a literal
    // would have the wrong size.
    std::memcpy(bytes.data() + offset, &value, sizeof value);
}

template <typename Value>
Value field(const std::uint8_t* bytes, int offset) {
    Value value;
    std::memcpy(&value, bytes + offset, sizeof value);
    return value;
}

} // namespace

SimulatedCamera::SimulatedCamera(const std::string& serial, std::uint32_t width, std::uint32_t height)
    : m_payload(width * height) {
    constexpr std::uint32_t mono8 = 0x01080001;
    const auto payload = std::uint32_t(m_payload);
    putText(0x0004, "Ostrel");
    putText(0x0044, "Test Camera");
    putText(0x0144, serial);
    put<std::uint64_t>(0x01C4, 1 << 9);
    put<std::uint32_t>(0x01CC, 200);
    // The host finds its way from here: these two addresses lead to the manifest and the
    // technology registers, and the latter lead to those of the stream and the events.
    put<std::uint64_t>(0x01D0, Manifest);
    put<std::uint64_t>(0x01D8, Technology);

    put<std::uint64_t>(Technology + 0x04, 1 << 1);
    // `takeCommand` enforces the same limit, whatever a test writes here.
    put<std::uint32_t>(Technology + 0x14, 1024);
    put<std::uint64_t>(Technology + 0x20, Stream);
    put<std::uint64_t>(Technology + 0x2C, Events);
    put<std::uint32_t>(Events + 0x04, 1024);

    put<std::uint32_t>(Stream, 10 << 24);
    put<std::uint64_t>(Stream + requiredPayload, payload);
    put<std::uint32_t>(Stream + requiredLeader, leaderSize);
    put<std::uint32_t>(Stream + requiredTrailer, trailerSize);

    put(Width, width);
    put(Height, height);
    put(PixelFormat, mono8);
    put(PayloadSize, payload);
    put<std::uint32_t>(ExposureTime, 500);
    put<std::uint32_t>(EventNotification, 1);

    // One entry, which begins after the 8 bytes of this count. The description's address is 8
    // bytes into the entry, and its size 16 bytes. The size leaves out the terminating zero.
    put<std::uint64_t>(Manifest, 1);
    put<std::uint64_t>(Manifest + 8 + 8, Description);
    put<std::uint64_t>(Manifest + 8 + 16, sizeof cameraDescription - 1);
    putText(Description, cameraDescription);

    // Block n is sent from offset n % 251 of the pattern, so pictures differ without being
    // generated each time. The extra 251 bytes keep the highest offset, 250, within the pattern
    // for a whole payload.
    constexpr std::size_t period = 251;
    m_pattern.resize(payload + period);
    for (std::size_t index = 0; index < m_pattern.size(); ++index)
        m_pattern[index] = pixel(0, index);
    // The thread starts last, because it uses the registers and the pattern filled above.
    m_thread = std::thread([this] { stream(); });
}

SimulatedCamera::~SimulatedCamera() {
    {
        // The lock must be gone before `join`, since the thread needs the mutex to return from its
        // wait. The flag also makes `isStreaming` false, which ends a block that is waiting for
        // transfers.
        const Lock lock(bus().mutex);
        m_isEnding = true;
        bus().changed.notify_all();
    }
    m_thread.join();
}

// The text must fit into the memory behind `address`. No terminating zero is written.
void SimulatedCamera::putText(std::uint64_t address, const std::string& text) {
    std::copy(text.begin(), text.end(), m_memory.begin() + std::ptrdiff_t(address));
}

void SimulatedCamera::learn(Habit habit) {
    const Lock lock(bus().mutex);
    m_habits.insert(habit);
    if (habit == Habit::ReportsNoSizesAtFirst)
        for (int size : {requiredLeader, requiredTrailer})
            put<std::uint32_t>(Stream + size, 0);
    // Only the announced size doubles. A camera that sends 2,000,000 bytes then announces
    // 4,000,000, so the host's transfers aren't filled.
    if (habit == Habit::AnnouncesTwice) {
        put<std::uint64_t>(Stream + requiredPayload, 2 * m_payload);
        put(PayloadSize, std::uint32_t(2 * m_payload));
    }
}

// The registers keep the size announced before, so the host isn't told of the change.
void SimulatedCamera::sendOnly(std::size_t bytes) {
    const Lock lock(bus().mutex);
    m_payload = bytes;
}

// Control

std::vector<SimulatedCamera::Command> SimulatedCamera::takeCommands() {
    const Lock lock(bus().mutex);
    return std::exchange(m_commands, {});
}

int SimulatedCamera::takeCommand(const std::uint8_t* bytes, int length) {
    constexpr std::uint16_t readMemory = 0x0800, writeMemory = 0x0802, invalidAddress = 0x8003;
    constexpr int headerSize = 20, maxSize = 1024;
    // Such a command fails as a transfer. It is neither recorded nor acknowledged, unlike one with
    // a bad address, which gets a reply with an error status.
    if (length < headerSize || length > maxSize || field<std::uint32_t>(bytes, 0) != controlMagic)
        return LIBUSB_ERROR_PIPE;
    const auto code = field<std::uint16_t>(bytes, 6), id = field<std::uint16_t>(bytes, 10);
    const auto address = field<std::uint64_t>(bytes, 12);
    // A read states its size at byte 22. The size of a write is what follows the header: a command
    // of 1012 bytes writes 992.
    const std::uint32_t size = code == readMemory ? field<std::uint16_t>(bytes, 22) : length - headerSize;
    m_commands.push_back({code, address, size});

    // Registers with 8 bytes can only be read as a whole.
    constexpr std::uint64_t longOnes[] = {Technology + 0x04, Technology + 0x20, Technology + 0x2C};
    // True if a short access overlaps one of these registers. For example, 4 bytes at `Technology
    // + 0x24` touch the second half of the register at 0x20 and are rejected.
    const bool isHalf = size < 8 && std::ranges::any_of(longOnes, [&](std::uint64_t registerAddress) {
                            return address + size > registerAddress && address < registerAddress + 8;
                        });
    // The check against `End` also keeps the copies below within the memory.
    const bool isRejected = rejectsCommands || isHalf || address + size > End;
    const auto addAcknowledge = [&](std::uint16_t status, std::uint16_t acknowledgeCode,
                                    std::uint16_t acknowledgedId, const Bytes& rest) {
        constexpr int acknowledgeHeader = 12;
        Bytes packet(acknowledgeHeader + rest.size());
        setField(packet, 0, controlMagic);
        setField(packet, 4, status);
        setField(packet, 6, acknowledgeCode);
        setField(packet, 8, std::uint16_t(rest.size()));
        setField(packet, 10, acknowledgedId);
        std::copy(rest.begin(), rest.end(), packet.begin() + acknowledgeHeader);
        m_acknowledges.push_back(packet);
    };
    // The order of the replies matters: first the late ones with the previous command's ID, then
    // the pending ones with this ID, and finally the real answer. Both counters end at 0, so the
    // next command is answered normally.
    for (; lateAcknowledges > 0; --lateAcknowledges)
        addAcknowledge(0, code + 1, std::uint16_t(id - 1), Bytes(4));
    for (int delay = 0; delay < pendingAcknowledges; ++delay)
        addAcknowledge(0, 0x0805, id, {0, 0, 10, 0});
    pendingAcknowledges = 0;
    if (isRejected) {
        addAcknowledge(invalidAddress, code + 1, id, {});
    } else if (code == writeMemory) {
        std::copy_n(bytes + headerSize, size, m_memory.begin() + std::ptrdiff_t(address));
        // The effects of the write take place before its acknowledge is queued, so a host that has
        // the reply sees the new state.
        written(address);
        addAcknowledge(0, code + 1, id, {0, 0, std::uint8_t(size), std::uint8_t(size >> 8)});
    } else {
        const auto first = m_memory.begin() + std::ptrdiff_t(address);
        addAcknowledge(0, code + 1, id, Bytes(first, first + size));
    }
    // A rejected command counts as transferred too. The host learns of the rejection from the
    // acknowledge.
    return length;
}

int SimulatedCamera::writeResponse(std::uint8_t* bytes, int length) {
    // Doesn't wait: without a queued reply, the host gets the timeout at once.
    if (m_acknowledges.empty())
        return LIBUSB_ERROR_TIMEOUT;
    const Bytes acknowledge = m_acknowledges.front();
    // The reply is removed before its size is checked, so one that is too long for the host's
    // buffer is lost.
    m_acknowledges.pop_front();
    if (int(acknowledge.size()) > length)
        return LIBUSB_ERROR_OVERFLOW;
    std::copy(acknowledge.begin(), acknowledge.end(), bytes);
    return int(acknowledge.size());
}

// Carries out what a write to a register causes. Only the address at which the write begins
// counts, not the other registers that it may cover.
void SimulatedCamera::written(std::uint64_t address) {
    constexpr std::uint64_t timestampLatch = 0x01F8;
    if (address == timestampLatch)
        put<std::uint64_t>(0x01F0, firstTimestamp);
    if (address == Stream + finalSize1)
        put(address, std::min(value<std::uint32_t>(address), maxTransferSize));
    if (address == ExposureTime)
        highestExposure = std::max(highestExposure, value<std::uint32_t>(ExposureTime));
    if (address == AcquisitionStart) {
        m_nextBlock = 0;
        // The new number makes `waitForTransfer` give up a block of the previous run, even if the
        // camera wasn't stopped in between.
        ++m_run;
    }
    if (address == AcquisitionStop) {
        // The stop is visible in the start register, which `isStreaming` checks. The stop register
        // resets itself.
        put<std::uint32_t>(AcquisitionStart, 0);
        put<std::uint32_t>(AcquisitionStop, 0);
        m_isDark = has(Habit::StaysDarkAfterAStop);
    }
    bus().changed.notify_all();
}

void SimulatedCamera::haltCleared() {
    // With the habit `StaysDarkAfterAStop`, a new start isn't enough for pictures. The host has to
    // clear the halt as well.
    m_isDark = false;
}

void SimulatedCamera::unplugged() {
    // A camera that is plugged in again is idle and has no old replies. Other registers, such as
    // the exposure, keep their values.
    put<std::uint32_t>(AcquisitionStart, 0);
    put<std::uint32_t>(Stream + control, 0);
    m_acknowledges.clear();
    isHalted = false;
    bus().changed.notify_all();
}

// Pictures and events

bool SimulatedCamera::isStreaming() const {
    // The host must have switched on both the acquisition and the stream, in either order.
    return !m_isEnding && !m_isDark && value<std::uint32_t>(AcquisitionStart) == 1 &&
           value<std::uint32_t>(Stream + control) == 1;
}

void SimulatedCamera::stream() {
    Lock lock(bus().mutex);
    while (!m_isEnding) {
        bus().changed.wait(lock, [this] { return m_isEnding || isStreaming(); });
        if (m_isEnding)
            return;
        // The number is used up before the fault is known, so a missing block leaves a gap in the
        // IDs.
        const std::uint64_t id = m_nextBlock++;
        const auto fault = faults.find(id);
        sendBlock(lock, id, fault == faults.end() ? Fault::None : fault->second);
        if (fault != faults.end())
            faults.erase(fault);
        const auto pause = framePause;
        // Other changes to the bus don't shorten the pause. Only the camera's end does.
        bus().changed.wait_for(lock, pause, [this] { return m_isEnding; });
    }
}

void SimulatedCamera::sendBlock(Lock& lock, std::uint64_t id, Fault fault) {
    if (fault == Fault::Missing)
        return;
    if (fault == Fault::Halt) {
        isHalted = true;
        // All queued transfers fail together. The thread then waits until the halt is cleared or
        // the stream ends, and this block is never sent.
        for (; !streamQueue.empty(); streamQueue.pop_front())
            bus().complete(streamQueue.front(), LIBUSB_TRANSFER_STALL, 0);
        bus().changed.wait(lock, [this] { return !isHalted || !isStreaming(); });
        return;
    }
    m_transferSizes.clear();
    m_filled = 0;
    // Ties the block to the current run, so that a restart during one of the waits below can be
    // noticed.
    m_runOfBlock = m_run;
    Bytes leader(leaderSize);
    setField(leader, 0, leaderMagic);
    setField(leader, 8, id);
    setField<std::uint16_t>(leader, 18, 1);
    // The time follows from the ID alone, so it begins at `firstTimestamp` again after a restart.
    setField<std::uint64_t>(leader, 20, firstTimestamp + id * nanosecondsOfBlock);
    setField(leader, 36, value<std::uint32_t>(Height));
    setField(leader, 48, rowPadding);
    // The leader is cut off if it doesn't fit into the host's buffer.
    leader.resize(std::min<std::size_t>(leader.size(), value<std::uint32_t>(Stream + maximumLeader)));
    if (!send(lock, leader.data(), leader.size()))
        return;
    constexpr std::size_t chunkDataSize = 100;
    const bool hasChunkData = fault == Fault::EndsEarlyWithChunkData;
    const bool isEarly = hasChunkData || fault == Fault::EndsEarly || fault == Fault::Overflow;
    const std::uint32_t divisor = isEarly ? earlyDivisor : 1;
    // The trailer reports this size, while `sentPayload` is what really arrives. They differ for
    // `Cut`: with 2,000,000 bytes reported, 1,999,999 are sent. An early end divides both the
    // payload and the trailer's height, and chunk data adds 100 bytes.
    const std::size_t payload = m_payload / divisor + (hasChunkData ? chunkDataSize : 0);
    const std::size_t sentPayload = payload - (fault == Fault::Cut ? 1 : 0);
    // If the block is no longer wanted, its trailer isn't sent either. With `WithoutPayload`, the
    // trailer follows the leader directly but still reports the full size.
    if (fault != Fault::WithoutPayload &&
        (!send(lock, m_pattern.data() + id % 251, sentPayload) || !endPayload(lock, sentPayload)))
        return;
    Bytes trailer(trailerSize);
    setField(trailer, 0, trailerMagic);
    setField<std::uint16_t>(trailer, 16, fault == Fault::Overflow ? 0xA101 : 0);
    setField<std::uint64_t>(trailer, 20, payload);
    setField(trailer, 28, value<std::uint32_t>(Height) / divisor);
    trailer.resize(std::min<std::size_t>(trailer.size(), value<std::uint32_t>(Stream + maximumTrailer)));
    // Set only after a whole block, so it keeps the sizes of the last complete one.
    if (send(lock, trailer.data(), trailer.size()))
        streamTransfers = m_transferSizes;
}

/// Sends the bytes in packets, which fill the transfers in the order in which they were queued. Waits if
/// there are no transfers. A transfer ends when it is full, or after a packet that isn't.
bool SimulatedCamera::send(Lock& lock, const std::uint8_t* bytes, std::size_t length) {
    for (std::size_t sent = 0; sent < length;) {
        libusb_transfer* const transfer = waitForTransfer(lock);
        if (!transfer)
            return false;
        const std::size_t size = std::min(length - sent, std::size_t(transfer->length) - m_filled);
        std::memcpy(transfer->buffer + m_filled, bytes + sent, size);
        m_filled += size;
        sent += size;
        // The leader's 52 bytes end their transfer because they don't fill a packet. After 307,200
        // bytes, which are exactly 300 packets, a transfer with room left stays open, and
        // `endPayload` decides what becomes of it.
        if (m_filled == std::size_t(transfer->length) || (sent == length && length % packetSize != 0))
            endTransfer();
    }
    return true;
}

/// Sends an empty packet if the payload of `sentSize` bytes needs one to end its transfer, or if it is the
/// camera's habit. Returns false if the block is no longer wanted.
bool SimulatedCamera::endPayload(Lock& lock, std::size_t sentSize) {
    const bool endedWithShortPacket = sentSize % packetSize != 0;
    if (endedWithShortPacket)
        return true;
    // A camera knows the sizes in its registers, but not those of the computer's transfers.
    const auto size = [this](int address) { return std::size_t(value<std::uint32_t>(Stream + address)); };
    // True if the payload fills all the transfers that the host has announced in the registers.
    const bool isFull =
        sentSize >= size(transferSize) * size(transferCount) + size(finalSize1) + size(finalSize2);
    // A full payload gets an empty packet only by habit. One that isn't full gets it normally, but
    // not with `AnnouncesTwice`, where the trailer then continues in the transfer left open.
    if (isFull ? !has(Habit::EndsWithAnEmptyPacket) : has(Habit::AnnouncesTwice))
        return true;
    // The empty packet needs a transfer too. If the last one was completed, it uses up the next
    // one with 0 bytes.
    if (!waitForTransfer(lock))
        return false;
    endTransfer();
    return true;
}

libusb_transfer* SimulatedCamera::waitForTransfer(Lock& lock) {
    const auto isOver = [this] { return !isStreaming() || m_run != m_runOfBlock; };
    bus().changed.wait(lock, [&] { return !streamQueue.empty() || isOver(); });
    // Checked again after the wait, and before the queue: data of an old run must not get into a
    // transfer that was queued for the new one.
    return isOver() ? nullptr : streamQueue.front();
}

void SimulatedCamera::endTransfer() {
    libusb_transfer* const transfer = streamQueue.front();
    streamQueue.pop_front();
    // Records the length that the host asked for, not the number of bytes received.
    m_transferSizes.push_back(transfer->length);
    const auto size = int(std::exchange(m_filled, 0));
    // As in libusb, a transfer that isn't full is an error only if its flags say so. The host gets
    // the real size in both cases.
    const bool isShort = size < transfer->length && transfer->flags & LIBUSB_TRANSFER_SHORT_NOT_OK;
    bus().complete(transfer, isShort ? LIBUSB_TRANSFER_ERROR : LIBUSB_TRANSFER_COMPLETED, size);
}

void SimulatedCamera::sendEvent(Bytes packet, libusb_transfer_status status) {
    Lock lock(bus().mutex);
    // Blocks without a time limit until the host has queued a transfer for events, so the host
    // must be receiving them. The packet must fit into that transfer's buffer.
    bus().changed.wait(lock, [this] { return !eventQueue.empty(); });
    libusb_transfer* const transfer = eventQueue.front();
    eventQueue.pop_front();
    std::copy(packet.begin(), packet.end(), transfer->buffer);
    bus().complete(transfer, status, int(packet.size()));
}
