#pragma once

#include "common/video_processor/demosaic.h"
#include "common/video_processor/processor.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// Converts a Bayer frame to RGB24, RGB32 or RGB48. The arguments are those of `convertBayerToRgb`.
class BayerProcessor : public Processor {
public:
    BayerProcessor(FrameHandle input, FrameHandle output, const std::int32_t* formatOverride,
                   bool keepBitDepth);

protected:
    Mosaic m_mosaic;
    std::uint32_t m_width;
    std::uint32_t m_height;
};

/// Takes the missing colors of each pixel from its 2 x 2 cell.
class LowBayerProcessor final : public BayerProcessor {
public:
    using BayerProcessor::BayerProcessor;

    boost::shared_ptr<Processor> clone() override;
    void process(const Rect& band) override;
};

/// Interpolates the missing colors. The two outermost rows and columns of the image are converted as by
/// `LowBayerProcessor`.
class HighBayerProcessor final : public BayerProcessor {
public:
    using BayerProcessor::BayerProcessor;

    boost::shared_ptr<Processor> clone() override;
    void process(const Rect& band) override;
};

} // namespace Common::VideoProcessor
