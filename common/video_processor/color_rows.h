#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Rows of colour pixels, one call a row, on whatever SIMD the processor has.
namespace Common::VideoProcessor {

/// How luma and chroma make a colour:
/// R = scale (Y - offset) + redCr Cr', G = … - greenCr Cr' - greenCb Cb', B = … + blueCb Cb'.
struct YuvMatrix {
    double lumaScale, lumaOffset, redCr, greenCr, greenCb, blueCb;
};
inline constexpr YuvMatrix bt601{1.164, 16, 1.596, 0.813, 0.392, 2.017};
inline constexpr YuvMatrix bt709{1, 0, 1.540, 0.459, 0.183, 1.816};
inline constexpr YuvMatrix analogYuv{1, 0, 1.140, 0.581, 0.394, 2.032};

struct YuvRowFormat {
    YuvMatrix matrix;
    bool chromaFirst = false;
    bool expandRange = false; ///< stretch the result from 16..235 to 0..255
    bool blueFirst = false;   ///< of the result
};

/// 8-bit 4:2:2 samples to three bytes a pixel. The last pixel of an odd row takes the
/// chroma of the pair before it.
void yuv422ToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvRowFormat& format);

/// 4:2:2 words of 9 to 16 bits to three words a pixel, each as the table has its value cut to
/// the depth's range. The last pixel of an odd row as above.
void yuv422ToRgb48(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvMatrix& matrix,
                   bool chromaFirst, const std::vector<std::uint16_t>& levels);

/// The order of the bytes in a colour pixel of three or four.
struct RgbLayout {
    std::size_t pixelBytes;
    bool blueFirst;
};

/// Two rows of three bytes a pixel to two rows of luma and one of Cb, Cr pairs for each
/// 2 x 2 block; the last column of an odd row has no pair.
void rgbTo420(const std::uint8_t* const in[2], std::uint8_t* const luma[2], std::uint8_t* chroma,
              std::size_t width, bool blueFirst);

void rgbToGray(const std::uint8_t* in, std::uint8_t* out, std::size_t width, RgbLayout layout);
void grayToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width);

/// Exchanges the first and the third byte of each pixel; `out` may be `in`.
void exchangeRedBlue(const std::uint8_t* in, std::uint8_t* out, std::size_t width, std::size_t pixelBytes);

/// Four bytes a pixel to three.
void dropFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width);
/// Three bytes a pixel to four, the last being 0xFF.
void addFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width);

/// One row of a 4:2:0 picture to 8-bit 4:2:2 samples, luma first. `chromaStep` is the distance
/// between two samples of Cb, and of Cr. The last pixel of an odd row takes its neighbour's Cb.
void weave422(const std::uint8_t* luma, const std::uint8_t* cb, const std::uint8_t* cr,
              std::size_t chromaStep, std::uint8_t* out, std::size_t width);

} // namespace Common::VideoProcessor
