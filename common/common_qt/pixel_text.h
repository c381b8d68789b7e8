#pragma once

#include <QFont>
#include <QRawFont>
#include <QVector>

#include <array>
#include <string_view>

class QPainter;

namespace CommonQt {

/// Thousands of short texts in one colour, drawn at once: in less than half of the time that
/// `QPainter::drawText` takes for them. Digits, A to F and commas alone.
class PixelText {
public:
    explicit PixelText(const QFont& font);

    int digitWidth() const { return m_digitWidth; }
    int lineHeight() const { return m_lineHeight; }

    /// In the middle of the cell.
    void add(std::string_view text, const QRect& cell);
    /// All of it; then there is none.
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
