/*
 * Resizes frames in one of four ways, chosen by `resized` from the format and the sizes. Bayer
 * frames copy whole color cells without mixing pixels. 4:2:2 frames are split into a luma and up
 * to two chroma planes, which go through `resized` again as monochrome frames and are then woven
 * together. Frames with one byte per pixel that shrink to exactly half use `halve`, and the
 * remaining supported ones use `MixProcessor`. `resize` is the entry point and puts its own text
 * before the error messages of these steps.
 */
#include "common/video_processor/resize.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/processor.h"
#include "common/video_processor/resize_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/yuv_422.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Common::VideoProcessor {

namespace {

/// Returns the positions of the centers of `target` pixels among `source` pixels.
std::vector<Neighbours> neighbours(std::uint32_t source, std::uint32_t target) {
    std::vector<Neighbours> result(target);
    const double step = double(source) / target, last = source - 1;
    for (std::uint32_t i = 0; i < target; ++i) {
        // Resizing 2 pixels to 4 gives -0.25, 0.25, 0.75 and 1.25, and the outer two are limited
        // to 0 and 1. The last position then has `first` = 1 and a fraction of 0.
        const double position = std::clamp((i + 0.5) * step - 0.5, 0.0, last);
        const auto first = static_cast<std::uint32_t>(position);
        result[i] = {first, position - first};
    }
    return result;
}

// Mixes neighboring rows and columns. The two tables are constant and shared by all clones. The
// frames held by the base class keep the memory behind `m_in` and `m_out` alive.
class MixProcessor final : public Processor {
public:
    MixProcessor(FrameHandle input, FrameHandle output, std::uint32_t channels, std::uint32_t sampleBytes)
        : Processor(input, output),
          m_in(pixelRows(input, channels * sampleBytes)),
          m_out(pixelRows(output, channels * sampleBytes)),
          m_lastRow(getHeight(input->getDataType()) - 1),
          m_rows(boost::make_shared<std::vector<Neighbours>>(
              neighbours(m_lastRow + 1, getHeight(output->getDataType())))),
          m_columns(boost::make_shared<RowMix>(
              neighbours(getWidth(input->getDataType()), getWidth(output->getDataType())),
              getWidth(input->getDataType()), channels, sampleBytes)) {}

    boost::shared_ptr<Processor> clone() override { return boost::make_shared<MixProcessor>(*this); }

