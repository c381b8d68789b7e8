#pragma once

#include <QWidget>

namespace Ostrel {

/// The strip of a camera's entry in the list, with its state's icon and its name.
class CameraInfoBar : public QWidget {
    Q_OBJECT

public:
    CameraInfoBar();

    void setName(const QString& name);
    /// An icon file; none is shown when it is empty.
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
