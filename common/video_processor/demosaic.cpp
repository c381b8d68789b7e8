#include "common/video_processor/demosaic.h"

#include <algorithm>
#include <cstddef>
#include <type_traits>

// Compiled once for each set of vector instructions. The best one is chosen at run time.
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/demosaic.cpp"
#include <hwy/foreach_target.h>

#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

/// A sample and the sums of its neighbors.
template <typename Value>
struct Neighbourhood {
    Value centre;
    Value beside, besideFar;     // left and right, one and two columns away
    Value vertical, verticalFar; // above and below, one and two rows away
    Value diagonal;
};

int half(int value) {
    return value >> 1;
}
template <typename Vector>
Vector half(Vector value) {
    return hn::ShiftRight<1>(value);
}
template <typename Value>
Value twice(Value value) {
    return value + value;
}

// The four interpolation rules, in eighths, for single samples and for vectors of them. Each row contains
// green and one more color. "Other" is the color that only the rows above and below contain.
template <typename Value>
Value greenAtColour(const Neighbourhood<Value>& n) {
    return twice(twice(n.centre) + n.beside + n.vertical) - n.besideFar - n.verticalFar;
}
template <typename Value>
Value otherAtColour(const Neighbourhood<Value>& n) {
    const Value far = n.besideFar + n.verticalFar;
    return twice(twice(n.centre) + n.centre + n.diagonal) - far - half(far);
}
template <typename Value>
Value colourAtGreen(const Neighbourhood<Value>& n) {
    return twice(twice(n.centre + n.beside)) + n.centre - n.diagonal - n.besideFar + half(n.verticalFar);
}
template <typename Value>
Value otherAtGreen(const Neighbourhood<Value>& n) {
    return twice(twice(n.centre + n.vertical)) + n.centre - n.diagonal - n.verticalFar + half(n.besideFar);
}

/// In and Out are the types of an input sample and of an output channel.
template <typename In, typename Out, int channels>
class Demosaic {
public:
    explicit Demosaic(const Mosaic& mosaic)
        : m_mosaic(mosaic),
          m_right(std::max(mosaic.inputDepth - mosaic.channelDepth, 0)),
          m_left(std::max(mosaic.channelDepth - mosaic.inputDepth, 0)),
          m_maximum((1 << mosaic.inputDepth) - 1) {}

    void cells(const Rect& region) const {
        if (region.width == 0 || region.height == 0)
            return;
        const std::size_t end = std::size_t(region.y) + region.height;
        for (std::size_t y = region.y; y + 2 <= end; y += 2)
            cellRow(region, y);
        // If the number of rows is odd, the last one uses the samples of the row before, which is written
        // again.
        if (region.height % 2 != 0)
            cellRow(region, end == 1 ? 0 : end - 2);
    }

    void interior(const Rect& region) const {
        const std::size_t end = std::size_t(region.x) + region.width;
        for (std::size_t y = region.y; y < std::size_t(region.y) + region.height; ++y) {
            std::size_t x = byVectors(region.x, end, [&](std::size_t x) { interpolateMany(x, y); });
            for (; x < end; ++x)
                interpolateOne(x, y);
        }
    }

private:
    // Functions that pass vectors to others are always inlined, because calls would have to store the vectors
    // in memory.
    //
    // Vectors hold the samples of even and of odd columns separately. Each sample has a lane of twice its
    // size, because a pair of neighboring samples in memory already has this size.
    using Wide = std::conditional_t<sizeof(In) == 1, std::int16_t, std::int32_t>;
    static constexpr int sampleBits = 8 * sizeof(In);
    static constexpr hn::ScalableTag<In> samples{};
    static constexpr hn::Repartition<Wide, hn::ScalableTag<In>> lanes{};
    static constexpr hn::Repartition<std::make_unsigned_t<Wide>, hn::ScalableTag<In>> unsignedLanes{};
    using Vector = hn::Vec<decltype(lanes)>;

    /// Counted from the vector's first column.
    struct Columns {
        Vector even, odd;
        Columns operator+(const Columns& other) const { return {even + other.even, odd + other.odd}; }
    };

    /// Calls work(x) for complete vectors of columns. The last call may process some columns again. Returns
    /// the column after the last vector, or `x` if there isn't space for a single one.
    template <typename Work>
    HWY_INLINE static std::size_t byVectors(std::size_t x, std::size_t end, const Work& work) {
        const std::size_t step = hn::Lanes(samples);
        if (end - x < step)
            return x;
        for (; x + step <= end; x += step)
            work(x);
        if (x < end)
            work(end - step);
        return end;
    }

