#pragma once

#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/socket_entry.h"

#include <sys/types.h>

/// Finds out whose UDP socket receives certain packets, so that no user receives the packets of another user.
class UdpSockets {
public:
    UdpSockets();

    /// Returns true if the kernel would deliver the packets described by `entry` to a socket of this user if
    /// they arrived at this adapter. Also stores the socket's identifier in `entry`, so that later calls
    /// accept no other socket.
    bool has(uid_t user, SocketEntry& entry, int adapter) const;
    /// Reserves the entry's port as long as the entry exists. Programs that request any free port at this
    /// adapter then get another one. This includes most programs that wait for a reply. Returns false if a
    /// socket uses the port at all addresses, because then it can't be reserved.
    static bool guard(SocketEntry& entry, int adapter);

private:
    const FileHandle m_kernel;
};
