#pragma once

#include "supplementary/devicedrivers/genapi/port.h"

#include <QtEndian>

#include <cstdint>

/// What every USB3 Vision camera has, whatever its description says. Numbers are little-endian.
namespace U3VRegister {

/// Fixed places, where the others are found.
enum Device : std::uint64_t {
    ManufacturerName = 0x0004,
    ModelName = 0x0044,
    SerialNumber = 0x0144,
    DeviceCapability = 0x01C4,
    /// Milliseconds
    MaximumResponseTime = 0x01CC,
    TechnologyRegisters = 0x01D8,
    Timestamp = 0x01F0,
    TimestampLatch = 0x01F8,
};
constexpr int textLength = 64;

/// From the address in `TechnologyRegisters` on.
enum Technology : std::uint64_t {
    ProtocolCapability = 0x04,
    MaximumCommandTransfer = 0x14,
    StreamRegisters = 0x20,
    EventRegisters = 0x2C,
};

/// From the address in `StreamRegisters` on.
enum Stream : std::uint64_t {
    StreamInfo = 0x00,
    StreamControl = 0x04,
    RequiredPayloadSize = 0x08,
    RequiredLeaderSize = 0x10,
    RequiredTrailerSize = 0x14,
    MaximumLeaderSize = 0x18,
    PayloadTransferSize = 0x1C,
    PayloadTransferCount = 0x20,
    FinalTransfer1Size = 0x24,
    FinalTransfer2Size = 0x28,
    MaximumTrailerSize = 0x2C,
};

/// From the address in `EventRegisters` on.
enum Event : std::uint64_t { EventControl = 0x00, MaximumEventTransfer = 0x04 };

template <typename Number>
Number read(GenApi::Port& port, std::uint64_t address) {
    Number value = 0;
    port.read(&value, address, sizeof value);
    return qFromLittleEndian(value);
}

template <typename Number>
void write(GenApi::Port& port, std::uint64_t address, Number value) {
    value = qToLittleEndian(value);
    port.write(&value, address, sizeof value);
}

} // namespace U3VRegister
