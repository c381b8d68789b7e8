#pragma once

#include "common/data/frame.h"
#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/virtcam/test_clip/clip_layout.h"

#include <cstddef>
#include <cstdint>

/// Returns the number, from 0 to 299, that is drawn into each picture of the virtual camera's test clip, or
/// -1 if the picture shows none. A new virtual camera plays this clip, which is created at build time. So
/// tests can tell from any picture which frame it is.
///
/// The number can be read at any size, after lossy compression, and before and after demosaicing. `samples`
/// points to the byte of the first pixel that contains its brightness.
inline int clipNumber(const std::uint8_t* samples, int width, int height, std::size_t stride,
                      int bytesPerPixel) {
    using namespace TestClip;
    // Returns the average brightness in the middle of a square.
    const auto brightness = [=](int square) {
        const auto scaledX = [=](int x) { return x * width / TestClip::width; };
        const auto scaledY = [=](int y) { return y * height / TestClip::height; };
        const int left = squaresLeft + square * squareSize + squareSize / 4,
                  top = squaresTop + squareSize / 4;
        double sum = 0;
        int count = 0;
        for (int y = scaledY(top); y < scaledY(top + squareSize / 2); ++y) {
            for (int x = scaledX(left); x < scaledX(left + squareSize / 2); ++x, ++count)
                sum += samples[y * stride + std::size_t(x) * bytesPerPixel];
        }
        return count ? sum / count : 0;
    };

    const double white = brightness(0), black = brightness(1);
    if (white - black < 8)
        return -1;
    int number = 0;
    for (int square = 2; square < squareCount; ++square) {
        const double level = (brightness(square) - black) / (white - black);
        if (level > 0.3 && level < 0.7)
            return -1;
        number = 2 * number + (level > 0.5);
    }
    return number < pictureCount ? number : -1;
}

inline int clipNumber(const Common::Frame& frame) {
    using Common::VideoFormat;
    const Common::DataTypeHandle type = frame.getDataType();
    const int width = int(getWidth(type)), height = int(getHeight(type));
    std::size_t stride = getStride(type);
    int bytesPerPixel = int(getBytesPerPixel(type)), position = 0;
    switch (getVideoFormat(type)) {
    case VideoFormat::Yuv420SemiPlanar:
    case VideoFormat::Yuv420Planar:
        stride = width;
        bytesPerPixel = 1;
        break;
    case VideoFormat::CbYCr422Bt601:
    case VideoFormat::CbYCr422Bt709:
    case VideoFormat::Uyv422:
    case VideoFormat::Rgb48:
    case VideoFormat::Bgr48:
    case VideoFormat::Argb:
    case VideoFormat::Abgr:
        position = 1;
        break;
    case VideoFormat::Rgb30:
    case VideoFormat::Bgr30:
        position = 3;
        break;
    case VideoFormat::Monochrome:
    case VideoFormat::BayerGrbg:
    case VideoFormat::BayerGbrg:
    case VideoFormat::BayerRggb:
    case VideoFormat::BayerBggr:
        position = bytesPerPixel - 1;
        break;
    default:
        break;
    }
    return clipNumber(frame.getBuffer()->getData(position), width, height, stride, bytesPerPixel);
}
