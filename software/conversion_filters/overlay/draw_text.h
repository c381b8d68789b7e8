#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Common::ConversionFilter {

/// How much of each pixel a text covers, in rows from its top: 0 to 255. As high as its line, so
/// that letters below the base line are whole.
struct TextMask {
    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> cover;
};

/// Draws a text of UTF-8 with characters so many pixels high; what is no text ends it. Other fonts
/// stand in for letters that this one lacks.
TextMask drawText(const std::string& text, const std::string& font, int height);

} // namespace Common::ConversionFilter
