/*
 * Pairs our unpacking, depth reduction, value counting and colour conversions with OpenCV calls on
 * noise frames. Small factory lambdas turn a frame or a matrix into a closure without arguments,
 * and the work happens when that closure is called. Both sides read the same buffers, except in
 * the unpacking entries, where OpenCV widens an ordinary 8-bit picture instead.
 */
#include "benchmarks/video_processor/comparisons.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/convert_to_format.h"
#include "common/video_processor/count_values.h"
#include "common/video_processor/unpack.h"
#include "common/video_processor/yuv_422.h"

#include <opencv2/imgproc.hpp>

using namespace Common::VideoProcessor;
using Common::FrameHandle;
using Common::VideoFormat;

namespace {

// Fills the rows with noise as if they were 8-bit samples and then relabels the data type as
// packed. The bytes stay as they are, because any bit pattern can be read as packed samples. The
// stride is in bytes and must already fit the packed width.
FrameHandle packedFrame(Common::PackType packType, std::uint32_t bitDepth, std::uint32_t stride) {
    const FrameHandle frame = noiseFrame(VideoFormat::Monochrome, 8, stride);
    Common::setBitDepth(*frame->getDataType(), bitDepth);
    frame->getDataType()->getMutableAttribute(Common::DataType::Attribute::PackType) =
        static_cast<std::uint32_t>(packType);
    return frame;
}

// Wraps the buffer without copying it. No row step is passed, so OpenCV assumes rows without
// padding: the frame's stride must equal the width times the element size, such as 3 * width for
// CV_8UC3. The matrix doesn't keep the frame alive.
cv::Mat matrixOf(const FrameHandle& frame, int type) {
    return {height, width, type, frame->getBuffer()->getData()};
}

} // namespace

std::vector<Comparison> formatComparisons() {
    const auto unpacking = [](const FrameHandle& frame) { return [=] { unpack(frame); }; };
    const auto converting = [](const FrameHandle& frame, VideoFormat target) {
        return [=] { convertToFormat(frame, target); };
    };
    // OpenCV reuses the memory of its result. Our code takes recycled memory each time.
    const auto theirDepth = [](const cv::Mat& matrix, int type, double scale) {
        return [=, result = cv::Mat()]() mutable { matrix.convertTo(result, type, scale); };
    };
    const auto theirColor = [](const cv::Mat& matrix, int code) {
        return [=, result = cv::Mat()]() mutable { cv::cvtColor(matrix, result, code); };
    };

    const auto counting = [](const FrameHandle& frame, unsigned colors, unsigned bits) {
        return [=] { countValues(frame, colors, bits); };
    };
    const auto theirCounting = [](const cv::Mat& matrix, int levels) {
        // One calcHist call here counts a single channel, so colour pictures need a pass for each.
        // The upper end of the range is exclusive: 256 levels cover the values 0 to 255 with one
        // bin each. Each pass overwrites the result of the one before, as only the time matters.
        return [=, result = cv::Mat()]() mutable {
            const float range[] = {0, float(levels)};
            const float* ranges[] = {range};
            for (int channel = 0; channel < matrix.channels(); ++channel)
                cv::calcHist(&matrix, 1, &channel, cv::Mat(), result, 1, &levels, ranges);
        };
    };

    const FrameHandle gray8 = noiseFrame(VideoFormat::Monochrome, 8, width);
    const FrameHandle gray12 = noiseFrame(VideoFormat::Monochrome, 12, 2 * width);
    const FrameHandle yuv = noiseFrame(VideoFormat::YCbCr422Bt601, 8, 2 * width);
    const FrameHandle rgb = noiseFrame(VideoFormat::Rgb24, 24, 3 * width);
    const cv::Mat cvGray8 = matrixOf(gray8, CV_8UC1), cvGray12 = matrixOf(gray12, CV_16UC1);
    const cv::Mat cvYuv = matrixOf(yuv, CV_8UC2), cvRgb = matrixOf(rgb, CV_8UC3);

    // Packed strides follow from the bits: 1920 pixels of 10 bits would take 1920 * 10 / 8 = 2400
    // bytes. The scale 1/16 drops four bits, so 1600 becomes 100. OpenCV rounds and saturates, so
    // 4095 / 16 = 255.9 ends as 255.
    return {
        {"unpack 10 bits, LSB", "convertTo 8 to 16 bits", 1.5,
         unpacking(packedFrame(Common::PackType::BitwiseLsb, 10, width * 10 / 8)),
         theirDepth(cvGray8, CV_16U, 1)},
        {"unpack 12 bits, MSB", "convertTo 8 to 16 bits", 1.5,
         unpacking(packedFrame(Common::PackType::BitwiseMsb, 12, width * 12 / 8)),
         theirDepth(cvGray8, CV_16U, 1)},
        {"shift 12 bits and reduce to 8", "convertTo 16 to 8 bits", 1, [=] { reduceTo8Bit(gray12); },
         theirDepth(cvGray12, CV_8U, 1.0 / 16)},
        {"count values of 8 bits", "calcHist", 1.2, counting(gray8, 1, 8), theirCounting(cvGray8, 256)},
        {"count values of 12 bits", "calcHist", 0.5, counting(gray12, 1, 12), theirCounting(cvGray12, 4096)},
        {"count values of RGB24", "calcHist, each colour", 1.2, counting(rgb, 3, 8),
         theirCounting(cvRgb, 256)},
        {"4:2:2 to RGB, full range", "cvtColor YUY2", 1, [=] { convertYuvToRgb(yuv); },
         theirColor(cvYuv, cv::COLOR_YUV2RGB_YUY2)},
        {"RGB to 4:2:0", "cvtColor I420", 1, converting(rgb, VideoFormat::Yuv420SemiPlanar),
         theirColor(cvRgb, cv::COLOR_RGB2YUV_I420)},
        {"RGB to gray", "cvtColor", 1, converting(rgb, VideoFormat::Monochrome),
         theirColor(cvRgb, cv::COLOR_RGB2GRAY)},
        {"gray to RGB", "cvtColor", 1, converting(gray8, VideoFormat::Rgb24),
         theirColor(cvGray8, cv::COLOR_GRAY2RGB)},
    };
}
