/*
 * Holds a color as three 8-bit channels, black by default, which is compared channel by channel
 * and can be stored in Boost archives.
 */
#pragma once

#include <cstdint>

namespace Common {

struct Color {
    std::uint8_t red = 0;
    std::uint8_t green = 0;
    std::uint8_t blue = 0;

    Color() = default;
    Color(std::uint8_t red, std::uint8_t green, std::uint8_t blue) : red(red), green(green), blue(blue) {}
    bool operator==(const Color&) const = default;

    /// For Boost's archives: include archive.h.
    template <typename Archive>
    void serialize(Archive& archive, unsigned version);
};

} // namespace Common
