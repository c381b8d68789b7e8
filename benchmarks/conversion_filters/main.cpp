// Compares the processing steps, as windows run them, with OpenCV's functions for the same picture.

#include "application/engine/hosting/data_conversion_wrapper.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "benchmarks/comparison.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/nuc_conversion.h"

#include <boost/make_shared.hpp>
#include <opencv2/imgproc.hpp>

#include <QTemporaryDir>

#include <memory>

namespace {

using Text = Bastra::String;
using Common::VideoFormat;

// One pixel layout, described for our frame and for OpenCV. Both descriptions must give the same
// number of bytes per pixel, because `comparison` lays the matrix over the frame's memory. Samples
// of 12 bits therefore use a 16-bit type.
struct Pixels {
    VideoFormat format;
    std::uint32_t bitDepth;
    int openCvType;
};
constexpr Pixels gray8{VideoFormat::Monochrome, 8, CV_8UC1};
constexpr Pixels gray12{VideoFormat::Monochrome, 12, CV_16UC1};
constexpr Pixels rgb24{VideoFormat::Rgb24, 24, CV_8UC3};
constexpr Pixels bayer8{VideoFormat::BayerRggb, 8, CV_8UC1};

// One row of the results. `openCv` is a plain function pointer, so the lambdas in `steps` can't
// capture anything, and the functions keep their tables and intermediate pictures in static
// variables.
struct Step {
    const char* operation;
    const char* filter;
    std::vector<Common::Setting::Values::value_type> settings;
    Pixels pixels;
    double limit;
    const char* yardstick;
    void (*openCv)(const cv::Mat& in, cv::Mat& out);
};

using Settings = std::vector<Common::Setting::Values::value_type>;

// The percentage is a template parameter, so that each size is a function of its own that fits
// `Step::openCv`. For 75, the result has 1440 x 810 pixels.
template <int percent>
void resize(const cv::Mat& in, cv::Mat& out) {
    cv::resize(in, out, {int(width) * percent / 100, int(height) * percent / 100}, 0, 0, cv::INTER_LINEAR);
}
// Must stay above `steps`, which copies it, because the variables of a file are initialized in the
// order of their definition.
const Settings threeQuarters{{"Horizontal Resolution", 75}, {"Vertical Resolution", 75}};

void rotate(const cv::Mat& in, cv::Mat& out) {
    cv::rotate(in, out, cv::ROTATE_90_CLOCKWISE);
}

/// Applies a tone curve to each color.
void lookUp(const cv::Mat& in, cv::Mat& out) {
    // Built during the first call, which `measureRound` doesn't time.
    static const cv::Mat tables = [&] {
        cv::Mat3b mat(1, 256);
        for (int i = 0; i < 256; ++i)
            mat(0, i) = cv::Vec3b(uchar(i / 2), uchar(i), uchar(255 - i));
        return mat;
    }();
    // `cv::LUT` accepts a table with either one channel or as many as the picture, so gray
    // pictures need this single channel.
    static const cv::Mat table = [&] {
        cv::Mat one;
        cv::extractChannel(tables, one, 0);
        return one;
    }();
    cv::LUT(in, in.channels() == 1 ? table : tables, out);
}

void changeSaturation(const cv::Mat& in, cv::Mat& out) {
    // Keeps its memory between calls, so that the timed runs don't allocate it again.
    static thread_local cv::Mat hsv;
    cv::cvtColor(in, hsv, cv::COLOR_RGB2HSV);
    cv::cvtColor(hsv, out, cv::COLOR_HSV2RGB);
}

/// Creates files with a gain and an offset for each pixel. They exist until the end.
Settings calibrationFiles() {
    // Static, because the folder is deleted together with this object, while the filters receive
    // the paths only later, in `comparison`.
    static const QTemporaryDir folder;
    const Common::FrameHandle gains = noiseFrame(VideoFormat::Monochrome, 12, 2 * width);
    const Common::FrameHandle offsets = noiseFrame(VideoFormat::Monochrome, 12, 2 * width);
    Settings settings;
    for (const auto& [name, image] : {std::pair{"Gain", gains}, {"Offset", offsets}}) {
        setBitDepth(*image->getDataType(), 10);
        const std::string path = folder.filePath(name).toStdString();
        Common::Nuc::writeCalibrationFile(path, image, 100);
        settings.push_back({name, Text(path)});
    }
    return settings;
}

// Computes sample * gain + offset in float and rounds to 16 bits. A sample of 1000 becomes 1000 *
// 1.1 + 3 = 1103. The result types are given explicitly, because OpenCV requires that when the
// operands differ in type.
void correct(const cv::Mat& in, cv::Mat& out) {
    static const cv::Mat gains(height, width, CV_32F, 1.1), offsets(height, width, CV_32F, 3);
    static thread_local cv::Mat product;
    cv::multiply(in, gains, product, 1, CV_32F);
    cv::add(product, offsets, out, cv::noArray(), CV_16U);
}

// Rows with empty settings, such as the one for 50 %, rely on the filter's defaults.
const Step steps[] = {
    {"scale to 50 %, 8 bits", "scale", {}, gray8, 1.5, "resize, linear", resize<50>},
    {"scale to 75 %, 8 bits", "scale", threeQuarters, gray8, 2, "resize, linear", resize<75>},
    {"scale to 75 %, RGB24", "scale", threeQuarters, rgb24, 2, "resize, linear", resize<75>},
    {"rotate by 90, 8 bits", "rotate", {}, gray8, 1.2, "rotate", rotate},
    {"rotate by 90, RGB24", "rotate", {}, rgb24, 1.2, "rotate", rotate},
    {"normalize, 12 bits",
     "normalize",
     {},
     gray12,
     1.5,
     "normalize, min-max",
     [](const cv::Mat& in, cv::Mat& out) { cv::normalize(in, out, 0, 4095, cv::NORM_MINMAX); }},
    {"tsoverlay, RGB24",
     "tsoverlay",
     {},
     rgb24,
     1.5,
     "copyTo, then putText",
     [](const cv::Mat& in, cv::Mat& out) {
         // `putText` draws in place, so it gets a copy, and the input stays the same for the next
         // run.
         in.copyTo(out);
         cv::putText(out, "2024-10-01 17:45:45.679", {0, 20}, cv::FONT_HERSHEY_SIMPLEX, 0.6,
                     cv::Scalar::all(255), 1, cv::LINE_AA);
     }},
    {"rgbmap, RGB24", "rgbmap", {{"Red Gain", 0.5}, {"Blue Gamma", 2.0}}, rgb24, 1.2, "LUT", lookUp},
    {"rgbmap with saturation",
     "rgbmap",
     {{"Red Gain", 0.5}, {"Saturation", 0.5}},
     rgb24,
     1,
     "cvtColor to HSV and back",
     changeSaturation},
    {"graymap, 8 bits", "graymap", {{"Gamma", 2.0}}, gray8, 1.2, "LUT", lookUp},
    {"nuccvt, 12 bits", "nuccvt", calibrationFiles(), gray12, 1, "multiply, then add, in float", correct},
    {"debayer 8 bits, low quality",
     "debayer",
     {{"Quality", Text("Low")}},
     bayer8,
     2,
     "bilinear",
     [](const cv::Mat& in, cv::Mat& out) { cv::demosaicing(in, out, cv::COLOR_BayerBG2RGB); }},
};

Comparison comparison(const Step& step) {
    const auto& [format, bitDepth, openCvType] = step.pixels;
    const Common::FrameHandle frame =
        noiseFrame(format, bitDepth, width * Common::bytesPerPixel(format, bitDepth));
    // The matrix doesn't own its pixels but points into the frame's buffer. The first closure
    // below holds `frame` and so keeps the buffer alive for the second one too. The rows have no
    // padding, as the matrix assumes.
    const cv::Mat matrix(height, width, openCvType, frame->getBuffer()->getData());

    Common::Setting::Values settings;
    for (const auto& setting : step.settings)
        settings.insert(setting);
    const auto filter = std::make_shared<Bastra::DataConversionWrapper>(
        Common::Conversion::Step{step.filter, settings}, CONVERSION_FILTERS,
        boost::make_shared<Ostrel::GenericConversionFilterImpl>(nullptr), nullptr);
    return {step.operation, step.yardstick, step.limit,
            [=] {
                // Each run passes its own handle, so that `frame` still refers to the noise in the
                // next run.
                Common::FrameHandle converted = frame;
                filter->process(converted);
            },
            [=, run = step.openCv, result = cv::Mat()]() mutable { run(matrix, result); }};
}

} // namespace

int main() {
    std::vector<Comparison> comparisons;
    // Creates all frames and filters before the first measurement. `compare` then uses them for
    // both numbers of threads.
    for (const Step& step : steps)
        comparisons.push_back(comparison(step));
    compare(comparisons);
}
