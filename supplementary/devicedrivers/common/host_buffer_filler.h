#pragma once

#include <cstdint>
#include <optional>

namespace DeviceDriver {

/// For a camera that writes into buffers of its host's, each as large as its frames.
class HostBufferFiller {
public:
    struct FilledBuffer {
        int bufferIndex;
        /// 0: the host stamps the frame.
        std::uint64_t timestamp = 0;
    };

    virtual ~HostBufferFiller() noexcept(false);

    /// A filled one is left alone until the next call for a frame returns.
    virtual int bufferCount() const { return 2; }
    /// For frames as last described; throws when there won't be any.
    virtual void prepareRecord(void* const* buffers, bool liveOnly) = 0;
    /// Waits for the next frame; empty when none came, and as soon as the camera is stopped.
    virtual std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) = 0;
};

} // namespace DeviceDriver
