#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"

#include <array>
#include <memory>

#include <linux/inet_diag.h>

/// Describes the packets that a program receives for one of its user's UDP sockets.
struct SocketEntry : PacketFilter::FilterEntry {
    /// The kernel's identifier for the socket. No other socket ever has the same one.
    std::array<std::uint32_t, 2> socket{INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE};
    /// Number of the adapter's first datagram for this entry. Earlier ones may have been meant for another
    /// socket.
    std::uint64_t first = 0;
    /// Reserves the port, in case the socket doesn't use it for a while.
    std::shared_ptr<const FileHandle> guard = {};
};
