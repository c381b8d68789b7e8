#pragma once

#include <QLabel>

#include <algorithm>

namespace Ostrel {

/// One value in a camera window's bars. What has no room is cut off and stands in the tool tip.
class StatusBarLabel : public QLabel {
    Q_OBJECT

public:
    /// The width is the least where there is room; one that expands takes all that is left.
    /// The name stands in the tool tip.
    StatusBarLabel(const QString& name, int width, bool expands = false);

    void setValue(const QString& text, Qt::TextElideMode elide = Qt::ElideRight);
    const QString& value() const { return m_value; }

    QSize sizeHint() const override { return {std::max(m_width, m_needed), 0}; }
    QSize minimumSizeHint() const override { return {m_needed, 0}; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void fit();

    const QString m_name;
    const int m_width;
    /// By the longest of values alike, so that the bar comes to rest.
    int m_needed = 0;
    QString m_value;
    Qt::TextElideMode m_elide = Qt::ElideRight;
};

} // namespace Ostrel
