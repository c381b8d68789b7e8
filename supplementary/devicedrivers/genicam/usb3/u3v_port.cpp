/*
 * Splits memory accesses on a camera into commands that fit its transfer limit and exchanges them
 * one at a time over the USB control interface. `read` and `write` cut the data into pieces,
 * `sendCommand` builds and sends one packet per piece, and `waitForAcknowledge` collects the
 * matching reply or throws. The constructor already uses this path with the default limit and
 * timeout, then replaces both with values derived from the camera's registers.
 */
#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_registers.h"

#include <QDataStream>

#include <algorithm>
#include <cstring>

using GenICam_3_1::NoResponseException;
using GenICam_3_1::RequestRejectedException;

namespace {

constexpr int headerSize = 12, addressSize = 8;
constexpr char noResponse[] = "The camera doesn't answer.";

/// Calls `piece` for parts of the data that fit into one command, after its header. Their size is a multiple
/// of 16 bytes, except for the last one.
template <typename Piece>
void forEachPiece(std::uint32_t maxTransferSize, std::uint32_t commandHeader, std::size_t length,
                  Piece piece) {
    constexpr std::uint32_t line = 16;
    // A limit of 1024 gives pieces of 1008 bytes for reads (1012 rounded down) and 992 for writes
    // (1004 rounded down). The limit must exceed the header by at least 16, or the piece size
    // would be 0 and the loop endless.
    const std::size_t maxPieceSize = (maxTransferSize - commandHeader) / line * line;
    for (std::size_t offset = 0; offset < length; offset += maxPieceSize)
        piece(offset, std::min(maxPieceSize, length - offset));
}

} // namespace

U3VPort::U3VPort(std::shared_ptr<USBDevice> device) : m_device(std::move(device)) {
    using namespace U3VRegister;
    constexpr std::uint64_t hasTechnologyRegisters = 1 << 9;
    if (!(U3VRegister::read<std::uint64_t>(*this, DeviceCapability) & hasTechnologyRegisters))
        throw GenICam_3_1::LogicalErrorException("The camera lacks the registers of USB3 Vision.");
    const auto technology = U3VRegister::read<std::uint64_t>(*this, TechnologyRegisters);
    const auto reportedSize = U3VRegister::read<std::uint32_t>(*this, technology + MaximumCommandTransfer);
    const auto responseTime = U3VRegister::read<std::uint32_t>(*this, MaximumResponseTime);
    // A smaller command can't contain 16 bytes of data.
    constexpr std::uint32_t minSize = 36, maxSize = 1 << 16;
    // A smaller reported size leaves the default in place. The upper bound keeps piece sizes and
    // packet lengths within their 16-bit fields: the largest read piece is 65520 bytes.
    if (reportedSize >= minSize)
        m_maxTransferSize = std::min(reportedSize, maxSize);
    m_timeout = std::clamp(std::chrono::milliseconds(responseTime), CameraTimeout::acknowledge,
                           CameraTimeout::command);
}

void U3VPort::read(void* bytes, std::uint64_t address, std::size_t length) {
    // Collects all pieces first, so the caller's buffer stays untouched if a command throws.
    QByteArray found;
    forEachPiece(m_maxTransferSize, headerSize, length, [&](std::size_t offset, std::size_t size) {
        // Two zero bytes, then the 16-bit byte count: 100 bytes are requested as 00 00 64 00.
        QByteArray wanted(4, 0);
        qToLittleEndian(std::uint16_t(size), wanted.data() + 2);
        found += sendCommand(ReadMemory, address + offset, wanted, int(size)).left(int(size));
    });
    std::memcpy(bytes, found.constData(), length);
}

void U3VPort::write(const void* bytes, std::uint64_t address, std::size_t length) {
    // Pieces that were acknowledged before a later one throws stay written.
    forEachPiece(m_maxTransferSize, headerSize + addressSize, length,
                 [&](std::size_t offset, std::size_t size) {
                     sendCommand(WriteMemory, address + offset,
                                 QByteArray(static_cast<const char*>(bytes) + offset, int(size)), 0);
                 });
}

QByteArray U3VPort::sendCommand(Command command, std::uint64_t address, const QByteArray& rest,
                                int acknowledgeSize) {
    constexpr std::uint32_t prefix = 0x43563355;
    constexpr std::uint16_t requestAcknowledge = 0x4000;
    // Held until the acknowledge has arrived, so commands don't interleave. It is released between
    // the pieces of a longer access.
    const std::lock_guard lock(m_device->commandMutex());
    if (m_device->isUnplugged())
        throw NoResponseException(noResponse);
    const USBDevice::Claim claim(*m_device, m_device->endpoints().controlInterface);
    const std::uint16_t id = m_nextId++;
    QByteArray packet;
    QDataStream fields(&packet, QIODevice::WriteOnly);
    fields.setByteOrder(QDataStream::LittleEndian);
    // The length field counts what follows the 12-byte header: 8 + 4 = 12 for a read.
    fields << prefix << requestAcknowledge << std::uint16_t(command)
           << std::uint16_t(addressSize + rest.size()) << id << quint64(address);
    // Appended directly, because streaming a QByteArray would insert its length.
    packet += rest;
    if (m_device->controlTransfer(packet.data(), packet.size(), m_timeout, false) < 0)
        throw NoResponseException(noResponse);
    return waitForAcknowledge(command, id, acknowledgeSize);
}

QByteArray U3VPort::waitForAcknowledge(Command command, std::uint16_t id, int acknowledgeSize) {
    constexpr std::uint16_t pendingAcknowledge = 0x0805;
    constexpr int pendingSize = 4, maxLateAcknowledges = 8;
    // Set once, so repeated pending acknowledges can't push the deadline back.
    const auto end = std::chrono::steady_clock::now() + CameraTimeout::command;
    auto timeout = m_timeout;
    for (int lateAcknowledges = 0; lateAcknowledges < maxLateAcknowledges;) {
        // A write expects no data, but a pending acknowledge still needs 4 bytes after the header.
        QByteArray packet(headerSize + std::max(acknowledgeSize, pendingSize), 0);
        const int size = m_device->controlTransfer(packet.data(), packet.size(), timeout, true);
        if (size < headerSize)
            break;
        packet.truncate(size);
        QDataStream fields(packet);
        fields.setByteOrder(QDataStream::LittleEndian);
        std::uint32_t prefix = 0;
        std::uint16_t status = 0, code = 0, length = 0, acknowledgedId = 0;
        fields >> prefix >> status >> code >> length >> acknowledgedId;
        // Compared before the status, which in a late reply belongs to another command.
        if (acknowledgedId != id) {
            // A late reply to a command that has already timed out.
            ++lateAcknowledges;
        } else if (code == pendingAcknowledge) {
            std::uint16_t reserved = 0, delay = 0;
            fields >> reserved >> delay;
            const auto left =
                std::chrono::floor<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            if (left.count() <= 0)
                break;
            // With a delay of 300 ms, a usual timeout of 500 ms and 600 ms left, the next read
            // waits 600 ms.
            timeout = std::min(std::chrono::milliseconds(delay) + m_timeout, left);
        } else if (status != 0) {
            throw RequestRejectedException("The camera refuses this (status " +
                                           QByteArray::number(status, 16).toStdString() + ").");
        } else if (code != command + 1 || size < headerSize + acknowledgeSize) {
            // The expected code is the command plus one, such as 0x0801 for 0x0800.
            throw RequestRejectedException(
                "The camera gave a wrong answer. If that happens again, unplug it and plug it in again.");
        } else {
            return packet.mid(headerSize);
        }
    }
    throw NoResponseException(noResponse);
}
