#include "application/widgets/status_bar_label.h"

namespace Ostrel {

StatusBarLabel::StatusBarLabel(const QString& name, int width, bool expands) : m_name(name), m_width(width) {
    setObjectName("StatusBarLabel");
    setSizePolicy(expands ? QSizePolicy::Expanding : QSizePolicy::Preferred, QSizePolicy::Preferred);
    setAlignment(Qt::AlignCenter);
    setIndent(2);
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
    if (needed > m_needed && sizePolicy().horizontalPolicy() != QSizePolicy::Expanding) {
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
    const QString shown = fontMetrics().elidedText(m_value, m_elide, contentsRect().width() - 2 * indent());
    setText(shown);
    setToolTip(shown == m_value ? m_name : m_name + ": " + m_value);
}

} // namespace Ostrel
