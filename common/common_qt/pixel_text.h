#pragma once

#include <QFont>
#include <QRawFont>
#include <QVector>

#include <array>
#include <string_view>

class QPainter;

namespace CommonQt {

/// Draws thousands of short texts in one color at once. This takes less than half as long as with
/// `QPainter::drawText`. Only digits, the letters A to F, and commas are supported.
class PixelText {
public:
    explicit PixelText(const QFont& font);

    int digitWidth() const { return m_digitWidth; }
    int lineHeight() const { return m_lineHeight; }

    /// Adds a text in the center of `cell`.
    void add(std::string_view text, const QRect& cell);
    /// Draws all added texts, and then removes them.
    void draw(QPainter& painter);

private:
    struct Glyph {
        quint32 index;
        int width;
    };

    QRawFont m_font;
    std::array<Glyph, 128> m_glyphs{}; // by character
    int m_digitWidth = 0;
    int m_lineHeight;
    int m_ascent;

    QVector<quint32> m_indexes;
    QVector<QPointF> m_positions;
};

} // namespace CommonQt
