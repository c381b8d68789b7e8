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

/// A frame operation that can process any band of rows, so that several threads can share the work. For
/// simple operations, use `forEachRow` instead.
///
/// A derived class must get the data of both frames in its constructor, because the first access to a buffer
/// allocates its memory and must not happen on several threads at once.
class Processor {
public:
    Processor(FrameHandle input, FrameHandle output);

    /// Returns the same operation on the same frames, for another band.
    virtual boost::shared_ptr<Processor> clone() = 0;
    /// Writes the output's rows in this band, and no others.
    virtual void process(const Rect& band) = 0;

protected:
    // Not virtual, because the owner is a shared pointer created from the concrete type.
    ~Processor() = default;

    FrameHandle m_input;
    FrameHandle m_output;
};

/// Splits `region` into `threadCount` bands and processes them in parallel on the `workerPool`. If
/// `threadCount` is 0, there is a band for each processor of the machine. Returns when all bands are done. If
/// some of them threw an exception, rethrows that of the first one.
void runProcessor(boost::shared_ptr<Processor> processor, const Rect& region, unsigned threadCount);

} // namespace Common::VideoProcessor
