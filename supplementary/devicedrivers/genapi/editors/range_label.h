#pragma once

#include <QLabel>
#include <QPainter>
#include <QStyle>

#include <algorithm>

/// The limits of a number, beside it. Where they have no room they are cut off, and stand in the tool
/// tip.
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
