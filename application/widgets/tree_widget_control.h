#pragma once

#include <QWidget>

namespace Ostrel {

/// A small editor in a row of a tree or table. When the user changes the value, it emits a signal with its
/// row, and the receiver reads the value from `control`.
class TreeWidgetControl : public QWidget {
    Q_OBJECT

public:
    explicit TreeWidgetControl(int row);

    QWidget* control() const { return m_control; }

signals:
    /// Emitted from the event loop, never from within the control's own signal.
    void sigValueChanged(int row);

protected:
    void setControl(QWidget* control);
    /// Must be connected to the control's signal with a queued connection.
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

/// A `QSpinBox`. If `minimum` equals `maximum`, the spin box keeps Qt's default limits.
class TreeWidgetSpin : public TreeWidgetControl {
    Q_OBJECT

public:
    TreeWidgetSpin(int row, int value, int minimum, int maximum, int step);
};

} // namespace Ostrel
