#pragma once

#include <cstdint>

/// The protocol between the GigE Vision driver and the packet filter, a service that receives the packets of
/// cameras before any firewall can block them. Programs connect to the stream socket `socketPath`. All
/// numbers are little-endian:
///
///     request    u32 code, u32 input length, u32 maximum output length, input
///     response   u32 status, u32 length, then min(length, maximum output length) bytes of output
///
/// `length` is the size of the complete output, even if it doesn't fit. If a record of a list doesn't fit
/// completely, its bytes are 0.
///
/// For each network adapter, which the protocol calls an instance, there are `ringCount` rings. They store
/// packets until the program reads them. A ring belongs to the process that allocated it, and is freed when
/// this process closes its last connection. Waiting for packets needs a separate connection. If that is
/// closed, the wait ends.
///
/// The service is the program `FilterDriver/netfilter` in Ostrel's folder, without arguments. It gets its
/// listening socket from systemd: `LISTEN_FDS` is 1, `LISTEN_PID` is the ID of its own process, and the
/// socket is file descriptor 3. It needs `CAP_NET_RAW`, and exits if no program has been connected for ten
/// seconds.
namespace PacketFilter {

inline constexpr char socketPath[] = "/run/ostrel/netfilter";

enum Request : std::uint32_t {
    /// Frees all rings of the calling process for an instance. The input is only the instance's name.
    ClearRings = 0x170004,
    // The next three return a record of {u16 length, bytes} for each instance, the newest adapter first.
    ListInstances = 0x170008,
    ListSecondNames = 0x170040,
    ListMacAddresses = 0x170044,
    /// Input: `FilterEntry`. Stores the packets for a UDP port in a ring. The user who runs the calling
    /// process must have a socket for this port, bound to a single address. This prevents users from
    /// receiving the packets of others. Packets for multicast groups are available to everyone.
    AddFilter = 0x170038,
    /// Input: `FilterEntry`. Removes all entries of the instance for this ring.
    RemoveFilters = 0x17003C,
    /// Input: `RingRequest` with the maximum number of bytes. Returns records of {u32 length, datagram}. The
    /// last record may be incomplete. The next read then returns the rest.
    Read = 0x170048,
    /// Input: `RingRequest` with the size in MiB. Size 0 frees the ring and removes its entries.
    AllocateRing = 0x17004C,
    /// Input: `RingRequest`. Returns a u32: the first ring without memory, or `noRing`.
    FindFreeRing = 0x170050,
    /// Input: `RingRequest` with a number of bytes. The response is sent when the ring contains this much, is
    /// half full or no longer exists.
    Wait = 0x170054,
    /// Input: `RingRequest`. Ends the wait for this ring.
    ReleaseWait = 0x170058,
};

enum Status : std::uint32_t {
    Success = 0,
    /// The ring or the port doesn't belong to the caller, or the input is invalid.
    InvalidParameter = 0xC000000D,
    BufferTooSmall = 0xC0000023,
    InsufficientResources = 0xC000009A,
};

inline constexpr std::uint32_t ringCount = 32;
inline constexpr std::uint32_t noRing = 0xFFFFFFFF;
inline constexpr std::uint32_t maxMebibytesPerRing = 1024;
/// `AddFilter` ignores further entries, but still succeeds.
inline constexpr std::uint32_t maxEntriesPerInstance = 64;

// Limits for each user, so that something is left for the others. Those for rings and entries apply to each
// instance, the others to the whole service. Requests that exceed a limit fail with `InsufficientResources`.
// Connections that exceed it are closed immediately.
inline constexpr std::uint32_t maxRingsPerUser = 24, maxEntriesPerUser = 48;
inline constexpr std::uint32_t maxMebibytesPerUser = 1024;
inline constexpr std::uint32_t maxConnectionsPerUser = 256;

#pragma pack(push, 1)
/// Followed by the instance's name, which has `nameLength` bytes. Addresses are in network byte order. Source
/// port 0 stands for any port. Destination port 0 is rejected.
struct FilterEntry {
    std::uint32_t sourceAddress;
    std::uint32_t destinationAddress;
    std::uint16_t sourcePort;
    std::uint16_t destinationPort;
    std::uint32_t ring;
    std::uint32_t nameLength;
};
/// Followed by the instance's name, which has `nameLength` bytes.
struct RingRequest {
    std::uint32_t value;
    std::uint32_t ring;
    std::uint32_t nameLength;
};
#pragma pack(pop)

static_assert(sizeof(FilterEntry) == 20);
static_assert(sizeof(RingRequest) == 12);

} // namespace PacketFilter
