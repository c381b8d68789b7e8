#pragma once

#include <QByteArray>

#include <cstdint>
#include <optional>

/// GVCP, the protocol by which GigE Vision cameras are found and controlled: a command in one datagram,
/// the answer in another. Its numbers are big-endian.
namespace Gvcp {

constexpr std::uint16_t cameraPort = 3956;
constexpr int headerSize = 8;

/// The answer to each has the next number.
enum Command : std::uint16_t {
    Discovery = 0x0002,
    ForceIp = 0x0004,
    ReadRegister = 0x0080,
    WriteRegister = 0x0082,
    ReadMemory = 0x0084,
    WriteMemory = 0x0086,
};

struct Request {
    Command command;
    std::uint16_t id;
    QByteArray datagram;
};
/// Each has an id of its own, the same when it is sent once more.
Request request(Command command, const QByteArray& payload);

struct Acknowledge {
    /// 0: done
    std::uint16_t status;
    /// The camera needs so many milliseconds more; its answer is still to come.
    std::uint16_t announcedDelay;
    QByteArray payload;
};
/// None: the datagram doesn't answer this request.
std::optional<Acknowledge> parseAcknowledge(const Request& request, const QByteArray& datagram);

} // namespace Gvcp
