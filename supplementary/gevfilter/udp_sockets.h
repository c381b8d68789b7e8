#pragma once

#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/socket_entry.h"

#include <sys/types.h>

/// Finds out whose UDP socket receives certain packets, so that no user receives the packets of another user.
class UdpSockets {
public:
    UdpSockets();

    /// Whether the kernel would give what an entry describes to that user, were it to come by the adapter
    /// with this index: to the entry's socket, which it learns here.
    bool has(uid_t user, SocketEntry& entry, int adapter) const;
    /// While there is the entry, whoever wants any free port at that adapter gets another one, as do most who
    /// wait for an answer. False: a socket has the port at all addresses, where there is no room for a guard.
    static bool guard(SocketEntry& entry, int adapter);

private:
    const FileHandle m_kernel;
};
