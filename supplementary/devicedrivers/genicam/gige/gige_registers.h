#pragma once

#include "supplementary/devicedrivers/genapi/port.h"

#include <QtEndian>

#include <cstdint>

/// What every GigE Vision camera has at the same address, whatever its description says. Raises what
/// the port raises.
namespace GigeRegister {

enum Address : std::uint32_t {
    MacHigh = 0x0008,
    MacLow = 0x000C,
    /// Milliseconds without a command, after which the camera forgets who controls it.
    HeartbeatTimeout = 0x0938,
    /// Milliseconds that a command may take before the camera asks for more time.
    PendingTimeout = 0x0958,
    /// Who controls the camera; 0: nobody.
    ControlPrivilege = 0x0A00,
    // The first stream. Its port 0: it doesn't send.
    StreamPort = 0x0D00,
    StreamPacketSize = 0x0D04,
    StreamDestination = 0x0D18,
    StreamSourcePort = 0x0D1C,
};

inline std::uint32_t read(GenApi::Port& port, Address address) {
    std::uint32_t value = 0;
    port.read(&value, address, sizeof value);
    return qFromBigEndian(value);
}

inline void write(GenApi::Port& port, Address address, std::uint32_t value) {
    value = qToBigEndian(value);
    port.write(&value, address, sizeof value);
}

} // namespace GigeRegister
