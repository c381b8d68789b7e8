#pragma once

#include <cstdint>

/// What the GigE Vision driver asks of the packet filter, a service that picks a camera's packets
/// off the network before any firewall. Over the stream socket below, all numbers little-endian:
///
///     request   u32 code, u32 input length, u32 most output bytes, input
///     answer    u32 status, u32 length, then min(length, most output bytes) bytes
///
/// `length` is the size needed, where the answer doesn't fit; what wasn't written of the bytes is 0. A
/// wait has a connection of its own: when that closes, the wait is gone. A ring belongs to the process
/// that allocated it, and goes with its last connection.
///
/// The service is `FilterDriver/netfilter` beside the program, without arguments. It takes the listening
/// socket as systemd hands it over: `LISTEN_FDS=1`, its own process in `LISTEN_PID`, descriptor 3. It needs
/// `CAP_NET_RAW`, and ends when nobody has been connected for ten seconds.
namespace PacketFilter {

inline constexpr char socketPath[] = "/run/ostrel/netfilter";

enum Request : std::uint32_t {
    /// The instance's name alone: frees the caller's own.
    ClearRings = 0x170004,
    // Records of {u16 length, bytes} for each network adapter, the newest first
    ListInstances = 0x170008,
    ListSecondNames = 0x170040,
    ListMacAddresses = 0x170044,
    /// `FilterEntry`, for a port that a UDP socket of the caller's user has at a single address. Others'
    /// packets aren't heard. Groups are for everybody.
    AddFilter = 0x170038,
    /// `FilterEntry`: all of the adapter's entries for the ring
    RemoveFilters = 0x17003C,
    /// `RingRequest`, value: most bytes. Answers with records of {u32 length, datagram}, which a read
    /// may cut.
    Read = 0x170048,
    /// `RingRequest`, value: MiB; 0 frees the ring, and removes its entries.
    AllocateRing = 0x17004C,
    /// `RingRequest`. Answers with a u32: the first ring without storage, or `noRing`.
    FindFreeRing = 0x170050,
    /// `RingRequest`, value: bytes. Answers once so many are there, or the ring is half full.
    Wait = 0x170054,
    /// `RingRequest`: ends the ring's wait.
    ReleaseWait = 0x170058,
};

enum Status : std::uint32_t {
    Success = 0,
    /// The ring or the port isn't the caller's, or the input makes no sense.
    InvalidParameter = 0xC000000D,
    BufferTooSmall = 0xC0000023,
    InsufficientResources = 0xC000009A,
};

inline constexpr std::uint32_t ringCount = 32;
inline constexpr std::uint32_t noRing = 0xFFFFFFFF;
inline constexpr std::uint32_t maxMebibytesPerRing = 1024;
inline constexpr std::uint32_t maxEntriesPerInstance = 64;

// What one user may have, so that some is left for others. Beyond that there is `InsufficientResources`, and
// connections are closed at once.
inline constexpr std::uint32_t maxRingsPerUser = 24, maxEntriesPerUser = 48;
inline constexpr std::uint32_t maxMebibytesPerUser = 1024;
inline constexpr std::uint32_t maxConnectionsPerUser = 256;

#pragma pack(push, 1)
/// The instance's name follows, of `nameLength` bytes. Addresses in network order. Source port 0: any. A
/// destination port of 0 is refused.
struct FilterEntry {
    std::uint32_t sourceAddress;
    std::uint32_t destinationAddress;
    std::uint16_t sourcePort;
    std::uint16_t destinationPort;
    std::uint32_t ring;
    std::uint32_t nameLength;
};
/// The instance's name follows, of `nameLength` bytes.
struct RingRequest {
    std::uint32_t value;
    std::uint32_t ring;
    std::uint32_t nameLength;
};
#pragma pack(pop)

static_assert(sizeof(FilterEntry) == 20);
static_assert(sizeof(RingRequest) == 12);

} // namespace PacketFilter
