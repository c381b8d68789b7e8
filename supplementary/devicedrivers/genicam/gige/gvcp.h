#pragma once

#include <QByteArray>

#include <cstdint>
#include <optional>

/// GVCP, the protocol for finding and controlling GigE Vision cameras. Each command is one datagram, and so
/// is its acknowledge. Numbers are big-endian.
namespace Gvcp {

constexpr std::uint16_t cameraPort = 3956;
constexpr int headerSize = 8;

/// The acknowledge of each command has the next higher number.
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
/// Creates a request with a new ID. If the request is sent again, it keeps this ID.
Request request(Command command, const QByteArray& payload);

struct Acknowledge {
    /// 0 if the command was successful.
    std::uint16_t status;
    /// If this isn't 0, the camera needs this many milliseconds more, and will send another acknowledge.
    std::uint16_t announcedDelay;
    QByteArray payload;
};
/// Returns nothing if `datagram` isn't a reply to this request.
std::optional<Acknowledge> parseAcknowledge(const Request& request, const QByteArray& datagram);

} // namespace Gvcp
