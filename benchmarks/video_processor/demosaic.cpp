/*
 * Pairs our Bayer conversion with OpenCV's demosaicing on the same noise mosaics. The list holds
 * closures, so building it converts nothing. The matrices only point into the frames' buffers, so
 * a frame has to outlive the calls that use its matrix.
 */
#include "benchmarks/video_processor/comparisons.h"
#include "common/video_processor/bayer_to_rgb.h"

#include <opencv2/imgproc.hpp>

std::vector<Comparison> demosaicComparisons() {
    // Samples of 12 bits occupy two bytes, hence the doubled stride here and the 16-bit matrix
    // type below.
    const auto mosaic8 = noiseFrame(Common::VideoFormat::BayerRggb, 8, width);
    const auto mosaic12 = noiseFrame(Common::VideoFormat::BayerRggb, 12, 2 * width);
    const cv::Mat cvMosaic8(height, width, CV_8UC1, mosaic8->getBuffer()->getData());
    const cv::Mat cvMosaic12(height, width, CV_16UC1, mosaic12->getBuffer()->getData());

    const auto ours = [](Common::FrameHandle frame, std::int32_t outputBits, bool highQuality) {
        return [=] {
            Common::VideoProcessor::convertBayerToRgb(outputBits, frame, highQuality, true, nullptr,
                                                      Common::defaultAllocator);
        };
    };
    // RGGB has the second row G B G B, whose second and third samples give the BG in the codes
    // used here.
    const auto theirs = [](const cv::Mat& mosaic, int code) {
        // The closure is mutable because OpenCV writes into the captured result, whose memory
        // later calls can reuse.
        return [=, result = cv::Mat()]() mutable { cv::demosaicing(mosaic, result, code); };
    };
    // OpenCV names the order after the second and third samples of the second row.
    constexpr int edgeAware = cv::COLOR_BayerBG2RGB_EA, gradients = cv::COLOR_BayerBG2RGB_VNG,
                  bilinear = cv::COLOR_BayerBG2RGB;
    return {
        {"demosaic 8 bits", "edge-aware", 2, ours(mosaic8, 24, true), theirs(cvMosaic8, edgeAware)},
        {"demosaic 8 bits", "VNG", 0.2, ours(mosaic8, 24, true), theirs(cvMosaic8, gradients)},
        {"demosaic 12 bits to RGB48", "edge-aware", 2, ours(mosaic12, 48, true),
         theirs(cvMosaic12, edgeAware)},
        {"demosaic 8 bits, low quality", "bilinear", 2, ours(mosaic8, 24, false),
         theirs(cvMosaic8, bilinear)},
    };
}