    /// The rows of some cameras begin at odd addresses.
    typedef In Sample [[gnu::aligned(1)]];
    const Sample* input(std::size_t x, std::size_t y) const {
        return reinterpret_cast<const Sample*>(m_mosaic.input.row(y)) + x;
    }
    int sample(std::size_t x, std::size_t y) const {
        In value;
        std::memcpy(&value, input(x, y), sizeof value);
        return value;
    }
    Out* output(std::size_t x, std::size_t y) const {
        return reinterpret_cast<Out*>(m_mosaic.output.row(y)) + x * channels;
    }
    bool isRedRow(std::size_t y) const { return y % 2 == m_mosaic.redRow; }
    /// Returns true if the sample is red or blue.
    bool isColour(std::size_t x, std::size_t y) const {
        return (x + y) % 2 == (m_mosaic.redColumn + m_mosaic.redRow) % 2;
    }

    /// `colour` is the color that the row contains besides green.
    void put(std::size_t x, std::size_t y, bool isRedRow, int colour, int green, int other) const {
        Out* pixel = output(x, y);
        pixel[0] = static_cast<Out>((isRedRow ? colour : other) >> m_right << m_left);
        pixel[1] = static_cast<Out>(green >> m_right << m_left);
        pixel[2] = static_cast<Out>((isRedRow ? other : colour) >> m_right << m_left);
        if constexpr (channels == 4)
            pixel[3] = 255;
    }
    HWY_INLINE void put(std::size_t x, std::size_t y, bool isRedRow, Columns colour, Columns green,
                        Columns other) const {
        const auto first = merged(isRedRow ? colour : other), third = merged(isRedRow ? other : colour);
        const hn::DFromV<decltype(first)> tag;
        if constexpr (channels == 4)
            hn::StoreInterleaved4(first, merged(green), third, hn::Set(tag, 255), tag, output(x, y));
        else
            hn::StoreInterleaved3(first, merged(green), third, tag, output(x, y));
    }

    HWY_INLINE Columns load(const Sample* first) const {
        const auto pairs = hn::BitCast(unsignedLanes, hn::LoadU(samples, first));
        return {hn::BitCast(lanes, hn::And(pairs, hn::Set(unsignedLanes, static_cast<In>(-1)))),
                hn::BitCast(lanes, hn::ShiftRight<sampleBits>(pairs))};
    }

    /// Returns the values for a channel of the output in the order of their columns.
    HWY_INLINE auto merged(const Columns& values) const {
        if constexpr (sizeof(In) == 1) {
            return hn::BitCast(samples, hn::Or(values.even, hn::ShiftLeft<sampleBits>(values.odd)));
        } else if constexpr (sizeof(Out) == 2) {
            const Vector odd = hn::ShiftLeft<sampleBits>(hn::ShiftLeftSame(values.odd, m_left));
            return hn::OddEven(hn::BitCast(samples, odd),
                               hn::BitCast(samples, hn::ShiftLeftSame(values.even, m_left)));
        } else {
            const Vector odd = hn::ShiftLeft<sampleBits>(hn::ShiftRightSame(values.odd, m_right));
            const auto both = hn::OddEven(hn::BitCast(samples, odd),
                                          hn::BitCast(samples, hn::ShiftRightSame(values.even, m_right)));
            return hn::TruncateTo(hn::Rebind<Out, decltype(samples)>(), both);
        }
    }

    int limited(int eighths) const { return std::clamp(eighths >> 3, 0, m_maximum); }
    Vector limited(Vector eighths) const {
        return hn::Min(hn::Max(hn::ShiftRight<3>(eighths), hn::Zero(lanes)),
                       hn::Set(lanes, static_cast<Wide>(m_maximum)));
    }

    void interpolateOne(std::size_t x, std::size_t y) const {
        const Sample *above2 = input(x, y - 2), *above = input(x, y - 1), *row = input(x, y),
                     *below = input(x, y + 1), *below2 = input(x, y + 2);
        const Neighbourhood<int> n{row[0],
                                   row[-1] + row[1],
                                   row[-2] + row[2],
                                   above[0] + below[0],
                                   above2[0] + below2[0],
                                   above[-1] + above[1] + below[-1] + below[1]};
        if (isColour(x, y))
            put(x, y, isRedRow(y), n.centre, limited(greenAtColour(n)), limited(otherAtColour(n)));
        else
            put(x, y, isRedRow(y), limited(colourAtGreen(n)), n.centre, limited(otherAtGreen(n)));
    }

