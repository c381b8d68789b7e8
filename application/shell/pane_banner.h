#pragma once

#include <QWidget>

#include <functional>

namespace Ostrel {

/// A strip that takes the place of a hidden pane and shows its name. Clicking the strip shows the pane again.
class PaneBanner : public QWidget {
    Q_OBJECT

public:
    /// The text of a vertical banner reads upward.
    PaneBanner(Qt::Orientation orientation, const QString& name, const QString& toolTip,
               std::function<void()> showPane);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    const Qt::Orientation m_orientation;
    const QString m_name;
    const std::function<void()> m_showPane;
};

} // namespace Ostrel
