#pragma once

#include <QWidget>

namespace Ostrel {

/// The part of a camera's list entry that shows its name and an icon for its state.
class CameraInfoBar : public QWidget {
    Q_OBJECT

public:
    CameraInfoBar();

    void setName(const QString& name);
    /// `icon` is the path of an icon file. If it is empty, no icon is shown.
    void setIcon(const QString& icon);
    void setSelected(bool selected);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString m_name;
    QString m_icon;
    bool m_isSelected = false;
};

} // namespace Ostrel
