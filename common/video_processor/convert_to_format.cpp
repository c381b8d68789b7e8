/*
 * Converts a frame to another pixel format. `convertToFormat` searches a table for an entry whose
 * sets contain the source and the target format, and calls its function. Most of these functions
 * create a frame from a changed copy of the data type and fill it row by row with the functions
 * for pixel rows, while exchanges within the same pixel size work directly on the given frame.
 * Conversions from or to 4:2:0 share one description of where the planes lie. Errors pass through
 * `convertToFormat`, which adds the format names.
 */
#include "common/video_processor/convert_to_format.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bayer_to_rgb.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/color_rows.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <vector>

namespace Common::VideoProcessor {

namespace {

[[noreturn]] void raiseUnsupportedConversion() {
    // `convertToFormat` logs this error with the names of both formats.
    raiseUnlogged("Conversion not supported.");
}

/// Returns a new frame with the same size and metadata, but with other pixels.
FrameHandle newFrame(const FrameHandle& frame, VideoFormat format, std::uint32_t bitDepth,
                     std::uint32_t stride, std::uint32_t extraBytes = 0) {
    // The setters change a clone, because the source frame still needs its own format, depth and
    // stride.
    const DataTypeHandle type = frame->getDataType()->clone();
    setVideoFormat(*type, format);
    setBitDepth(*type, bitDepth);
    setStride(*type, stride);
    return frame->createWithDataType(type, extraBytes, defaultAllocator);
}

/// Reduces Monochrome and Bayer frames to 8 bits. Returns a new frame if the given one has more bits.
FrameHandle with8Bits(const FrameHandle& frame) {
    // Depths below 8 pass unchanged, so a caller that cannot use them has to check first.
    const std::uint32_t depth = getBitDepth(frame->getDataType());
    if (depth > 16)
        raiseUnsupportedConversion();
    return depth > 8 ? reduceTo8Bit(frame) : frame;
}

// ------------------------------------------------ 4:2:0 pictures

/// The planes of an 8-bit 4:2:0 picture. They follow each other, and their rows have no padding. If the size
/// is odd, the last column and row contain only luma.
struct Planes420 {
    std::size_t width, height;
    std::size_t chromaStep, chromaStride;
    std::size_t cb, cr; ///< offsets of their first samples
    std::size_t size;

    // For 5 x 4 pixels, luma takes 20 bytes. Semi-planar chroma starts at 20 (Cb) and 21 (Cr) with
    // rows of 5 bytes, for a size of 30; planar chroma has Cb at 20 and Cr at 24 with rows of 2
    // bytes, for a size of 28.
    Planes420(VideoFormat format, std::size_t pictureWidth, std::size_t pictureHeight)
        : width(pictureWidth), height(pictureHeight) {
        const std::size_t columns = width / 2, rows = height / 2;
        const bool interleaved = format == VideoFormat::Yuv420SemiPlanar;
        chromaStep = interleaved ? 2 : 1;
        chromaStride = interleaved ? width : columns;
        cb = width * height;
        cr = interleaved ? cb + 1 : cb + columns * rows;
        size = cb + (interleaved ? width * rows : 2 * columns * rows);
    }

    explicit Planes420(const DataTypeHandle& type)
        : Planes420(getVideoFormat(type), getWidth(type), getHeight(type)) {}

