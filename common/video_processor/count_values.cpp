/*
 * Builds histograms of the color samples in a frame, spreading the work over the worker pool. The
 * rows are split into bands, and each band fills tables of its own, so the workers share no
 * counters and need no locks. Within a band, neighboring pixels go to different tables. After the
 * pool has finished, all tables of all bands are added up into one result.
 */
#include "common/video_processor/count_values.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/worker_pool.h"

#include <algorithm>
#include <cstring>

namespace Common::VideoProcessor {

namespace {

/// Adds a row to the counts. Neighboring pixels often have the same value, and incrementing a count has to
/// wait for the previous increment of the same count. So neighbors are counted in different tables.
template <typename Sample, unsigned step, unsigned tables>
void countRow(const std::uint8_t* row, std::size_t width, unsigned bits, std::uint32_t* counts) {
    constexpr unsigned colors = std::min(step, 3u), pixelBytes = step * sizeof(Sample);
    if (sizeof(Sample) == 1)
        bits = 8; // makes this a constant for the compiler
    const std::uint32_t maxValue = (1u << bits) - 1;
    const auto countPixel = [&](std::size_t x, unsigned table) {
        for (unsigned color = 0; color < colors; ++color) {
            Sample value;
            std::memcpy(&value, row + x * pixelBytes + color * sizeof value, sizeof value);
            // The tables follow one another, and each contains the counts of all colors. With 8
            // bits and three colors, the value 10 of color 2 in table 1 has the index ((1 * 3 + 2)
            // << 8) + 10 = 1290.
            ++counts[((table * colors + color) << bits) + (value & maxValue)];
        }
    };
    std::size_t x = 0;
    for (; x + tables <= width; x += tables)
#pragma GCC unroll 8
        for (unsigned table = 0; table < tables; ++table)
            countPixel(x + table, table);
    // The remaining pixels, fewer than `tables`, all go to the first table.
    for (; x < width; ++x)
        countPixel(x, 0);
}

// `tables` must equal the template argument of `countRow`, because the caller allocates the counts
// from it.
struct Counter {
    void (*countRow)(const std::uint8_t* row, std::size_t width, unsigned bits, std::uint32_t* counts);
    unsigned tables;
};

template <typename Sample>
Counter counterFor(unsigned samplesPerPixel) {
    switch (samplesPerPixel) {
    case 1:
        return {countRow<Sample, 1, 4>, 4};
    case 3:
        return {countRow<Sample, 3, 2>, 2};
    case 4:
        return {countRow<Sample, 4, 2>, 2};
    default:
        raise(text("Can't count the values of ", samplesPerPixel, " samples a pixel."));
    }
}

} // namespace

std::vector<std::uint32_t> countValues(FrameHandle frame, unsigned samplesPerPixel, unsigned bits) {
    const std::size_t width = getWidth(frame->getDataType()), height = getHeight(frame->getDataType());
    const PixelRows rows = pixelRows(frame, samplesPerPixel * bytesPerSample(bits));
    const Counter counter =
        bits <= 8 ? counterFor<std::uint8_t>(samplesPerPixel) : counterFor<std::uint16_t>(samplesPerPixel);
    const std::size_t size = std::size_t(std::min(samplesPerPixel, 3u)) << bits;

    constexpr std::size_t cost = 4; // of a sample, in bytes to copy
    const unsigned bands = bandCount(height, cost * width * samplesPerPixel);
    std::vector<std::vector<std::uint32_t>> counts(bands);
    workerPool.run(bands, [&](unsigned band) {
        std::vector<std::uint32_t> own(size * counter.tables);
        // Adjacent bands share a boundary, so no row is lost or counted twice. 10 rows in 3 bands
        // become 0-2, 3-5 and 6-9.
        for (std::size_t y = height * band / bands; y < height * (band + 1) / bands; ++y)
            counter.countRow(rows.row(y), width, bits, own.data());
        counts[band] = std::move(own);
    });
    std::vector<std::uint32_t> sum(size);
    for (const std::vector<std::uint32_t>& own : counts)
        for (std::size_t i = 0; i < own.size(); i += size)
            std::transform(sum.begin(), sum.end(), own.begin() + i, sum.begin(), std::plus());
    return sum;
}

} // namespace Common::VideoProcessor
