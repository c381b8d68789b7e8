/*
 * Collects the glyphs of many texts and draws them in one call. The constructor looks up each
 * supported character once, `add` only appends indexes and positions, and `draw` empties both
 * lists.
 */
#include "common/common_qt/pixel_text.h"

#include <QFontMetrics>
#include <QGlyphRun>
#include <QPainter>

#include <algorithm>

namespace CommonQt {

PixelText::PixelText(const QFont& font) : m_font(QRawFont::fromFont(font)) {
    const QFontMetrics metrics(font);
    for (const char character : std::string_view("0123456789ABCDEF,")) {
        const int width = metrics.horizontalAdvance(QLatin1Char(character));
        const QVector<quint32> glyphs = m_font.glyphIndexesForString(QString(QLatin1Char(character)));
        // Other characters keep glyph 0 and width 0. The character is the index, so it must be
        // below 128.
        m_glyphs[std::size_t(character)] = {glyphs.value(0), width};
        m_digitWidth = std::max(m_digitWidth, width);
    }
    m_lineHeight = metrics.height();
    m_ascent = metrics.ascent();
}

void PixelText::add(std::string_view text, const QRect& cell) {
    int width = 0;
    for (const char character : text)
        width += m_glyphs[std::size_t(character)].width;
    // The position is on the baseline, hence the ascent. A text 30 wide starts 10 into a cell of
    // 50.
    QPointF position(cell.x() + (cell.width() - width) / 2,
                     cell.y() + (cell.height() - m_lineHeight) / 2 + m_ascent);
    for (const char character : text) {
        const Glyph& glyph = m_glyphs[std::size_t(character)];
        m_indexes.push_back(glyph.index);
        m_positions.push_back(position);
        position.rx() += glyph.width;
    }
}

void PixelText::draw(QPainter& painter) {
    QGlyphRun run;
    run.setRawFont(m_font);
    // The run only refers to the lists without copying them, so they must not change until it is
    // drawn.
    run.setRawData(m_indexes.constData(), m_positions.constData(), m_indexes.size());
    painter.drawGlyphRun({}, run);
    m_indexes.clear();
    m_positions.clear();
}

} // namespace CommonQt