    void process(const Rect& band) override {
        // Each call gets its own workspace, because bands on other threads may be processed at the
        // same time.
        std::vector<std::uint8_t> workspace = m_columns->workspace();
        for (std::uint32_t y = band.y; y < band.y + band.height; ++y) {
            const auto [first, second] = (*m_rows)[y];
            // At the last row, `first + 1` would lie outside the frame. The fraction is 0 there,
            // and the same row is passed twice.
            resizeRow(*m_columns, m_in.row(first), m_in.row(std::min(first + 1, m_lastRow)), second,
                      m_out.row(y), workspace.data());
        }
    }

private:
    PixelRows m_in, m_out;
    std::uint32_t m_lastRow;
    boost::shared_ptr<const std::vector<Neighbours>> m_rows;
    boost::shared_ptr<const RowMix> m_columns;
};

/// Returns the source column for each target column of a mosaic. Also works for rows. If the number of target
/// columns is odd, the last one repeats the first column of the last cell. If the source has only one column,
/// it is used for both columns of each cell.
std::vector<std::uint32_t> cellSources(std::uint32_t source, std::uint32_t target) {
    // Working in cells of two keeps the order of the colors. Going from 8 columns to 4, the
    // positions are 0 and 2, which gives the columns 0, 1, 4 and 5.
    const std::uint32_t cells = std::max(target / 2, 1U), lastCell = std::max(source / 2, 1U) - 1;
    std::vector<std::uint32_t> result;
    double position = 0;
    for (std::uint32_t cell = 0; cell < cells; ++cell, position += double(source) / target) {
        // An odd number of source columns leaves one outside the cells. From 5 to 20 columns, the
        // last position is 2.25, but the last cell is 1.
        const std::uint32_t first = 2 * std::min(static_cast<std::uint32_t>(position), lastCell);
        result.push_back(first);
        result.push_back(std::min(first + 1, source - 1));
    }
    // From 8 to 5 columns, the cells give 0, 1, 2 and 3, and the fifth column repeats 2. With a
    // target of 1, the resize below cuts off the second column.
    if (target > result.size())
        result.push_back(result[result.size() - 2]);
    result.resize(target);
    return result;
}

void resizeMosaic(const FrameHandle& frame, const FrameHandle& result, std::uint32_t pixelBytes) {
    const DataTypeHandle source = frame->getDataType(), target = result->getDataType();
    const auto columns = cellSources(getWidth(source), getWidth(target));
    const auto rows = cellSources(getHeight(source), getHeight(target));
    const PixelRows in = pixelRows(frame, pixelBytes), out = pixelRows(result, pixelBytes);
    forEachRow(rows.size(), columns.size() * pixelBytes,
               [&](std::size_t y) { pickColumns(in.row(rows[y]), out.row(y), columns, pixelBytes); });
}

/// Reduces an 8-bit frame to exactly half its size. This is the usual case for previews.
void halve(const FrameHandle& frame, const FrameHandle& result) {
    // Each target row needs two source rows. Row 2 * y + 1 exists because the caller has checked
    // that the source has exactly twice the height.
    const PixelRows in = pixelRows(frame, 1), out = pixelRows(result, 1);
    const std::size_t width = getWidth(result->getDataType());
    forEachRow(getHeight(result->getDataType()), width,
               [&](std::size_t y) { halveRow(in.row(2 * y), in.row(2 * y + 1), out.row(y), width); });
}

// Declared here because `resizedPlane` and `resized` depend on each other. The recursion ends
// after one level, as the planes are monochrome.
FrameHandle resized(const FrameHandle& frame, const DataTypeHandle& target, const BufferAllocator& allocator);

/// Returns a resized plane that consists of every `step`th sample in a row, beginning with `first`.
FrameHandle resizedPlane(const FrameHandle& frame, std::uint32_t first, std::uint32_t step,
                         std::uint32_t width, std::uint32_t newWidth, std::uint32_t newHeight) {
    const DataTypeHandle type = frame->getDataType();
    const std::uint32_t depth = getBitDepth(type), height = getHeight(type), bytes = bytesPerSample(depth);
    const auto typeOf = [&](std::uint32_t columns, std::uint32_t rows) {
        return VideoDataType::create(depth, columns, columns * bytes, rows, VideoFormat::Monochrome);
    };
    // These columns count samples, not pixels. If luma comes first, it has the samples 0, 2, 4 and
    // so on, one chroma channel has 1, 5, 9 and the other 3, 7, 11.
    std::vector<std::uint32_t> columns(width);
    for (std::uint32_t x = 0; x < width; ++x)
        columns[x] = first + x * step;
    const FrameHandle plane = frame->createWithDataType(typeOf(width, height), 0, defaultAllocator);
    const PixelRows in = pixelRows(frame, 2 * bytes), out = pixelRows(plane, bytes);
    forEachRow(height, std::size_t(width) * bytes,
               [&](std::size_t y) { pickColumns(in.row(y), out.row(y), columns, bytes); });
    return resized(plane, typeOf(newWidth, newHeight), defaultAllocator);
}

template <std::size_t sampleBytes>
void weave(const std::uint8_t* luma, const std::uint8_t* const chroma[2], bool chromaFirst, std::uint8_t* out,
           std::size_t width) {
    for (std::size_t x = 0; x < width; ++x, out += 2 * sampleBytes) {
        std::memcpy(out + (chromaFirst ? sampleBytes : 0), luma + x * sampleBytes, sampleBytes);
        // Even pixels take the first chroma channel and odd ones the second, and both pixels of a
        // pair use the same index. Pixel 5, for example, gets sample 2 of the second channel.
        std::memcpy(out + (chromaFirst ? 0 : sampleBytes), chroma[x % 2] + x / 2 * sampleBytes, sampleBytes);
    }
}

/// Resizes luma and the two chroma channels separately. If the width is odd, the last pixel uses its
/// neighbor's chroma.
void resize422(const FrameHandle& frame, const FrameHandle& result) {
    const DataTypeHandle source = frame->getDataType(), target = result->getDataType();
    const std::uint32_t width = getWidth(source), newWidth = getWidth(target), newHeight = getHeight(target);
    const bool chromaFirst = isChromaFirst(getVideoFormat(source));
    const std::uint32_t bytes = bytesPerSample(getBitDepth(source)), chroma = chromaFirst ? 0 : 1;
    // An odd source width drops the chroma of the last pixel, and an odd target width needs an
    // extra pair: 5 source columns give 2 pairs, but 5 target columns give 3.
    const std::uint32_t pairs = std::max(width / 2, 1U), newPairs = (newWidth + 1) / 2;
    const FrameHandle luma = resizedPlane(frame, 1 - chroma, 2, width, newWidth, newHeight);
    const FrameHandle cb = resizedPlane(frame, chroma, 4, pairs, newPairs, newHeight);
    // A frame with a single column has only one chroma channel.
    const FrameHandle cr = width > 1 ? resizedPlane(frame, chroma + 2, 4, pairs, newPairs, newHeight) : cb;

    const PixelRows lumaRows = pixelRows(luma, bytes), cbRows = pixelRows(cb, bytes),
                    crRows = pixelRows(cr, bytes), out = pixelRows(result, 2 * bytes);
    forEachRow(newHeight, std::size_t(2) * bytes * newWidth, [&](std::size_t y) {
        const std::uint8_t* const chromas[] = {cbRows.row(y), crRows.row(y)};
        (bytes == 1 ? weave<1> : weave<2>)(lumaRows.row(y), chromas, chromaFirst, out.row(y), newWidth);
    });
}

FrameHandle resized(const FrameHandle& frame, const DataTypeHandle& target,
                    const BufferAllocator& allocator) {
    const DataTypeHandle source = videoType(frame);
    if (!target)
        raiseUnlogged("Can't process frame with empty data type.");
    const VideoFormat format = getVideoFormat(source);
    const std::uint32_t depth = getBitDepth(source);
    if (getBitDepth(target) != depth)
        raiseUnlogged("The bit depth of the source frame and the requested data type are not the same.");
    if (getVideoFormat(target) != format)
        raiseUnlogged("The video format of the source frame and the requested data type are not the same.");

    const std::uint32_t width = getWidth(source), height = getHeight(source);
    const std::uint32_t newWidth = getWidth(target), newHeight = getHeight(target);
    // Returns the frame itself, not a copy. If only the stride differs, the pixels must still be
    // moved to a new frame.
    if (newWidth == width && newHeight == height && getStride(target) == getStride(source))
        return frame;
    // The steps below divide by the new sizes and subtract 1 from the old ones, so none of them
    // may be 0.
    if (width == 0 || height == 0 || newWidth == 0 || newHeight == 0)
        raiseUnlogged("There are no pixels.");

    const FrameHandle result = frame->createWithDataType(target, 0, allocator);
    if (isBayerFormat(format)) {
        if (depth < 8 || depth > 16)
            raiseUnlogged(text("Resize of Bayer image with bit depth of \"", depth, "\" is not supported."));
        resizeMosaic(frame, result, bytesPerSample(depth));
        return result;
    }

    if (isYuv422Format(format) && depth >= 8 && depth <= 16) {
        resize422(frame, result);
        return result;
    }

    const std::uint32_t pixelBytes = bytesPerPixel(format, depth);
    const bool isWide = format == VideoFormat::Rgb48 || format == VideoFormat::Bgr48;
    // The mixing works on samples. Rgb48 has 3 channels of 2 bytes, while a pixel outside the RGB
    // family counts as one sample.
    const std::uint32_t sampleBytes = !isRgbFamily(format) ? pixelBytes : isWide ? 2 : 1;
    const bool isTenBits = format == VideoFormat::Rgb30 || format == VideoFormat::Bgr30;
    if (isTenBits || (!isRgbFamily(format) && format != VideoFormat::Monochrome) || sampleBytes == 3 ||
        sampleBytes > 4)
        raiseUnlogged(text("Resize of ", source->toString(), " is not supported."));
    // Comparing with the doubled new size also excludes odd sources, whose last row or column
    // would be left over.
    if (pixelBytes == 1 && 2 * newWidth == width && 2 * newHeight == height)
        halve(frame, result);
    else
        runProcessor(boost::make_shared<MixProcessor>(frame, result, pixelBytes / sampleBytes, sampleBytes),
                     {0, 0, newWidth, newHeight}, bandCount(newHeight, matrixCost * newWidth * pixelBytes));
    return result;
}

} // namespace

FrameHandle resize(FrameHandle frame, DataTypeHandle target, BufferAllocator allocator) {
    // Only a `GeneralException` gets the prefix. Exceptions of other types pass through unchanged.
    try {
        return resized(frame, target, allocator);
    } catch (const GeneralException& exception) {
        raise(text("Could not resize frame. ", exception.message()));
    }
}

} // namespace Common::VideoProcessor
