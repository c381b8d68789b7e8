/*
 * Turns frames of a dark and of an evenly lit sensor into correction files and lists of defective
 * pixels. `CalibrationFrames` adds up frames pixel by pixel. `calibrate` takes two such sets,
 * derives the gain and offset of each pixel from the sums and passes the images to
 * `writeCalibrationFile`. The sums are not divided by the number of frames, so offsets and the
 * dark level keep fractions of a level. `findSensorDefects` needs no sums; it compares two single
 * frames with half of the full scale.
 */
#include "common/video_processor/nuc_conversion.h"

#include "common/data/video_data_type.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/video_processor/pixel_rows.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

namespace Common::Nuc {
namespace {

constexpr std::uint32_t calibrationBitDepth = 10;
// At this limit the gain word is 8 * 8191 = 65528, which still fits into 16 bits.
constexpr double maximumGain = 8;
constexpr unsigned channelCount = 3;

/// Properties that all frames of a calibration must have in common.
struct Shape {
    VideoFormat format;
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t bitDepth;

    explicit Shape(const DataTypeHandle& type)
        : format(getVideoFormat(type)),
          width(getWidth(type)),
          height(getHeight(type)),
          bitDepth(getBitDepth(type)) {}
    std::size_t pixelCount() const { return std::size_t(width) * height; }
    unsigned sampleBytes() const { return bitDepth > 8 ? 2 : 1; }
};

[[noreturn]] void raiseUnsupported(const char* what, const DataTypeHandle& type) {
    raise(text(what, " \"", type->toString(), "\" not supported."));
}

/// Throws if the shapes differ. `names` says which frames this concerns, and begins the error message.
void checkSameShape(const Shape& first, const Shape& other, const char* names) {
    const auto check = [names](bool same, const char* difference) {
        if (!same)
            raise(text(names, " frames have different ", difference, "."));
    };
    check(first.width == other.width, "widths");
    check(first.height == other.height, "heights");
    check(first.bitDepth == other.bitDepth, "bit depths");
    check(first.format == other.format, "video formats");
}

template <typename Sample, typename Visit>
void forEachRowOf(const FrameHandle& frame, const Shape& shape, Visit visit) {
    const auto rows = VideoProcessor::pixelRows(frame, sizeof(Sample));
    for (std::uint32_t y = 0; y < shape.height; ++y) {
        visit(y, [row = rows.row(y)](std::uint32_t x) {
            Sample sample; // copied, because a padded row may begin at an odd address
            std::memcpy(&sample, row + x * sizeof sample, sizeof sample);
            return sample;
        });
    }
}

/// Calls `visit(y, sample)` for each row, where `sample(x)` reads one of its samples.
template <typename Visit>
void forEachRow(const FrameHandle& frame, const Shape& shape, Visit visit) {
    if (shape.sampleBytes() == 2)
        forEachRowOf<std::uint16_t>(frame, shape, visit);
    else
        forEachRowOf<std::uint8_t>(frame, shape, visit);
}

/// The channel of each pixel: 0 for red, 1 for green, 2 for blue. Monochrome frames have only channel 0.
class Channels {
public:
    explicit Channels(VideoFormat format) : m_cell(cell(format)) {}
    // The lowest bits of the coordinates select the position in a cell of 2 x 2 pixels, stored row
    // by row. For example, x = 3 and y = 2 give index 1, which is red for BayerGrbg.
    unsigned at(std::uint32_t x, std::uint32_t y) const { return m_cell[(y & 1) * 2 + (x & 1)]; }

private:
    using Cell = std::array<std::uint8_t, 4>;
    static Cell cell(VideoFormat format) {
        switch (format) {
        case VideoFormat::BayerGrbg:
            return {1, 0, 2, 1};
        case VideoFormat::BayerGbrg:
            return {1, 2, 0, 1};
        case VideoFormat::BayerRggb:
            return {0, 1, 1, 2};
        case VideoFormat::BayerBggr:
            return {2, 1, 1, 0};
        default:
            return {0, 0, 0, 0};
        }
    }
    Cell m_cell;
};

template <typename Word>
Word toWord(double value) {
    using Limits = std::numeric_limits<Word>;
    // Limits the value first, because converting a double outside the range of the type is
    // undefined. The fraction is cut off: 100.9 becomes 100.
    return Word(std::clamp<double>(value, Limits::min(), Limits::max()));
}

/// Creates a gain or offset image. `word(pixel)` returns the value for each pixel.
template <typename Word, typename MakeWord>
FrameHandle makeImage(const DataTypeHandle& darkType, const Shape& shape, MakeWord word) {
    const DataTypeHandle type = darkType->clone();
    setBitDepth(*type, calibrationBitDepth);
    // The rows must have no padding, because the loop below writes the words one after another.
    // The words have 16 bits although the type declares a depth of 10.
    setStride(*type, shape.width * sizeof(Word));
    const BufferHandle buffer = Buffer::create(type->getSize(true));
    const auto words = reinterpret_cast<Word*>(buffer->getData());
    for (std::size_t i = 0; i < shape.pixelCount(); ++i)
        words[i] = toWord<Word>(word(i));
    return Frame::create(type, buffer, Timestamp(), 0);
}

/// Returns the gain that brings the corrected light of each pixel to its channel's reference. The reference
/// is the brightest pixel that isn't much brighter than the mean.
std::vector<double> gains(const std::vector<double>& light, const Shape& shape) {
    const Channels channels(shape.format);
    const auto forEachPixel = [&](auto visit) {
        std::size_t i = 0;
        for (std::uint32_t y = 0; y < shape.height; ++y) {
            for (std::uint32_t x = 0; x < shape.width; ++x, ++i)
                visit(i, channels.at(x, y));
        }
    };

    std::array<double, channelCount> mean{}, reference{};
    std::array<std::size_t, channelCount> count{};
    forEachPixel([&](std::size_t i, unsigned channel) {
        mean[channel] += light[i];
        ++count[channel];
    });
    // A monochrome frame has no pixels in channels 1 and 2. Dividing by at least 1 keeps their
    // mean at 0.
    for (unsigned channel = 0; channel < channelCount; ++channel)
        mean[channel] /= std::max<std::size_t>(count[channel], 1);
    // With light values of 80, 100 and 120 in a channel, the mean is 100 and the limit 125, so the
    // reference is 120 and the gains become 1.5, 1.2 and 1. The limit keeps a single very bright
    // pixel from setting the gain of all others.
    forEachPixel([&](std::size_t i, unsigned channel) {
        if (light[i] > reference[channel] && light[i] < 1.25 * mean[channel])
            reference[channel] = light[i];
    });

    std::vector<double> result(light.size());
    forEachPixel([&](std::size_t i, unsigned channel) {
        // A pixel without light keeps a gain of 1, which also avoids a division by zero. Very dark
        // pixels stop at `maximumGain`.
        result[i] = light[i] == 0 ? 1 : std::min(reference[channel] / light[i], maximumGain);
    });
    return result;
}

} // namespace

bool isSupportedDataType(DataTypeHandle type) {
    if (!type || type->getType() != DataType::Type::Video)
        return false;
    const VideoFormat format = getVideoFormat(type);
    const std::uint32_t bitDepth = getBitDepth(type);
    return (format == VideoFormat::Monochrome || isBayerFormat(format)) && bitDepth >= 8 && bitDepth <= 16 &&
           bitDepth % 2 == 0;
}

void CalibrationFrames::add(const FrameHandle& frame) {
    const DataTypeHandle type = frame->getDataType();
    if (!isSupportedDataType(type))
        raiseUnsupported("Video format", type);
    const Shape shape(type);
    VideoProcessor::pixelRows(frame, shape.sampleBytes()); // check this before allocating memory for the sums
    if (m_first)
        checkSameShape(Shape(m_first->getDataType()), shape, "The calibration's");
    else
        m_sums.resize(shape.pixelCount());
    forEachRow(frame, shape, [&](std::uint32_t y, const auto& sample) {
        // The sums have no padding between rows, unlike the frame, so the row offset is calculated
        // from the width. 128 samples of at most 65535 stay below 2^23, well within 32 bits.
        std::uint32_t* const sum = m_sums.data() + std::size_t(y) * shape.width;
        for (std::uint32_t x = 0; x < shape.width; ++x)
            sum[x] += sample(x);
    });
    // Set after the sums, so that a failure to allocate them leaves the set empty and the next
    // frame is again treated as the first.
    if (!m_first)
        m_first = frame;
    ++m_count;
}

void calibrate(const CalibrationFrames& darkSet, const CalibrationFrames& lightSet, bool gain, bool offset,
               const std::string& gainPath, const std::string& offsetPath) {
    // The counts are checked before the early return, so an incomplete dark set throws even if
    // neither file is wanted.
    if (darkSet.count() != frameCount)
        raise("Empty dark frame.");
    if (gain && lightSet.count() != frameCount)
        raise("Empty light frame.");
    if (!gain && !offset)
        return;

    const DataTypeHandle type = darkSet.first()->getDataType();
    const Shape shape(type);
    const std::vector<std::uint32_t>&dark = darkSet.sums(), &light = lightSet.sums();
    std::uint64_t total = 0;
    for (const std::uint32_t sum : dark)
        total += sum;
    const double mean = double(total) / double(std::max<std::size_t>(dark.size(), 1));
    // Converts a sum of 128 samples to units of 1/128 of a 10-bit level. At 12 bits the factor is
    // 1/4, so a pixel whose dark sum is 400 below the mean gets the offset 100.
    const double scale = std::ldexp(1, int(calibrationBitDepth) - int(shape.bitDepth));

    // Calculate everything before writing the first file.
    FrameHandle gainImage, offsetImage;
    if (gain) {
        // Each set has only been compared with its own first frame. The loop below uses the same
        // index for both sums and so needs equal sizes.
        checkSameShape(shape, Shape(lightSet.first()->getDataType()), "Dark and light");
        std::vector<double> corrected(light.size());
        // The mean is a double, so the difference can be negative without wrapping around.
        for (std::size_t i = 0; i < light.size(); ++i)
            corrected[i] = std::max(light[i] + (mean - dark[i]), 0.0);
        const std::vector<double> pixelGains = gains(corrected, shape);
        gainImage =
            makeImage<std::uint16_t>(type, shape, [&](std::size_t i) { return pixelGains[i] * unityGain; });
    }
    if (offset)
        offsetImage =
            makeImage<std::int16_t>(type, shape, [&](std::size_t i) { return (mean - dark[i]) * scale; });
    if (gain)
        writeCalibrationFile(gainPath, gainImage, mean * scale);
    if (offset)
        writeCalibrationFile(offsetPath, offsetImage, mean * scale);
}

SensorDefectInfoHandle findSensorDefects(FrameHandle darkFrame, FrameHandle lightFrame, int limit) {
    if (!darkFrame)
        raise("Empty dark frame.");
    if (!lightFrame)
        raise("Empty light frame.");
    const Shape shape(darkFrame->getDataType());
    checkSameShape(shape, Shape(lightFrame->getDataType()), "Dark and light");
    if (shape.bitDepth < 8 || shape.bitDepth > 16)
        raiseUnsupported("Video format", darkFrame->getDataType());

    const auto info = boost::make_shared<SensorDefectInfo>();
    info->width = std::int32_t(shape.width);
    info->height = std::int32_t(shape.height);
    // With 8 bits, white is 255 and half of it 127. Pixels from 127 upwards in the dark frame and
    // up to 127 in the light frame count as defects.
    const std::uint32_t white = (1u << shape.bitDepth) - 1;
    const auto search = [&](const FrameHandle& frame, std::uint32_t low, std::uint32_t high) {
        forEachRow(frame, shape, [&](std::uint32_t y, const auto& sample) {
            for (std::uint32_t x = 0; x < shape.width; ++x) {
                // This return ends only the current row. The following rows and the second search
                // then return at their first pixel, so nothing more is added. A negative limit
                // also means no limit.
                if (limit > 0 && info->defects.size() >= std::size_t(limit))
                    return;
                if (sample(x) >= low && sample(x) <= high)
                    info->defects.push_back({std::int32_t(x), std::int32_t(y)});
            }
        });
    };
    search(darkFrame, white / 2, white);
    search(lightFrame, 0, white / 2);
    return info;
}

void writeSensorDefectFile(const std::string& path, SensorDefectInfoHandle info) {
    if (!info)
        raise("Empty sensor defect info.");
    // The file is a single line of text with the count before the positions. One defect at x = 5
    // and y = 7 in a frame of 640 x 480 pixels gives "sdf 640 480 1 5 7 ".
    std::string items = text("sdf ", info->width, ' ', info->height, ' ', info->defects.size(), ' ');
    for (const auto& [x, y] : info->defects)
        items += text(x, ' ', y, ' ');
    File::writeBuffer(path, Buffer::create(items.data(), items.size()));
}

void writeCalibrationFile(const std::string& path, FrameHandle image, double darkLevel) {
    if (!image)
        raise("Empty calibration image.");
    image->validate(DataType::Type::Video);
    const DataTypeHandle type = image->getDataType();
    const std::uint32_t imageSize = type->getSize(true);
    const CalibrationHeader header{getBitDepth(type), getWidth(type), getStride(type), getHeight(type),
                                   darkLevel};
    // Adding in 64 bits keeps the size from wrapping around. An image with 2 rows of 8 bytes gives
    // a file of 24 + 16 = 40 bytes.
    const BufferHandle buffer = Buffer::create(sizeof header + std::uint64_t(imageSize));
    std::memcpy(buffer->getData(), &header, sizeof header);
    std::memcpy(buffer->getData(sizeof header), image->getBuffer()->getData(), imageSize);
    File::writeBuffer(path, buffer);
}

} // namespace Common::Nuc
