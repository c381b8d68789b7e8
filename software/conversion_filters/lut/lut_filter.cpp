/*
 * Applies tone curves to frames through a function that maps one row. outputFormat chooses this
 * function from the video format and the settings, builds its lookup tables and keeps both until
 * the format changes; processBuffer then runs it over each row. So outputFormat has to succeed
 * before processBuffer can do anything. Curves are evaluated only while the tables are built, and
 * saturation is applied afterwards to 8-bit color results.
 */
#include "software/conversion_filters/lut/lut_filter.h"

#include "common/data/video_format.h"
#include "common/video_processor/lut_rows.h"
#include "common/video_processor/row_bands.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

namespace Common::Lut {
namespace {

using namespace VideoProcessor;

using MapRow = std::function<void(const std::uint8_t* in, std::uint8_t* out)>;
using Curves = std::array<CurveSettings, 3>;

/// Returns a table for each curve. Equal curves are calculated only once.
template <typename Table>
std::array<Table, 3> tabulated(const Curves& curves, Table empty, unsigned inputBits, unsigned outputBits) {
    std::array<Table, 3> tables{empty, empty, empty};
    for (std::size_t i = 0; i < tables.size(); ++i) {
        if (i > 0 && curves[i] == curves[i - 1])
            tables[i] = tables[i - 1];
        else
            ToneCurve(curves[i]).tabulate(std::span<typename Table::value_type>(tables[i]), inputBits,
                                          outputBits);
    }
    return tables;
}

std::array<ByteTable, 3> byteTables(const Curves& curves, unsigned inputBits) {
    return tabulated(curves, ByteTable(), inputBits, 8);
}

/// For samples of two bytes.
template <typename Out>
std::array<std::vector<Out>, 3> wordTables(const Curves& curves, unsigned inputBits, unsigned outputBits) {
    return tabulated(curves, std::vector<Out>(std::size_t(1) << inputBits), inputBits, outputBits);
}

/// Maps each sample of a pixel with the table for its position. A single sample can become several.
template <std::size_t inputSamples, std::size_t outputSamples, typename Out>
MapRow wordMap(std::size_t pixels, std::array<std::vector<Out>, 3> tables) {
    return [=, tables = std::move(tables)](const std::uint8_t* in, std::uint8_t* out) {
        // Tables have 2^inputBits entries, so the mask drops stray higher bits and keeps the index
        // in range. With 12 bits it is 4095, and the sample 4101 reads entry 5.
        const std::size_t mask = tables[0].size() - 1;
        const Out* const tablesBySample[] = {tables[0].data(), tables[1].data(), tables[2].data()};
        for (std::size_t x = 0; x < pixels; ++x) {
            std::array<std::uint16_t, inputSamples> pixel;
            std::array<Out, outputSamples> result;
            std::memcpy(&pixel, in + x * sizeof pixel, sizeof pixel);
            // With one input sample the remainder is always 0, so three outputs read the same gray
            // value from three tables; with three samples each has its own table.
            for (std::size_t i = 0; i < outputSamples; ++i)
                result[i] = tablesBySample[i][pixel[i % inputSamples] & mask];
            std::memcpy(out + x * sizeof result, &result, sizeof result);
        }
    };
}

MapRow byteMap(std::size_t pixels, std::size_t pixelBytes, const std::array<ByteTable, 3>& tables) {
    return [=](const std::uint8_t* in, std::uint8_t* out) {
        lookUpPixels(in, out, pixels, pixelBytes, tables.data());
    };
}

MapRow withSaturation(MapRow mapColors, std::size_t pixels, std::size_t pixelBytes, double saturation) {
    if (saturation == 0)
        return mapColors;
    // Settings beyond -1 and 1 count as full. For 0.5, part is 127 and the change is {127, 128};
    // for -0.5 it is {0, 128}.
    const auto part = static_cast<std::uint8_t>(std::min(std::abs(saturation), 1.0) * 255);
    const SaturationChange change{saturation > 0 ? part : std::uint8_t(0), std::uint8_t(255 - part)};
    return [=, mapColors = std::move(mapColors)](const std::uint8_t* in, std::uint8_t* out) {
        // The saturation step works in place on the mapped colors, so the curves have to come
        // first.
        mapColors(in, out);
        changeSaturation(out, pixels, pixelBytes, change);
    };
}

struct RowMap {
    std::size_t inputPixelBytes, outputPixelBytes;
    MapRow map; ///< empty if the format has no tables
};

RowMap grayMap(std::size_t width, unsigned depth, const LutSettings& settings) {
    const Curves& curves = settings.curves;
    // A negative depth has become a huge unsigned number and is caught here too. The empty map
    // makes the frame pass unchanged.
    if (depth < 1 || depth > 16)
        return {};
    if (settings.convertsGrayToRgb) {
        MapRow map =
            depth > 8 ? wordMap<1, 3>(width, wordTables<std::uint8_t>(curves, depth, 8))
                      : [=, tables = byteTables(curves, depth)](const std::uint8_t* in, std::uint8_t* out) {
                            lookUpGray(in, out, width, tables.data());
                        };
        return {bytesPerSample(depth), 3, withSaturation(std::move(map), width, 3, settings.saturation)};
    }
    if (depth > 8)
        return {2, 2, wordMap<1, 1>(width, wordTables<std::uint16_t>(curves, depth, depth))};
    // Depths below 8 have no map here and pass unchanged. The saturation setting isn't used for a
    // result that stays gray.
    return depth == 8 ? RowMap{1, 1, byteMap(width, 1, byteTables(curves, 8))} : RowMap{};
}

RowMap rowMap(const LegacyFormat& format, const LutSettings& settings) {
    const std::size_t width = static_cast<std::uint32_t>(format.width);
    Curves curves = settings.curves;
    // The lambdas refer to the local curves, so a swap before the call changes which curve goes to
    // which sample.
    const auto bytes = [&](std::size_t pixelBytes) -> RowMap {
        return {pixelBytes, pixelBytes,
                withSaturation(byteMap(width, pixelBytes, byteTables(curves, 8)), width, pixelBytes,
                               settings.saturation)};
    };
    const auto words = [&]() -> RowMap {
        return {6, 6, wordMap<3, 3>(width, wordTables<std::uint16_t>(curves, 16, 16))};
    };
    switch (static_cast<VideoFormat>(format.videoFormat)) {
    case VideoFormat::Monochrome:
        return grayMap(width, static_cast<unsigned>(format.bitDepth), settings);
    case VideoFormat::Rgb24:
        return bytes(3);
    case VideoFormat::Rgb32:
        return bytes(4);
    case VideoFormat::Rgb48:
        return words();
    case VideoFormat::Bgr24:
        // Tables go by a sample's position, and the first sample of BGR is blue, so the blue curve
        // has to come first.
        std::swap(curves[0], curves[2]);
        return bytes(3);
    case VideoFormat::Bgr32:
        std::swap(curves[0], curves[2]);
        return bytes(4);
    case VideoFormat::Bgr48:
        std::swap(curves[0], curves[2]);
        return words();
    default:
        return {};
    }
}

std::size_t strideOf(const LegacyFormat& format) {
    return static_cast<std::uint32_t>(format.stride);
}

} // namespace

bool LutFilter::outputFormat(const LegacyFormat& in, LegacyFormat& out) {
    if (!m_mapRow || std::memcmp(&in, &m_input, sizeof in) != 0) {
        RowMap map = rowMap(in, m_settings);
        const std::size_t width = static_cast<std::uint32_t>(in.width), stride = strideOf(in);
        // Without tables both pixel sizes are 0 and the checks pass. No member has been assigned
        // yet, so a rejected format leaves the previous state as it was. The second limit is
        // needed because the new stride is stored in 32 bits.
        if (width * map.inputPixelBytes > stride ||
            width * map.outputPixelBytes > std::numeric_limits<std::uint32_t>::max())
            return false;
        m_input = m_output = in;
        m_rowBytes = map.map ? width * map.outputPixelBytes : stride;
        m_mapRow = map.map ? std::move(map.map) : [stride](const std::uint8_t* row, std::uint8_t* result) {
            std::memcpy(result, row, stride);
        };
        // Pixel sizes differ only when gray becomes RGB24. The result's rows then have no gap
        // between them: 640 gray pixels give a stride of 1920.
        if (map.inputPixelBytes != map.outputPixelBytes) {
            m_output.videoFormat = static_cast<std::int32_t>(VideoFormat::Rgb24);
            m_output.bitDepth = 24;
            m_output.stride = static_cast<std::int32_t>(m_rowBytes);
        }
    }
    out = m_output;
    return true;
}

bool LutFilter::processBuffer(const std::uint8_t* in, std::uint8_t* out) {
    if (!m_mapRow)
        return false;
    const std::size_t inputStride = strideOf(m_input), outputStride = strideOf(m_output);
    const std::size_t cost = m_settings.saturation == 0 ? 1 : matrixCost;
    forEachRow(static_cast<std::uint32_t>(m_output.height), cost * outputStride, [&](std::size_t y) {
        std::uint8_t* const row = out + y * outputStride;
        m_mapRow(in + y * inputStride, row);
        // The difference can't underflow: m_rowBytes is the stride itself or was checked against
        // it in outputFormat. For copied rows it is 0.
        std::memset(row + m_rowBytes, 0, outputStride - m_rowBytes);
    });
    return true;
}

} // namespace Common::Lut
