#include "supplementary/devicedrivers/genicam/gige/gige_port.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/camera_timeouts.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"

#include <QDataStream>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <limits>

using GenICam_3_1::NoResponseException;
using GenICam_3_1::RequestRejectedException;

namespace {

constexpr int wordSize = 4;
/// Maximum number of bytes in one datagram. Cameras accept only whole words.
constexpr std::uint64_t maxPieceSize = 256;
constexpr int failFastAttempts = 2;

/// The range of words that contains the given bytes.
struct Words {
    Words(std::uint64_t address, std::size_t length)
        : begin(address / wordSize * wordSize), end((address + length + wordSize - 1) / wordSize * wordSize) {
        constexpr std::uint64_t memoryEnd = std::uint64_t(std::numeric_limits<std::uint32_t>::max()) + 1;
        if (address > memoryEnd || length > memoryEnd - address)
            throw RequestRejectedException("The camera has no memory at this address.");
    }
    template <typename Piece>
    void forEachPiece(Piece piece) const {
        for (std::uint64_t pieceAddress = begin; pieceAddress < end; pieceAddress += maxPieceSize)
            piece(std::uint32_t(pieceAddress), int(std::min(maxPieceSize, end - pieceAddress)));
    }

    bool isRegister(std::size_t length) const { return length == wordSize && end - begin == wordSize; }

    const std::uint64_t begin, end;
};

QByteArray field(std::uint64_t number) {
    QByteArray result;
    QDataStream(&result, QIODevice::WriteOnly) << std::uint32_t(number);
    return result;
}

std::string errorText(std::uint16_t status) {
    constexpr std::uint16_t accessDenied = 0x8006;
    return status == accessDenied
               ? "The camera refuses this: another program controls it."
               : "The camera refuses this (status " + QByteArray::number(status, 16).toStdString() + ").";
}

} // namespace

GigePort::GigePort(const GigeConnection& connection, CameraServices& services)
    : m_connection(connection), m_services(services), m_socket(connection.interfaceName) {
    m_socket.connect(connection.camera, Gvcp::cameraPort);
}

void GigePort::readPendingTimeout() {
    std::chrono::milliseconds pendingTimeout{0};
    try {
        pendingTimeout = std::chrono::milliseconds(GigeRegister::read(*this, GigeRegister::PendingTimeout));
    } catch (const RequestRejectedException&) {
        // The camera doesn't have this register.
    }
    const std::lock_guard lock(m_mutex);
    m_attempts = int(std::clamp(pendingTimeout, CameraTimeout::acknowledge, CameraTimeout::command) /
                     CameraTimeout::acknowledge) +
                 1;
}

void GigePort::read(void* bytes, std::uint64_t address, std::size_t length) {
    const Words words(address, length);
    if (words.isRegister(length)) {
        std::memcpy(bytes, sendCommand(Gvcp::ReadRegister, field(words.begin), wordSize).constData(), length);
        return;
    }
    QByteArray found;
    try {
        words.forEachPiece([&](std::uint32_t pieceAddress, int size) {
            // The reply repeats the address first.
            found += sendCommand(Gvcp::ReadMemory, field(pieceAddress) + field(size), wordSize + size)
                         .mid(wordSize, size);
        });
    } catch (const std::exception&) {
        logVerbose("Failed to connect to camera", "Address: " + QString::number(address, 16));
        throw;
    }
    std::memcpy(bytes, found.constData() + (address - words.begin), length);
}

void GigePort::write(const void* bytes, std::uint64_t address, std::size_t length) {
    const Words words(address, length);
    QByteArray wanted(int(words.end - words.begin), 0);
    // Read the bytes that share a word with the new ones, because they must stay the same.
    if (wanted.size() != int(length))
        read(wanted.data(), words.begin, std::size_t(wanted.size()));
    std::memcpy(wanted.data() + (address - words.begin), bytes, length);
    const Gvcp::Command command = words.isRegister(length) ? Gvcp::WriteRegister : Gvcp::WriteMemory;
    words.forEachPiece([&](std::uint32_t pieceAddress, int size) {
        sendCommand(command, field(pieceAddress) + wanted.mid(int(pieceAddress - words.begin), size), 0);
    });
}

