/*
 * Translates between the Bayer formats and the position of red in their 2 x 2 cell, and the two
 * functions are inverses of each other for positions of 0 and 1.
 */
#include "common/video_processor/bayer_order.h"

#include "common/system/raise.h"

namespace Common::VideoProcessor {

RedSample redSample(VideoFormat format) {
    switch (format) {
    // The first row is green, red, so red is at column 1, row 0.
    case VideoFormat::BayerGrbg:
        return {1, 0};
    case VideoFormat::BayerGbrg:
        return {0, 1};
    case VideoFormat::BayerRggb:
        return {0, 0};
    case VideoFormat::BayerBggr:
        return {1, 1};
    default:
        raise("invalid format");
    }
}

VideoFormat bayerFormat(RedSample red) {
    if (red.row == 0)
        return red.column == 0 ? VideoFormat::BayerRggb : VideoFormat::BayerGrbg;
    return red.column == 0 ? VideoFormat::BayerGbrg : VideoFormat::BayerBggr;
}

} // namespace Common::VideoProcessor
