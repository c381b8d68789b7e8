#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_registers.h"

#include <QDataStream>

#include <algorithm>
#include <cstring>

using GenICam_3_1::NoAnswerException;
using GenICam_3_1::RefusedException;

namespace {

constexpr int headerSize = 12, addressSize = 8;
constexpr char noAnswer[] = "The camera doesn't answer.";

/// Pieces of at most so much as fits into a command behind its header, in whole lines of memory.
template <typename Piece>
void forEachPiece(std::uint32_t largestTransfer, std::uint32_t commandHeader, std::size_t length,
                  Piece piece) {
    constexpr std::uint32_t line = 16;
    const std::size_t largest = (largestTransfer - commandHeader) / line * line;
    for (std::size_t offset = 0; offset < length; offset += largest)
        piece(offset, std::min(largest, length - offset));
}

} // namespace

U3VPort::U3VPort(std::shared_ptr<USBDevice> device) : m_device(std::move(device)) {
    using namespace U3VRegister;
    constexpr std::uint64_t hasTechnologyRegisters = 1 << 9;
    if (!(U3VRegister::read<std::uint64_t>(*this, DeviceCapability) & hasTechnologyRegisters))
        throw GenICam_3_1::LogicalErrorException("The camera lacks the registers of USB3 Vision.");
    const auto technology = U3VRegister::read<std::uint64_t>(*this, TechnologyRegisters);
    const auto largest = U3VRegister::read<std::uint32_t>(*this, technology + MaximumCommandTransfer);
    const auto responseTime = U3VRegister::read<std::uint32_t>(*this, MaximumResponseTime);
    // With less there is no room for a line of memory.
    constexpr std::uint32_t smallest = 36, sensible = 1 << 16;
    if (largest >= smallest)
        m_largestTransfer = std::min(largest, sensible);
    m_timeout = std::clamp(std::chrono::milliseconds(responseTime), AnswerLimit::usual, AnswerLimit::command);
}

void U3VPort::read(void* bytes, std::uint64_t address, std::size_t length) {
    QByteArray found;
    forEachPiece(m_largestTransfer, headerSize, length, [&](std::size_t offset, std::size_t size) {
        QByteArray wanted(4, 0);
        qToLittleEndian(std::uint16_t(size), wanted.data() + 2);
        found += ask(ReadMemory, address + offset, wanted, int(size)).left(int(size));
    });
    std::memcpy(bytes, found.constData(), length);
}

void U3VPort::write(const void* bytes, std::uint64_t address, std::size_t length) {
    forEachPiece(m_largestTransfer, headerSize + addressSize, length,
                 [&](std::size_t offset, std::size_t size) {
                     ask(WriteMemory, address + offset,
                         QByteArray(static_cast<const char*>(bytes) + offset, int(size)), 0);
                 });
}

QByteArray U3VPort::ask(Command command, std::uint64_t address, const QByteArray& rest, int answerSize) {
    constexpr std::uint32_t prefix = 0x43563355;
    constexpr std::uint16_t wantsAnswer = 0x4000;
    const std::lock_guard lock(m_device->exchangeMutex());
    if (m_device->isLost())
        throw NoAnswerException(noAnswer);
    const USBDevice::Claim claim(*m_device, m_device->endpoints().controlInterface);
    const std::uint16_t id = m_nextId++;
    QByteArray packet;
    QDataStream fields(&packet, QIODevice::WriteOnly);
    fields.setByteOrder(QDataStream::LittleEndian);
    fields << prefix << wantsAnswer << std::uint16_t(command) << std::uint16_t(addressSize + rest.size())
           << id << quint64(address);
    packet += rest;
    if (m_device->controlTransfer(packet.data(), packet.size(), m_timeout, false) < 0)
        throw NoAnswerException(noAnswer);
    return awaitAnswer(command, id, answerSize);
}

QByteArray U3VPort::awaitAnswer(Command command, std::uint16_t id, int answerSize) {
    constexpr std::uint16_t pendingAnswer = 0x0805;
    constexpr int pendingSize = 4, mostLateAnswers = 8;
    const auto end = std::chrono::steady_clock::now() + AnswerLimit::command;
    auto timeout = m_timeout;
    for (int late = 0; late < mostLateAnswers;) {
        QByteArray packet(headerSize + std::max(answerSize, pendingSize), 0);
        const int size = m_device->controlTransfer(packet.data(), packet.size(), timeout, true);
        if (size < headerSize)
            break;
        packet.truncate(size);
        QDataStream fields(packet);
        fields.setByteOrder(QDataStream::LittleEndian);
        std::uint32_t prefix = 0;
        std::uint16_t status = 0, code = 0, length = 0, answeredId = 0;
        fields >> prefix >> status >> code >> length >> answeredId;
        if (answeredId != id) {
            // To a command that was given up.
            ++late;
        } else if (code == pendingAnswer) {
            std::uint16_t reserved = 0, delay = 0;
            fields >> reserved >> delay;
            const auto left =
                std::chrono::floor<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            if (left.count() <= 0)
                break;
            timeout = std::min(std::chrono::milliseconds(delay) + m_timeout, left);
        } else if (status != 0) {
            throw RefusedException("The camera refuses this (status " +
                                   QByteArray::number(status, 16).toStdString() + ").");
        } else if (code != command + 1 || size < headerSize + answerSize) {
            throw RefusedException(
                "The camera gave a wrong answer. If that happens again, unplug it and plug it in again.");
        } else {
            return packet.mid(headerSize);
        }
    }
    throw NoAnswerException(noAnswer);
}
