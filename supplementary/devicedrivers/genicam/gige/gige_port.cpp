#include "supplementary/devicedrivers/genicam/gige/gige_port.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/answer_limits.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"

#include <QDataStream>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <limits>

using GenICam_3_1::NoAnswerException;
using GenICam_3_1::RefusedException;

namespace {

constexpr int wordSize = 4;
/// Cameras take whole words, and so many bytes in one datagram.
constexpr std::uint64_t largestPiece = 256;
constexpr int hastyAttempts = 2;

/// The words in which some bytes lie.
struct Words {
    Words(std::uint64_t address, std::size_t length)
        : begin(address / wordSize * wordSize), end((address + length + wordSize - 1) / wordSize * wordSize) {
        constexpr std::uint64_t memoryEnd = std::uint64_t(std::numeric_limits<std::uint32_t>::max()) + 1;
        if (address > memoryEnd || length > memoryEnd - address)
            throw RefusedException("The camera has no memory at this address.");
    }
    template <typename Piece>
    void forEachPiece(Piece piece) const {
        for (std::uint64_t at = begin; at < end; at += largestPiece)
            piece(std::uint32_t(at), int(std::min(largestPiece, end - at)));
    }

    bool isRegister(std::size_t length) const { return length == wordSize && end - begin == wordSize; }

    const std::uint64_t begin, end;
};

QByteArray field(std::uint64_t number) {
    QByteArray result;
    QDataStream(&result, QIODevice::WriteOnly) << std::uint32_t(number);
    return result;
}

std::string refusal(std::uint16_t status) {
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

void GigePort::learnAnswerTime() {
    std::chrono::milliseconds told{0};
    try {
        told = std::chrono::milliseconds(GigeRegister::read(*this, GigeRegister::PendingTimeout));
    } catch (const RefusedException&) {
        // It has no such register.
    }
    const std::lock_guard lock(m_mutex);
    m_attempts = int(std::clamp(told, AnswerLimit::usual, AnswerLimit::command) / AnswerLimit::usual) + 1;
}

void GigePort::read(void* bytes, std::uint64_t address, std::size_t length) {
    const Words words(address, length);
    if (words.isRegister(length)) {
        std::memcpy(bytes, ask(Gvcp::ReadRegister, field(words.begin), wordSize).constData(), length);
        return;
    }
    QByteArray found;
    try {
        words.forEachPiece([&](std::uint32_t at, int size) {
            // The answer repeats the address.
            found += ask(Gvcp::ReadMemory, field(at) + field(size), wordSize + size).mid(wordSize, size);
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
    // What shares a word with these bytes stays as it is.
    if (wanted.size() != int(length))
        read(wanted.data(), words.begin, std::size_t(wanted.size()));
    std::memcpy(wanted.data() + (address - words.begin), bytes, length);
    const Gvcp::Command command = words.isRegister(length) ? Gvcp::WriteRegister : Gvcp::WriteMemory;
    words.forEachPiece([&](std::uint32_t at, int size) {
        ask(command, field(at) + wanted.mid(int(at - words.begin), size), 0);
    });
}

/// A datagram may be lost: without an answer a command is sent again, with the id by which the camera knows
/// it.
QByteArray GigePort::ask(Gvcp::Command command, const QByteArray& payload, int answerSize) {
    const std::lock_guard lock(m_mutex);
    // A camera that is gone keeps nobody waiting longer than needed.
    const int attempts = m_silentSince ? 1 : m_attempts;
    m_isWaitEnded = false;
    const Gvcp::Request request = Gvcp::request(command, payload);
    const auto last = Clock::now() + AnswerLimit::command;
    // Somebody waits for the end of this one, too, though the camera may allow itself seconds.
    const auto isInVain = [&](int attempt) {
        return m_isClosed || (m_isInHaste && attempt >= hastyAttempts);
    };
    for (int attempt = 0; attempt < attempts && !isInVain(attempt) && Clock::now() < last; ++attempt) {
        m_socket.send(request.datagram);
        if (m_isInHaste && m_isGivenUp)
            break;
        if (const std::optional<QByteArray> answer = awaitAnswer(request, answerSize, last))
            return *answer;
    }
    raiseSilence();
}

void GigePort::raiseSilence() {
    if (!m_silentSince)
        m_silentSince = Clock::now();
    m_isGivenUp = true;
    throw NoAnswerException("The camera doesn't answer.");
}

/// None: it didn't come in time. Raises a refusal.
std::optional<QByteArray> GigePort::awaitAnswer(const Gvcp::Request& request, int answerSize,
                                                Clock::time_point last) {
    constexpr std::chrono::milliseconds pause{50};
    std::optional<std::uint16_t> refusedWith;
    bool isPutOff = false;
    auto end = std::min(Clock::now() + AnswerLimit::usual, last);
    for (;;) {
        const QByteArray datagram = m_socket.receive(std::min(end, Clock::now() + pause));
        if (datagram.isEmpty()) {
            if (!m_isPatient || (isPutOff && m_isWaitEnded))
                throw NoAnswerException("The camera's answer wasn't waited for.");
            if (Clock::now() >= end || m_isClosed)
                break;
            continue;
        }
        const std::optional<Gvcp::Answer> answer = Gvcp::answer(request, datagram);
        if (!answer)
            continue;
        m_silentSince.reset();
        if (answer->announcedDelay != 0) {
            isPutOff = true;
            end = std::min(
                Clock::now() + std::chrono::milliseconds(answer->announcedDelay) + AnswerLimit::usual, last);
        } else if (answer->status != 0) {
            logVerbose("Acknowledge Failed", QString("Command: %1  Status: %2")
                                                 .arg(request.command + 1, 0, 16)
                                                 .arg(answer->status, 0, 16));
            refusedWith = answer->status;
            // A better answer counts only if it is here already.
            end = Clock::now();
        } else if (answer->payload.size() >= answerSize) {
            return answer->payload;
        }
    }
    if (refusedWith)
        throw RefusedException(refusal(*refusedWith));
    return {};
}

GigePort::Clock::duration GigePort::silence() const {
    const std::lock_guard lock(m_mutex);
    return m_silentSince ? Clock::now() - *m_silentSince : Clock::duration::zero();
}

void GigePort::reopen() {
    const std::lock_guard lock(m_mutex);
    m_silentSince.reset();
    m_isClosed = false;
}

void GigePort::logVerbose(const QString& title, const QString& text) {
    if (m_services.settings().verboseLogging)
        m_services.logToHost(CameraServices::Warning, title, text);
}
