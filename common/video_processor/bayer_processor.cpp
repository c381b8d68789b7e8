/*
 * Describes a conversion from Bayer samples to color pixels once, in the constructor, and then
 * carries it out one band of rows at a time. The description in `m_mosaic` holds the rows of both
 * frames, the position of red and the bit depths. `process` passes it to the demosaicing functions
 * with the rectangles that they have to write. The high-quality version splits its band into edge
 * strips and an interior, because only the interior is interpolated.
 */
#include "common/video_processor/bayer_processor.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bayer_order.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <utility>

namespace Common::VideoProcessor {

BayerProcessor::BayerProcessor(FrameHandle input, FrameHandle output, const std::int32_t* formatOverride,
                               bool keepBitDepth)
    : Processor(input, output) {
    const DataTypeHandle type = input->getDataType();
    m_width = getWidth(type);
    m_height = getHeight(type);
    const int inputDepth = getBitDepth(type), outputBits = getBitDepth(output->getDataType());
    if (inputDepth < 8 || inputDepth > 16 || (inputDepth == 8 && outputBits == 48))
        raise("Unsupported input and/or output bit depths");
    const RedSample red =
        redSample(formatOverride ? static_cast<VideoFormat>(*formatOverride) : getVideoFormat(type));
    // 24-bit and 32-bit output has 8 bits per channel. With 48 bits, 12-bit input gives 12 if the
    // depth is kept, otherwise 16.
    const int channelDepth = outputBits != 48 ? 8 : keepBitDepth ? inputDepth : 16;
    // Input samples of more than 8 bits take two bytes each.
    m_mosaic = {pixelRows(input, inputDepth == 8 ? 1 : 2),
                pixelRows(output, outputBits / 8),
                red.column,
                red.row,
                inputDepth,
                channelDepth,
                outputBits};
}

boost::shared_ptr<Processor> LowBayerProcessor::clone() {
    return boost::make_shared<LowBayerProcessor>(*this);
}

void LowBayerProcessor::process(const Rect& band) {
    demosaicCells(m_mosaic, band);
}

boost::shared_ptr<Processor> HighBayerProcessor::clone() {
    return boost::make_shared<HighBayerProcessor>(*this);
}

void HighBayerProcessor::process(const Rect& band) {
    // The part of the band that is at least two pixels away from the image's edges. Empty for small images.
    const std::uint32_t endX = band.x + band.width, endY = band.y + band.height;
    // Both are limited to the band. In an image of 100 rows, a band of rows 0 to 49 gets top 2 and
    // bottom 50, and one of rows 50 to 99 gets top 50 and bottom 98.
    const std::uint32_t left = std::clamp(2U, band.x, endX), top = std::clamp(2U, band.y, endY);
    const std::uint32_t right = std::clamp(m_width - 2, band.x, endX);
    // With fewer than four rows, the image's height - 2 can be less than `top`. The maximum then
    // makes the interior empty, so that `bottom - top` can't wrap around.
    const std::uint32_t bottom = std::max(top, std::min(m_height - 2, endY));

    demosaicCells(m_mosaic, {band.x, band.y, band.width, top - band.y});
    demosaicCells(m_mosaic, {band.x, bottom, band.width, endY - bottom});
    // If the image has only three columns, both calls write the middle one.
    demosaicCells(m_mosaic, {band.x, top, left - band.x, bottom - top});
    demosaicCells(m_mosaic, {right, top, endX - right, bottom - top});
    // With three columns, `left` is 2 and `right` is 1, and the unsigned difference would wrap
    // around.
    if (right > left)
        demosaicInterior(m_mosaic, {left, top, right - left, bottom - top});
}

} // namespace Common::VideoProcessor
