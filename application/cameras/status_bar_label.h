#pragma once

#include <QLabel>

namespace Ostrel {

/// One value in a camera window's bars. What has no room is cut off and stands in the tool tip.
class StatusBarLabel : public QLabel {
    Q_OBJECT

public:
    /// At least that wide where there is room. The name stands in the tool tip.
    StatusBarLabel(const QString& name, int width, bool expands = false);

    void setValue(const QString& text, Qt::TextElideMode elide = Qt::ElideRight);
    const QString& value() const { return m_value; }

    QSize sizeHint() const override { return {m_width, 0}; }
    QSize minimumSizeHint() const override { return {0, 0}; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void fit();

    const QString m_name;
    /// Grows with the values, so that the bar comes to rest.
    int m_width;
    QString m_value;
    Qt::TextElideMode m_elide = Qt::ElideRight;
};

} // namespace Ostrel
