/*
 * Builds the command datagrams for GigE Vision cameras and matches each reply to its request by ID
 * and command code, keeping no state but the ID counter.
 */
#include "supplementary/devicedrivers/genicam/gige/gvcp.h"

#include <QDataStream>

#include <atomic>

namespace Gvcp {

namespace {

constexpr std::uint16_t pendingAcknowledge = 0x0089;

/// Returns the next ID. All cameras share one counter, and 0 isn't a valid ID.
std::uint16_t nextId() {
    static std::atomic<std::uint16_t> last = 0;
    std::uint16_t id = ++last;
    // After 0xFFFF the counter wraps to 0, so it is advanced once more and 1 follows.
    while (id == 0)
        id = ++last;
    return id;
}

} // namespace

Request request(Command command, const QByteArray& payload) {
    constexpr std::uint8_t key = 0x42, acknowledgeRequired = 0x01, allowBroadcastAcknowledge = 0x10;
    const bool isForAll = command == Discovery || command == ForceIp;
    Request request{command, nextId(), {}};
    QDataStream(&request.datagram, QIODevice::WriteOnly)
        << key
        << std::uint8_t(isForAll ? acknowledgeRequired | allowBroadcastAcknowledge : acknowledgeRequired)
        << std::uint16_t(command) << std::uint16_t(payload.size()) << request.id;
    // Appended as raw bytes, because streaming a `QByteArray` would put its length in front.
    request.datagram += payload;
    return request;
}

std::optional<Acknowledge> parseAcknowledge(const Request& request, const QByteArray& datagram) {
    QDataStream fields(datagram);
    std::uint16_t status = 0, code = 0, length = 0, id = 0;
    fields >> status >> code >> length >> id;
    // Reading past the end of a short datagram sets the status, so this also rejects incomplete
    // headers.
    if (fields.status() != QDataStream::Ok || id != request.id)
        return {};
    if (code == pendingAcknowledge) {
        std::uint16_t reserved = 0, delay = 0;
        fields >> reserved >> delay;
        // At least 1, because a delay of 0 would look like the final acknowledge.
        return Acknowledge{0, std::max<std::uint16_t>(delay, 1), {}};
    }
    if (code != request.command + 1)
        return {};
    return Acknowledge{status, 0, datagram.mid(headerSize)};
}

} // namespace Gvcp
