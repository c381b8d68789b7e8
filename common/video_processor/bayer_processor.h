#pragma once

#include "common/video_processor/demosaic.h"
#include "common/video_processor/processor.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// Turns a Bayer frame into a frame of RGB24, RGB32 or RGB48 pixels. Arguments as for
/// `convertBayerToRgb`.
class BayerProcessor : public Processor {
public:
    BayerProcessor(FrameHandle input, FrameHandle output, const std::int32_t* formatOverride,
                   bool keepBitDepth);

protected:
    Mosaic m_mosaic;
    std::uint32_t m_width;
    std::uint32_t m_height;
};

/// Every pixel takes its missing colours from its 2 x 2 cell.
class LowBayerProcessor final : public BayerProcessor {
public:
    using BayerProcessor::BayerProcessor;

    boost::shared_ptr<Processor> clone() override;
    void process(const Rect& band) override;
};

/// Interpolates, but for the image's two outermost rows and columns: these are done as by
/// `LowBayerProcessor`.
class HighBayerProcessor final : public BayerProcessor {
public:
    using BayerProcessor::BayerProcessor;

    boost::shared_ptr<Processor> clone() override;
    void process(const Rect& band) override;
};

} // namespace Common::VideoProcessor
