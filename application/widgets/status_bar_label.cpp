#include "application/widgets/status_bar_label.h"

#include "common/common_qt/qt_helper.h"

namespace Ostrel {

StatusBarLabel::StatusBarLabel(const QString& name, int width, bool expands) : m_name(name), m_width(width) {
    setObjectName("StatusBarLabel");
    setSizePolicy(expands ? QSizePolicy::Expanding : QSizePolicy::Preferred, QSizePolicy::Preferred);
    setAlignment(Qt::AlignCenter);
    setIndent(2);
    // The value can contain camera names and error messages, which mustn't be interpreted as HTML.
    setTextFormat(Qt::PlainText);
    QFont smaller = font();
    smaller.setPointSizeF(smaller.pointSizeF() - 0.5);
    setFont(smaller);
    setToolTip(name);
}

void StatusBarLabel::setValue(const QString& text, Qt::TextElideMode elide) {
    if (text == m_value && elide == m_elide)
        return;
    m_value = text;
    m_elide = elide;
    const int needed = fontMetrics().horizontalAdvance(text) + 3 * indent();
    const bool isMuchShorter = 3 * needed < 2 * m_needed;
    if ((needed > m_needed || isMuchShorter) && sizePolicy().horizontalPolicy() != QSizePolicy::Expanding) {
        m_needed = needed;
        updateGeometry();
    }
    fit();
}

void StatusBarLabel::resizeEvent(QResizeEvent* event) {
    QLabel::resizeEvent(event);
    fit();
}

void StatusBarLabel::fit() {
    const int availableWidth = contentsRect().width() - 2 * indent();
    // If the text is too long, first remove the camera's rates, which follow its name in parentheses,
    // starting with the last one.
    QString text = m_value;
    const int rates = text.lastIndexOf("  (");
    while (text.size() > rates && rates >= 0 && fontMetrics().horizontalAdvance(text) > availableWidth) {
        const int lastRate = text.lastIndexOf(" - ");
        text = lastRate > rates ? text.left(lastRate) + ')' : text.left(rates);
    }
    // Then shorten the names in quotation marks: keep only the last part of a path, and only the end of a
    // long name.
    for (int start = 0; fontMetrics().horizontalAdvance(text) > availableWidth;) {
        const int begin = text.indexOf('"', start) + 1, end = text.indexOf('"', begin);
        if (begin == 0 || end < 0)
            break;
        constexpr int kept = 12;
        QString name = text.mid(begin, end - begin).section('/', -1, -1, QString::SectionSkipEmpty);
        if (name.size() > kept + 1)
            name = QChar(0x2026) + name.right(kept);
        text.replace(begin, end - begin, name);
        start = begin + name.size() + 1;
    }
    const QString shown = fontMetrics().elidedText(text, m_elide, availableWidth);
    setText(shown);
    setToolTip(shown == m_value ? m_name : CommonQt::plainToolTip(m_name + ": " + m_value));
}

} // namespace Ostrel
