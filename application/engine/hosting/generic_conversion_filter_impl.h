#pragma once

#include "interfaces/conversion_filter.h"

namespace Ostrel {

/// The services that the program offers to its conversion filters. Each conversion has its own object.
/// Thread-safe.
class GenericConversionFilterImpl final : public Common::GenericConversionFilter {
public:
    /// The key of the camera whose frames are converted, or null. Filters hand the same value back with each
    /// call that needs it. Frames count as live while the program shows live cameras. With `isForRecording`
    /// they always do, because a recorder may still be writing after the program has switched to the review.
    explicit GenericConversionFilterImpl(void* camera, bool isForRecording = false);

    Common::BufferAllocator bufferAllocator() override;
    /// Returns null unless a recording with this frame is being reviewed.
    Common::FrameHandle cameraFrame(void* context, std::uint64_t frameNumber) override;
    bool isLive(void* context) override;
    std::string applicationDirectory() override;
    std::string applicationDirectoryCopy() override;
    std::string configDirectory() override;
    bool isInteractive() override;
    /// Throws if the camera doesn't exist.
    int controlCamera(void* context, std::uint16_t code, int value, std::intptr_t, std::intptr_t,
                      std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) override;

private:
    const bool m_isAlwaysLive;
};

} // namespace Ostrel