    HWY_INLINE void interpolateMany(std::size_t x, std::size_t y) const {
        const Sample *above = input(x, y - 1), *row = input(x, y), *below = input(x, y + 1);
        const Columns left = load(row - 2), here = load(row), right = load(row + 2);
        const Columns verticalLeft = load(above - 2) + load(below - 2), vertical = load(above) + load(below),
                      verticalRight = load(above + 2) + load(below + 2);
        const Columns verticalFar = load(input(x, y - 2)) + load(input(x, y + 2));
        const Neighbourhood<Vector> even{here.even,     left.odd + here.odd, left.even + right.even,
                                         vertical.even, verticalFar.even,    verticalLeft.odd + vertical.odd};
        const Neighbourhood<Vector> odd{
            here.odd,     here.even + right.even, left.odd + right.odd,
            vertical.odd, verticalFar.odd,        vertical.even + verticalRight.even};
        if (isColour(x, y))
            put(x, y, isRedRow(y), Columns{even.centre, limited(colourAtGreen(odd))},
                Columns{limited(greenAtColour(even)), odd.centre},
                Columns{limited(otherAtColour(even)), limited(otherAtGreen(odd))});
        else
            put(x, y, isRedRow(y), Columns{limited(colourAtGreen(even)), odd.centre},
                Columns{even.centre, limited(greenAtColour(odd))},
                Columns{limited(otherAtGreen(even)), limited(otherAtColour(odd))});
    }

    /// Processes the cells in the rows y and y + 1, but writes only the rows in the region.
    void cellRow(const Rect& region, std::size_t y) const {
        const std::size_t end = std::size_t(region.x) + region.width, pairsEnd = end - region.width % 2;
        std::size_t x = byVectors(region.x, pairsEnd, [&](std::size_t x) { manyCells(region, x, y); });
        for (; x < pairsEnd; x += 2)
            for (const std::size_t column : {x, x + 1})
                oneCell(region, x, y, column);
        // If the number of columns is odd, the last one uses the samples of the column before.
        if (x < end)
            oneCell(region, x == 0 ? 0 : x - 1, y, x);
    }

    void oneCell(const Rect& region, std::size_t x, std::size_t y, std::size_t column) const {
        const bool colourFirst = isColour(x, y);
        putCells<int>(region, column, y, {sample(x + !colourFirst, y), sample(x + colourFirst, y + 1)},
                      {sample(x + colourFirst, y), sample(x + !colourFirst, y + 1)});
    }

    HWY_INLINE void manyCells(const Rect& region, std::size_t x, std::size_t y) const {
        const Columns first = load(input(x, y)), second = load(input(x, y + 1));
        const auto twin = [](Vector value) { return Columns{value, value}; };
        if (isColour(x, y))
            putCells<Columns>(region, x, y, {twin(first.even), twin(second.odd)},
                              {twin(first.odd), twin(second.even)});
        else
            putCells<Columns>(region, x, y, {twin(first.odd), twin(second.even)},
                              {twin(first.even), twin(second.odd)});
    }

    template <typename Value>
    struct Rows {
        Value first, second;
    };
    template <typename Value>
    HWY_INLINE void putCells(const Rect& region, std::size_t x, std::size_t y, const Rows<Value>& colour,
                             const Rows<Value>& green) const {
        if (y >= region.y)
            put(x, y, isRedRow(y), colour.first, green.first, colour.second);
        if (y + 1 < std::size_t(region.y) + region.height)
            put(x, y + 1, isRedRow(y + 1), colour.second, green.second, colour.first);
    }

    const Mosaic& m_mosaic;
    int m_right, m_left, m_maximum;
};

template <typename Work>
void withTypes(const Mosaic& mosaic, const Work& work) {
    if (mosaic.inputDepth == 8)
        mosaic.outputBits == 24 ? work(Demosaic<std::uint8_t, std::uint8_t, 3>(mosaic))
                                : work(Demosaic<std::uint8_t, std::uint8_t, 4>(mosaic));
    else if (mosaic.outputBits == 48)
        work(Demosaic<std::uint16_t, std::uint16_t, 3>(mosaic));
    else
        mosaic.outputBits == 24 ? work(Demosaic<std::uint16_t, std::uint8_t, 3>(mosaic))
                                : work(Demosaic<std::uint16_t, std::uint8_t, 4>(mosaic));
}

void cells(const Mosaic& mosaic, const Rect& region) {
    withTypes(mosaic, [&](const auto& demosaic) { demosaic.cells(region); });
}

void interior(const Mosaic& mosaic, const Rect& region) {
    withTypes(mosaic, [&](const auto& demosaic) { demosaic.interior(region); });
}

} // namespace
} // namespace Common::VideoProcessor::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

HWY_EXPORT(cells);
HWY_EXPORT(interior);

void demosaicCells(const Mosaic& mosaic, const Rect& region) {
    HWY_DYNAMIC_DISPATCH(cells)(mosaic, region);
}

void demosaicInterior(const Mosaic& mosaic, const Rect& region) {
    HWY_DYNAMIC_DISPATCH(interior)(mosaic, region);
}

} // namespace Common::VideoProcessor
#endif
