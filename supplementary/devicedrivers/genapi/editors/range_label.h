#pragma once

#include <QLabel>
#include <QPainter>
#include <QStyle>

#include <algorithm>

/// Shows the limits of a number next to its input field. If there isn't enough space, the text is shortened.
/// The tooltip always contains all of it.
class RangeLabel : public QLabel {
public:
    RangeLabel() { setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred); }

    void setRange(const QString& minimum, const QString& maximum) {
        setText("[" + minimum + ", " + maximum + "]");
        setToolTip(text());
    }

    QSize minimumSizeHint() const override {
        const QSize needed = sizeHint();
        return {std::min(needed.width(), fontMetrics().averageCharWidth() * 4), needed.height()};
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        const QString shown = fontMetrics().elidedText(text(), Qt::ElideRight, width());
        style()->drawItemText(&painter, rect(), Qt::AlignVCenter | Qt::AlignLeft, palette(), isEnabled(),
                              shown, foregroundRole());
    }
};
