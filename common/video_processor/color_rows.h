#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Functions for rows of color pixels. Each call processes one row, with the vector instructions of this
/// processor.
namespace Common::VideoProcessor {

/// How colors are calculated from luma and chroma:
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
    bool blueFirst = false;   ///< the result begins with blue
};

/// Converts 8-bit 4:2:2 samples to three bytes per pixel. If the width is odd, the last pixel uses the chroma
/// of the pair before it.
void yuv422ToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvRowFormat& format);

/// Converts 4:2:2 samples of 9 to 16 bits to three 16-bit words per pixel. Each result is limited to the
/// range of the depth, and then replaced by its entry in `levels`. If the width is odd, the last pixel uses
/// the chroma of the pair before it.
void yuv422ToRgb48(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvMatrix& matrix,
                   bool chromaFirst, const std::vector<std::uint16_t>& levels);

/// The order of the bytes in a color pixel of three or four bytes.
struct RgbLayout {
    std::size_t pixelBytes;
    bool blueFirst;
};

/// Converts two rows with three bytes per pixel to two rows of luma and one row with a pair of Cb and Cr for
/// each 2 x 2 block. If the width is odd, there is no pair for the last column.
void rgbTo420(const std::uint8_t* const in[2], std::uint8_t* const luma[2], std::uint8_t* chroma,
              std::size_t width, bool blueFirst);

void rgbToGray(const std::uint8_t* in, std::uint8_t* out, std::size_t width, RgbLayout layout);
void grayToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width);

/// Swaps the first and the third byte of each pixel. `out` may be the same as `in`.
void exchangeRedBlue(const std::uint8_t* in, std::uint8_t* out, std::size_t width, std::size_t pixelBytes);

/// Converts four bytes per pixel to three.
void dropFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width);
/// Converts three bytes per pixel to four. The last one is 0xFF.
void addFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width);

/// Converts a row of a 4:2:0 picture to 8-bit 4:2:2 samples with luma first. `chromaStep` is the distance
/// between two samples of Cb, and also between two samples of Cr. If the width is odd, the last pixel uses
/// its neighbor's Cb.
void weave422(const std::uint8_t* luma, const std::uint8_t* cb, const std::uint8_t* cr,
              std::size_t chromaStep, std::uint8_t* out, std::size_t width);

} // namespace Common::VideoProcessor
