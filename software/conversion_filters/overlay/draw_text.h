#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Common::ConversionFilter {

/// How much of each pixel is covered by a text: 0 to 255, row by row from the top. The mask is as high as the
/// line of text, so that letters that extend below the base line are complete.
struct TextMask {
    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> cover;
};

/// Draws a text in UTF-8 with characters that are `height` pixels high. Stops at the first invalid character.
/// If the font lacks a letter, uses another font for it.
TextMask drawText(const std::string& text, const std::string& font, int height);

} // namespace Common::ConversionFilter
