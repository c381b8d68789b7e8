#pragma once

#include <cstdint>
#include <memory>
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

/// Draws text in one font, which is found when the first text is drawn; other fonts stand in for
/// letters that it lacks. For one thread at a time.
class TextPainter {
public:
    /// The height of its characters, in pixels.
    TextPainter(std::string font, int height);
    ~TextPainter();

    /// UTF-8; what is no text ends it.
    TextMask draw(const std::string& text);

private:
    struct Pango;
    const std::string m_font;
    const int m_height;
    std::unique_ptr<Pango> m_pango;
};

} // namespace Common::ConversionFilter
