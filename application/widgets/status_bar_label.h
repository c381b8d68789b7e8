#pragma once

#include <QLabel>

#include <algorithm>

namespace Ostrel {

/// One value in the bars of a camera window. If there isn't enough space for the value, it is shortened, and
/// the tool tip shows all of it.
class StatusBarLabel : public QLabel {
    Q_OBJECT

public:
    /// `name` is shown in the tool tip. `width` is the minimum width in pixels, as long as there is enough
    /// space. A label that `expands` also takes up all remaining space.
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
    /// The width that the text needs, in pixels. It is only reduced when the text becomes much shorter, so
    /// that the bar doesn't shift with every new value. Stays 0 for a label that expands.
    int m_needed = 0;
    QString m_value;
    Qt::TextElideMode m_elide = Qt::ElideRight;
};

} // namespace Ostrel