/// Sends a command and returns the payload of its acknowledge. Datagrams may be lost, so if there is no
/// reply, the command is sent again with the same ID, by which the camera recognizes it.
QByteArray GigePort::sendCommand(Gvcp::Command command, const QByteArray& payload, int acknowledgeSize) {
    const std::lock_guard lock(m_mutex);
    // If the camera is already unresponsive, try only once, to avoid long delays.
    const int attempts = m_unresponsiveSince ? 1 : m_attempts;
    m_isWaitEnded = false;
    const Gvcp::Request request = Gvcp::request(command, payload);
    const auto last = Clock::now() + CameraTimeout::command;
    // Check this before each attempt, because another thread may be waiting for this command to end, and the
    // camera may be allowed to take seconds.
    const auto mustStopTrying = [&](int attempt) {
        return m_isClosed || (m_isFailingFast && attempt >= failFastAttempts);
    };
    for (int attempt = 0; attempt < attempts && !mustStopTrying(attempt) && Clock::now() < last; ++attempt) {
        m_socket.send(request.datagram);
        if (m_isFailingFast && m_hasTimedOut)
            break;
        if (const std::optional<QByteArray> acknowledge = waitForAcknowledge(request, acknowledgeSize, last))
            return *acknowledge;
    }
    throwNoResponse();
}

void GigePort::throwNoResponse() {
    if (!m_unresponsiveSince)
        m_unresponsiveSince = Clock::now();
    m_hasTimedOut = true;
    throw NoResponseException("The camera doesn't answer.");
}

/// Returns the payload of the acknowledge, or nothing if there was none in time. Throws
/// `RequestRejectedException` if the camera reports an error.
std::optional<QByteArray> GigePort::waitForAcknowledge(const Gvcp::Request& request, int acknowledgeSize,
                                                       Clock::time_point last) {
    constexpr std::chrono::milliseconds pause{50};
    std::optional<std::uint16_t> errorStatus;
    bool isPending = false;
    auto end = std::min(Clock::now() + CameraTimeout::acknowledge, last);
    for (;;) {
        const QByteArray datagram = m_socket.receive(std::min(end, Clock::now() + pause));
        if (datagram.isEmpty()) {
            if (!m_waitsForAcknowledge || (isPending && m_isWaitEnded))
                throw NoResponseException("The camera's answer wasn't waited for.");
            if (Clock::now() >= end || m_isClosed)
                break;
            continue;
        }
        const std::optional<Gvcp::Acknowledge> acknowledge = Gvcp::parseAcknowledge(request, datagram);
        if (!acknowledge)
            continue;
        m_unresponsiveSince.reset();
        if (acknowledge->announcedDelay != 0) {
            isPending = true;
            end = std::min(Clock::now() + std::chrono::milliseconds(acknowledge->announcedDelay) +
                               CameraTimeout::acknowledge,
                           last);
        } else if (acknowledge->status != 0) {
            logVerbose("Acknowledge Failed", QString("Command: %1  Status: %2")
                                                 .arg(request.command + 1, 0, 16)
                                                 .arg(acknowledge->status, 0, 16));
            errorStatus = acknowledge->status;
            // If a reply without an error has already arrived, it is used instead.
            end = Clock::now();
        } else if (acknowledge->payload.size() >= acknowledgeSize) {
            return acknowledge->payload;
        }
    }
    if (errorStatus)
        throw RequestRejectedException(errorText(*errorStatus));
    return {};
}

GigePort::Clock::duration GigePort::unresponsiveTime() const {
    const std::lock_guard lock(m_mutex);
    return m_unresponsiveSince ? Clock::now() - *m_unresponsiveSince : Clock::duration::zero();
}

void GigePort::reopen() {
    const std::lock_guard lock(m_mutex);
    m_unresponsiveSince.reset();
    m_isClosed = false;
}

void GigePort::logVerbose(const QString& title, const QString& text) {
    if (m_services.settings().verboseLogging)
        m_services.logToHost(CameraServices::Warning, title, text);
}
