/*
 * Converts white pictures of every width from 1 to 100 into packed formats, then checks that each
 * image byte was written and none behind the image.
 */
#include "common/ffmpeg/pixel_converter.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <vector>

namespace {

/// With such widths, FFmpeg's scaler itself omits columns and writes beyond the rows.
TEST(PixelConverter, FillsImagesOfAnyWidthWithoutWritingBeyondThem) {
    const struct {
        AVPixelFormat format;
        // White has 255 in each BGR byte, and 128 as the lowest byte in UYVY. Both limits allow a
        // rounding error of 2.
        int bytesPerPixel, minValue;
    } cases[] = {{AV_PIX_FMT_BGR24, 3, 253}, {AV_PIX_FMT_UYVY422, 2, 126}};
    for (int i = 0; i < 200; ++i) {
        const auto& [format, bytesPerPixel, minValue] = cases[i % 2];
        const int width = i / 2 + 1;
        constexpr int height = 3;
        const Common::AvPointer<AVFrame> white(Common::checkAllocated(av_frame_alloc()));
        white->width = width;
        white->height = height;
        white->format = AV_PIX_FMT_YUV420P;
        ASSERT_GE(av_frame_get_buffer(white.get(), 0), 0);
        for (int plane = 0; plane < 3; ++plane)
            std::fill_n(white->data[plane], white->linesize[plane] * (plane ? 2 : height), plane ? 128 : 235);

        const std::size_t size = bytesPerPixel * width * height;
        // The 64 zeros behind the image must all remain.
        std::vector<std::uint8_t> pixels(size + 64);
        std::uint8_t* const planes[] = {pixels.data()};
        const int strides[] = {bytesPerPixel * width};
        ASSERT_TRUE(Common::PixelConverter(format).convert(*white, planes, strides));
        EXPECT_GE(*std::min_element(pixels.begin(), pixels.begin() + size), minValue) << width;
        EXPECT_EQ(std::count(pixels.begin() + size, pixels.end(), 0), 64) << width;
    }
}

} // namespace
