#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace VirtualCamera {

/// The video of an AVI file, picture by picture. For one thread at a time.
class AviSource {
public:
    /// Valid until the next one is asked for.
    struct Picture {
        const std::uint8_t* topRow;
        std::ptrdiff_t stride;
        int width;
        int height;
        /// Null: pixels of blue, green and red bytes. Else a pixel is an index of one byte
        /// into these 256 colours, 0xRRGGBB each.
        const std::uint32_t* palette;
    };

    /// Throws a `Problem` when the file can't be played.
    explicit AviSource(const std::string& path);
    AviSource(const AviSource&) = delete;
    AviSource& operator=(const AviSource&) = delete;
    ~AviSource();

    int width() const;
    int height() const;
    /// Pictures a second, 0 when the file doesn't tell.
    double rate() const;

    /// Where the file has left pictures out, the latest one again. Empty at the end, for a damaged
    /// picture, which is then passed over, and when `stop` becomes true.
    std::optional<Picture> next(const std::atomic<bool>& stop);
    bool isAtEnd() const;
    /// To the first picture.
    void rewind();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace VirtualCamera
