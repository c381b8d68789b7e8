#pragma once

#include <QWidget>

#include <functional>

namespace Ostrel {

/// A strip with a name that stands where a hidden pane was; a click brings the pane back.
class PaneBanner : public QWidget {
    Q_OBJECT

public:
    /// A vertical one is read upward.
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
