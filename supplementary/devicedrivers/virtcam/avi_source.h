#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace VirtualCamera {

/// Reads the video of an AVI file, picture by picture. Must not be used by several threads at the same time.
class AviSource {
public:
    /// Valid until the next call to `next`.
    struct Picture {
        const std::uint8_t* topRow;
        std::ptrdiff_t stride;
        int width;
        int height;
        /// If null, each pixel has a blue, a green and a red byte. Otherwise, each pixel is a byte, the index
        /// of one of these 256 colors of the form 0xRRGGBB.
        const std::uint32_t* palette;
    };

    /// Throws a `Problem` if the file can't be played.
    explicit AviSource(const std::string& path);
    AviSource(const AviSource&) = delete;
    AviSource& operator=(const AviSource&) = delete;
    ~AviSource();

    int width() const;
    int height() const;
    /// Returns the number of pictures per second, or 0 if the file doesn't specify it.
    double rate() const;

    /// Returns the next picture, or the previous one again where pictures are missing in the file. Returns an
    /// empty result at the end, for a damaged picture, which is then skipped, and when `stop` becomes true.
    std::optional<Picture> next(const std::atomic<bool>& stop);
    bool isAtEnd() const;
    /// Makes `next` continue with the first picture.
    void rewind();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace VirtualCamera
