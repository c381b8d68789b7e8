#pragma once

#include <QWidget>

namespace Ostrel {

/// A small editor in a row of a tree or table. It tells its row when the user has changed it;
/// who listens reads the control.
class TreeWidgetControl : public QWidget {
    Q_OBJECT

public:
    explicit TreeWidgetControl(int row);

    QWidget* control() const { return m_control; }

signals:
    /// Never from within the control's own signal.
    void sigValueChanged(int row);

protected:
    void setControl(QWidget* control);
    /// For the control's signal, which is to be connected queued.
    void emitValueChanged() { emit sigValueChanged(m_row); }

private:
    const int m_row;
    QWidget* m_control = nullptr;
};

/// A `QCheckBox`.
class TreeWidgetCheck : public TreeWidgetControl {
    Q_OBJECT

public:
    TreeWidgetCheck(int row, const QString& text, bool state);
};

/// A `QComboBox`.
class TreeWidgetCombo : public TreeWidgetControl {
    Q_OBJECT

public:
    TreeWidgetCombo(int row, const QStringList& items, const QString& current);
};

/// A `QSpinBox`. A minimum like the maximum: no limits of its own.
class TreeWidgetSpin : public TreeWidgetControl {
    Q_OBJECT

public:
    TreeWidgetSpin(int row, int value, int minimum, int maximum, int step);
};

} // namespace Ostrel
