#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"

#include <array>
#include <memory>

#include <linux/inet_diag.h>

/// What a program hears for one of its user's UDP sockets.
struct SocketEntry : PacketFilter::FilterEntry {
    /// The socket, as the kernel calls it and no other one ever.
    std::array<std::uint32_t, 2> socket{INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE};
    /// Of the adapter's datagrams the first one since the socket is there.
    std::uint64_t first = 0;
    /// Keeps the port from others, should the socket let it go for a while.
    std::shared_ptr<const FileHandle> guard = {};
};