    // The average number of bytes per row over all planes, rounded down. It is not the distance
    // between two rows of luma, which is `width`.
    std::uint32_t stride() const { return static_cast<std::uint32_t>(3 * width / 2); }
    /// Returns how many bytes the planes need in addition to rows with this stride. This happens if the width
    /// is odd.
    std::uint32_t extraBytes() const {
        // For 5 x 4 semi-planar pixels, 7 x 4 = 28 bytes are 2 short of 30. The minimum keeps the
        // unsigned difference from wrapping when an odd height makes the rows larger than the
        // planes, as with 4 x 3: 18 against 16.
        return static_cast<std::uint32_t>(size - std::min(size, stride() * height));
    }
};

// The planes are addressed by calculated offsets, so the buffer must hold all of them before a
// pointer is handed out. This includes chroma, even if the caller reads only luma.
const std::uint8_t* pixels420(const FrameHandle& frame, const Planes420& planes) {
    const std::uint64_t size = frame->getBuffer()->getSize();
    if (size < planes.size)
        raise(text("The frame has ", size, " bytes, but its planes take ", planes.size, "."));
    return frame->getBuffer()->getData();
}

// ------------------------------------------------ the conversions

FrameHandle exchange422Order(FrameHandle frame, VideoFormat target) {
    // Works in place: the given frame itself gets the new order and format. A depth or row layout
    // that is rejected leaves it unchanged, because both checks come before the first write.
    const DataTypeHandle type = frame->getDataType();
    const std::uint32_t depth = getBitDepth(type);
    if (depth < 8 || depth > 16)
        raiseUnsupportedConversion();
    // Above 8 bits each sample takes a 16-bit word, so the halves to exchange are two bytes long.
    const std::uint32_t pixelBytes = depth == 8 ? 2 : 4;
    const PixelRows rows = pixelRows(frame, pixelBytes);
    const std::size_t width = getWidth(type);
    // The second argument expresses the work for one row. It is the number of bytes here, and is
    // multiplied by `matrixCost` where colors are calculated.
    forEachRow(getHeight(type), width * pixelBytes,
               [&](std::size_t y) { exchangeHalves(rows.row(y), rows.row(y), width, pixelBytes); });
    setVideoFormat(*type, target);
    return frame;
}

// Works in place on the given frame. The exchange is its own inverse, so the same code serves both
// directions.
FrameHandle exchangeColors(FrameHandle frame, VideoFormat target) {
    const DataTypeHandle type = frame->getDataType();
    const PixelRows rows = pixelRows(frame, 3);
    const std::size_t width = getWidth(type);
    forEachRow(getHeight(type), 3 * width,
               [&](std::size_t y) { exchangeRedBlue(rows.row(y), rows.row(y), width, 3); });
    setVideoFormat(*type, target);
    return frame;
}

FrameHandle bayerToRgb(FrameHandle frame, VideoFormat target) {
    const FrameHandle rgb = convertBayerToRgb(24, frame, true, true, nullptr, defaultAllocator);
    // The demosaiced frame has red first. For the other order, its own pixels are exchanged, which
    // avoids a second frame.
    return target == VideoFormat::Rgb24 ? rgb : exchangeColors(rgb, target);
}

FrameHandle yuv420To422(FrameHandle frame, VideoFormat target) {
    const Planes420 planes(frame->getDataType());
    const std::uint8_t* in = pixels420(frame, planes);
    const FrameHandle result = newFrame(frame, target, 8, 2 * getWidth(frame->getDataType()));
    const PixelRows out = pixelRows(result, 2);
    const std::vector<std::uint8_t> gray(planes.width, 128); // used if the picture has only one row
    const auto chromaRow = [&](std::size_t plane, std::size_t y) {
        const std::size_t rows = planes.height / 2;
        // Each chroma row serves two rows of luma. With a height of 5 there are 2 chroma rows, and
        // y = 4 is limited to row 1. The test for 0 must come first, as rows - 1 would wrap
        // around.
        return rows == 0 ? gray.data() : in + plane + std::min(y / 2, rows - 1) * planes.chromaStride;
    };
    forEachRow(planes.height, 2 * planes.width, [&](std::size_t y) {
        weave422(in + y * planes.width, chromaRow(planes.cb, y), chromaRow(planes.cr, y), planes.chromaStep,
                 out.row(y), planes.width);
    });
    return result;
}

FrameHandle yuv420ToRgb(FrameHandle frame, VideoFormat target) {
    // The matrix follows from the source format, so it is chosen before the samples are woven into
    // 4:2:2, where this distinction is gone.
    YuvRowFormat format{getVideoFormat(frame->getDataType()) == VideoFormat::Yuv420SemiPlanar ? bt601
                                                                                              : analogYuv};
    format.blueFirst = target == VideoFormat::Bgr24;
    // The woven samples begin with luma, which matches the default `chromaFirst` of the row
    // format. With an odd width, `yuv422ToRgb` takes the chroma of the last pixel from the pair
    // before it and ignores the Cb that `weave422` stored there.
    const FrameHandle woven = yuv420To422(frame, VideoFormat::Yuv422);
    const PixelRows in = pixelRows(woven, 2);
    const std::size_t width = getWidth(frame->getDataType());
    const FrameHandle result = newFrame(frame, target, 24, static_cast<std::uint32_t>(3 * width));
    const PixelRows out = pixelRows(result, 3);
    forEachRow(getHeight(frame->getDataType()), matrixCost * 3 * width,
               [&](std::size_t y) { yuv422ToRgb(in.row(y), out.row(y), width, format); });
    return result;
}

FrameHandle monochromeToRgb(FrameHandle frame, VideoFormat target) {
    // May be the given frame itself, so it is only read. The result is created from the original
    // frame, and its depth is replaced in any case.
    const FrameHandle source = with8Bits(frame);
    const PixelRows in = pixelRows(source, 1);
    const std::size_t width = getWidth(frame->getDataType());
    const FrameHandle result = newFrame(frame, target, 24, static_cast<std::uint32_t>(3 * width));
    const PixelRows out = pixelRows(result, 3);
    forEachRow(getHeight(frame->getDataType()), 3 * width,
               [&](std::size_t y) { grayToRgb(in.row(y), out.row(y), width); });
    return result;
}

FrameHandle rgbToYuv420(FrameHandle frame, VideoFormat target) {
    const DataTypeHandle type = frame->getDataType();
    const bool blueFirst = getVideoFormat(type) == VideoFormat::Bgr24;
    const PixelRows in = pixelRows(frame, 3);
    const Planes420 planes(target, getWidth(type), getHeight(type));
    // The extra bytes are needed for odd widths, where stride x height is smaller than the planes.
    const FrameHandle result = newFrame(frame, target, 8, planes.stride(), planes.extraBytes());
    std::uint8_t* out = result->getBuffer()->getData();

    // Only the final pair can lack a second row, so no other pair writes here. `rgbTo420` stores
    // at most `width` bytes of chroma.
    std::vector<std::uint8_t> unused(planes.width); // for the last row of an odd height
    forEachRow((planes.height + 1) / 2, matrixCost * 3 * planes.width, [&](std::size_t pair) {
        // With a height of 5, the last pair has y = 4 and below = 4. Both input rows and both luma
        // rows are then the same, so row 4 is simply written twice with equal values, and its
        // chroma is discarded.
        const std::size_t y = 2 * pair, below = std::min(y + 1, planes.height - 1);
        const std::uint8_t* const rows[2] = {in.row(y), in.row(below)};
        std::uint8_t* const luma[2] = {out + y * planes.width, out + below * planes.width};
        std::uint8_t* chroma = below > y ? out + planes.cb + pair * planes.chromaStride : unused.data();
        rgbTo420(rows, luma, chroma, planes.width, blueFirst);
    });
    return result;
}

FrameHandle monochromeToYuv420(FrameHandle frame, VideoFormat target) {
    const FrameHandle source = with8Bits(frame);
    const PixelRows in = pixelRows(source, 1);
    const DataTypeHandle type = frame->getDataType()->clone();
    const Planes420 planes(target, getWidth(type), getHeight(type));
    setVideoFormat(*type, target);
    setBitDepth(*type, 8);
    setStride(*type, planes.stride());
    // The size is widened to 64 bits before the addition, so that the sum cannot overflow 32 bits.
    const BufferHandle buffer = Buffer::create(std::uint64_t(type->getSize(true)) + planes.extraBytes());
    std::uint8_t* out = buffer->getData();
    // The rows are copied one by one because the source may have padding, while the luma plane has
    // none.
    for (std::size_t y = 0; y < planes.height; ++y)
        std::memcpy(out + y * planes.width, in.row(y), planes.width);
    // 128 is neutral chroma. As Cb and Cr are equal, one fill suits both the planar and the
    // interleaved layout, and it also covers whatever follows the planes.
    std::memset(out + planes.cb, 128, buffer->getSize() - planes.cb);
    return Frame::create(type, buffer, frame->getTimestamp(), frame->getFrameNumber());
}

FrameHandle lumaPlane(FrameHandle frame, VideoFormat target) {
    const Planes420 planes(frame->getDataType());
    const DataTypeHandle type = frame->getDataType()->clone();
    setVideoFormat(*type, target);
    setBitDepth(*type, 8);
    // The clone still has the stride of all planes together, which must be replaced by that of
    // luma alone.
    setStride(*type, getWidth(type));
    // Luma is the first plane and has no padding, so the result starts at the first byte of the
    // picture and needs no loop over rows.
    return Frame::create(type, Buffer::create(pixels420(frame, planes), type->getSize(true)),
                         frame->getTimestamp(), frame->getFrameNumber());
}

FrameHandle rgbToMonochrome(FrameHandle frame, VideoFormat target) {
    const DataTypeHandle type = frame->getDataType();
    const VideoFormat format = getVideoFormat(type);
    const bool four = format == VideoFormat::Rgb32 || format == VideoFormat::Bgr32;
    // Tells `rgbToGray` where red and blue are, so that they get the right weights.
    const RgbLayout layout{four ? 4U : 3U, format == VideoFormat::Bgr24 || format == VideoFormat::Bgr32};
    const PixelRows in = pixelRows(frame, static_cast<std::uint32_t>(layout.pixelBytes));
    const FrameHandle result = newFrame(frame, target, 8, getWidth(type));
    const PixelRows out = pixelRows(result, 1);
    const std::size_t width = getWidth(type);
    forEachRow(getHeight(type), matrixCost * width,
               [&](std::size_t y) { rgbToGray(in.row(y), out.row(y), width, layout); });
    return result;
}

/// Returns a frame that still contains the mosaic. Only the bit depth changes.
FrameHandle bayerToMonochrome(FrameHandle frame, VideoFormat) {
    // `with8Bits` would return such a frame unchanged, so it is rejected here.
    if (getBitDepth(frame->getDataType()) < 8)
        raiseUnsupportedConversion();
    return with8Bits(frame);
}

// Each format takes the bit given by its enumerator value, which must therefore be below 32. Sets
// can be joined with | and tested with &.
constexpr std::uint32_t formats(std::initializer_list<VideoFormat> list) {
    std::uint32_t set = 0;
    for (const VideoFormat format : list)
        set |= 1U << static_cast<std::uint32_t>(format);
    return set;
}

struct Conversion {
    // A conversion applies to each combination of a source and a target from these two sets, so
    // its function must handle all of them.
    std::uint32_t sources, targets;
    FrameHandle (*convert)(FrameHandle, VideoFormat target);
};

constexpr std::uint32_t monochrome = formats({VideoFormat::Monochrome});
constexpr std::uint32_t bayer =
    formats({VideoFormat::BayerGrbg, VideoFormat::BayerGbrg, VideoFormat::BayerRggb, VideoFormat::BayerBggr});
constexpr std::uint32_t threeBytes = formats({VideoFormat::Rgb24, VideoFormat::Bgr24});
constexpr std::uint32_t fourBytes = formats({VideoFormat::Rgb32, VideoFormat::Bgr32});
constexpr std::uint32_t bt601Packed = formats({VideoFormat::YCbCr422Bt601, VideoFormat::CbYCr422Bt601});
constexpr std::uint32_t yuv420 = formats({VideoFormat::Yuv420SemiPlanar, VideoFormat::Yuv420Planar});

// The first match is used. No combination occurs twice at present, so the order matters only if an
// entry is added that overlaps another. RGB has only the semi-planar target because `rgbTo420`
// writes Cb and Cr as pairs.
constexpr Conversion conversions[] = {
    {bt601Packed, bt601Packed, exchange422Order},
    {bayer, threeBytes, bayerToRgb},
    {bayer, monochrome, bayerToMonochrome},
    {threeBytes, threeBytes, exchangeColors},
    {threeBytes, formats({VideoFormat::Yuv420SemiPlanar}), rgbToYuv420},
    {threeBytes | fourBytes, monochrome, rgbToMonochrome},
    {monochrome, threeBytes, monochromeToRgb},
    {monochrome, yuv420, monochromeToYuv420},
    {yuv420, threeBytes, yuv420ToRgb},
    {yuv420, monochrome, lumaPlane},
    {formats({VideoFormat::Yuv420Planar}), formats({VideoFormat::Yuv422}), yuv420To422},
};

} // namespace

FrameHandle convertToFormat(FrameHandle frame, VideoFormat target) {
    // Declared outside the try block, because the handler needs them for its message.
    Bastra::String sourceName, targetName;
    try {
        targetName = videoFormatToString(target);
        const DataTypeHandle type = videoType(frame);
        const VideoFormat source = getVideoFormat(type);
        // Returns the same frame without copying. Together with the conversions that work in
        // place, this means that the result may share its pixels with the argument.
        if (source == target)
            return frame;
        sourceName = videoFormatToString(source);
        for (const Conversion& conversion : conversions)
            if ((conversion.sources & formats({source})) && (conversion.targets & formats({target})))
                return conversion.convert(frame, target);
        raiseUnsupportedConversion();
    } catch (const GeneralException& exception) {
        raise(
            text("Cannot convert from \"", sourceName, "\" to \"", targetName, "\". ", exception.message()));
    }
}

} // namespace Common::VideoProcessor
