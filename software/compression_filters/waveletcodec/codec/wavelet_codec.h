#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace Wavelet {

/// What the encoded samples of a frame are.
enum class WaveletCodecType : std::int32_t {
    Samples8 = 0,  ///< all bytes, for Monochrome and Bayer
    Rgb = 1,       ///< three 8-bit colors, red first; stored as brightness, and one color for two pixels
    Yuv422 = 3,    ///< pairs of brightness and color
    Samples10 = 4, ///< the ten highest of the `bitsPerPixel` bits that are used in 16-bit samples
};

/// The format of the frames. Their rows have no padding.
struct WaveletFormat {
    WaveletCodecType type;
    std::uint32_t width; ///< a multiple of 8
    std::uint32_t height;
    std::uint32_t bytesPerPixel; ///< `Rgb` has 3 or 4
    std::uint32_t bitsPerPixel;  ///< for `Samples10`: 10 to 16

    std::size_t frameSize() const { return std::size_t{width} * height * bytesPerPixel; }
};

/// The position of the green samples in each 2 x 2 pixels of a Bayer frame. The frame is split into its
/// colors before it is encoded. The numbers are stored with the frame.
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
    /// Throws if frames of this size can't be encoded.
    explicit WaveletCodec(const WaveletFormat& format);
    ~WaveletCodec();

    /// Returns the stored size. It is never 0, and never greater than the frame, because frames that don't
    /// get smaller are stored unchanged. `destination` must have space for a complete frame. `quality` is
    /// between 0 (best) and 7. Any other value is treated as 4. `split` only affects `Samples8`.
    std::size_t compress(const std::uint8_t* frame, std::uint8_t* destination, std::uint32_t quality,
                         BayerLayout split);

    /// `stored` can contain anything. Returns false if it isn't a complete frame of this format. The content
    /// of `frame` is undefined in this case.
    bool restore(std::span<const std::uint8_t> stored, std::uint8_t* frame);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Wavelet
