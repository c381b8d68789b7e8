#pragma once

#include "common/data/frame.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// A region of a frame, in pixels.
struct Rect {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

/// A frame operation that can work on any band of rows. It takes both frames' data when
/// it is built, since a buffer's first access must not happen on several threads.
class Processor {
public:
    Processor(FrameHandle input, FrameHandle output);

    /// The same operation on the same frames, for another band.
    virtual boost::shared_ptr<Processor> clone() = 0;
    /// Writes the output's rows of this band, and no others.
    virtual void process(const Rect& band) = 0;

protected:
    // Owned by a shared pointer made from the concrete type.
    ~Processor() = default;

    FrameHandle m_input;
    FrameHandle m_output;
};

/// Runs the processor over the region in so many bands side by side (0: one a processor
/// of the machine) and returns when all are done; then rethrows the first band's exception.
void runProcessor(boost::shared_ptr<Processor> processor, const Rect& region, unsigned threadCount);

} // namespace Common::VideoProcessor
