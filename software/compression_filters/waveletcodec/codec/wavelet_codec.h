#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace Wavelet {

/// What of a frame is coded.
enum class WaveletCodecType : std::int32_t {
    Samples8 = 0,  ///< the bytes: monochrome and Bayer
    Rgb = 1,       ///< three colours of 8 bits, red first, as brightness and half as much colour
    Yuv422 = 3,    ///< pairs of brightness and colour
    Samples10 = 4, ///< the ten highest bits of 16-bit samples
};

/// How frames lie in memory: rows without padding.
struct WaveletFormat {
    WaveletCodecType type;
    std::uint32_t width; ///< a multiple of 8
    std::uint32_t height;
    std::uint32_t bytesPerPixel; ///< `Rgb` has 3 or 4
    std::uint32_t bitsPerPixel;  ///< of `Samples10`: 10 to 16

    std::size_t frameSize() const { return std::size_t{width} * height * bytesPerPixel; }
};

/// Where the green samples lie in each 2 x 2 pixels of a Bayer frame, which is split into its
/// colours before it is coded. The numbers are stored with the frame.
enum class BayerLayout : std::uint32_t {
    None = 0,        ///< not split
    GreenFirst = 1,  ///< GBRG and GRBG
    GreenSecond = 2, ///< BGGR and RGGB
};

/// Compresses the frames of one format, and restores them. Only one call at a time is allowed.
///
/// Frames are divided into tiles, which are processed in parallel by the process's worker pool. The code in
/// tile_pixels.h splits the pixels of a tile into planes, tile_transform.h turns these into coefficients, and
/// band_coder.h turns the coefficients into bits. This class joins the bits of all tiles.
///
/// Recordings contain these bits, so their format must not change. To check it, the tests have a second,
/// simple implementation (plain_codec.h). The benchmark wavelet shows how a change affects the speed.
class WaveletCodec {
public:
    /// Raises when frames of this size can't be coded.
    explicit WaveletCodec(const WaveletFormat& format);
    ~WaveletCodec();

    /// Returns the stored size, which is never 0 nor more than the frame's: what doesn't shrink is
    /// stored as it is. The destination has room for a whole frame. Quality goes from 0, the best,
    /// to 7; any other number means 4. Only `Samples8` is split.
    std::size_t compress(const std::uint8_t* frame, std::uint8_t* destination, std::uint32_t quality,
                         BayerLayout split);

    /// `stored` may be anything. False when it isn't a frame of this format, or not all of it; then
    /// `frame` holds whatever.
    bool restore(std::span<const std::uint8_t> stored, std::uint8_t* frame);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Wavelet
