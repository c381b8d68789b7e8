#pragma once

#include "supplementary/devicedrivers/genapi/port.h"

#include <QtEndian>

#include <cstdint>

/// Bootstrap registers, which all USB3 Vision cameras have, regardless of their description. Numbers are
/// little-endian. The abbreviations are the standard's names for the register maps.
namespace U3VRegister {

/// Registers at fixed addresses (ABRM). Some of them contain the addresses of the other registers.
enum Device : std::uint64_t {
    ManufacturerName = 0x0004,
    ModelName = 0x0044,
    SerialNumber = 0x0144,
    DeviceCapability = 0x01C4,
    /// In milliseconds.
    MaximumResponseTime = 0x01CC,
    TechnologyRegisters = 0x01D8,
    Timestamp = 0x01F0,
    TimestampLatch = 0x01F8,
};
constexpr int textLength = 64;

/// Offsets from the address in `TechnologyRegisters` (SBRM).
enum Technology : std::uint64_t {
    ProtocolCapability = 0x04,
    MaximumCommandTransfer = 0x14,
    StreamRegisters = 0x20,
    EventRegisters = 0x2C,
};

/// Offsets from the address in `StreamRegisters` (SIRM).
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

/// Offsets from the address in `EventRegisters` (EIRM).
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
