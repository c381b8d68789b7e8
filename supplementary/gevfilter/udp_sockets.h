#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"

#include <sys/types.h>

/// Who listens for UDP on this computer: what comes for somebody is nobody else's.
class UdpSockets {
public:
    UdpSockets();

    /// Whether the kernel would give what an entry describes to that user, were it to come by the adapter
    /// with this index.
    bool has(uid_t user, const PacketFilter::FilterEntry& entry, int adapter) const;

private:
    const FileHandle m_kernel;
};
