#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"
#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

namespace Rtp {

/// Base class for assembling frames from packets. Each encoding has its own derived class.
class FrameBuilder {
public:
    /// Larger frames are dropped.
    static constexpr int maxFrameSize = 5 * 1024 * 1024;

    virtual ~FrameBuilder() = default;

    /// Appends the frames that are completed by the packet.
    virtual void add(const Packet& packet, std::vector<Frame>& frames) = 0;
    /// See `Depacketizer::problem`.
    virtual const char* problem() const = 0;
};

inline void append(QByteArray& frame, Bytes bytes) {
    frame.append(reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()));
}

} // namespace Rtp
