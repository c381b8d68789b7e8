#pragma once

#include "supplementary/devicedrivers/genapi/port.h"

#include <QtEndian>

#include <cstdint>

/// Bootstrap registers, which all GigE Vision cameras have at the same addresses, regardless of their
/// description. The functions propagate exceptions from the port.
namespace GigeRegister {

enum Address : std::uint32_t {
    MacHigh = 0x0008,
    MacLow = 0x000C,
    /// Time without a command after which the camera forgets who controls it, in milliseconds.
    HeartbeatTimeout = 0x0938,
    /// Time that a command may take before the camera must request more, in milliseconds.
    PendingTimeout = 0x0958,
    /// Control channel privilege (CCP) of the program that controls the camera. 0: no program controls it.
    ControlPrivilege = 0x0A00,
    // Registers of the first stream channel. If its port is 0, the camera doesn't send.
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
