#pragma once

#include <cstdint>
#include <optional>

namespace DeviceDriver {

/// Interface for cameras that write their frames into buffers provided by the host. Each buffer has the size
/// of one frame.
class HostBufferFiller {
public:
    struct FilledBuffer {
        int bufferIndex;
        /// 0 if the host should set the time of the frame.
        std::uint64_t timestamp = 0;
    };

    virtual ~HostBufferFiller() noexcept(false);

    /// Returns the number of buffers. The default is two, because a filled buffer must stay unchanged until
    /// the next call to `recordFrame` returns.
    virtual int bufferCount() const { return 2; }
    /// Prepares the camera to deliver frames in the format last described to the host. Throws if it can't.
    virtual void prepareRecord(void* const* buffers, bool liveOnly) = 0;
    /// Waits for the next frame. Returns an empty result if there is none, and as soon as the camera is
    /// stopped.
    virtual std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) = 0;
};

} // namespace DeviceDriver
