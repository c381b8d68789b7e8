/*
 * Puts a check box, combo box or spin box into a widget that knows its row. Each constructor fills
 * its control, connects the control's signal to `emitValueChanged` and hands the control to
 * `setControl`, which lays it out.
 */
#include "application/widgets/tree_widget_control.h"

#include <QCheckBox>
#include <QComboBox>
#include <QSpinBox>
#include <QVBoxLayout>

namespace Ostrel {

TreeWidgetControl::TreeWidgetControl(int row) : m_row(row) {}

void TreeWidgetControl::setControl(QWidget* control) {
    m_control = control;
    (new QVBoxLayout(this))->addWidget(control);
}

TreeWidgetCheck::TreeWidgetCheck(int row, const QString& text, bool state) : TreeWidgetControl(row) {
    auto* box = new QCheckBox(text);
    box->setChecked(state);
    // `clicked` isn't emitted by `setChecked`, so only the user's changes are reported.
    connect(box, &QCheckBox::clicked, this, &TreeWidgetCheck::emitValueChanged, Qt::QueuedConnection);
    setControl(box);
}

TreeWidgetCombo::TreeWidgetCombo(int row, const QStringList& items, const QString& current)
    : TreeWidgetControl(row) {
    auto* box = new QComboBox;
    box->addItems(items);
    // If `current` isn't in the list, the index is -1 and nothing is selected.
    box->setCurrentIndex(items.lastIndexOf(current));
    connect(box, qOverload<int>(&QComboBox::activated), this, &TreeWidgetCombo::emitValueChanged,
            Qt::QueuedConnection);
    setControl(box);
}

TreeWidgetSpin::TreeWidgetSpin(int row, int value, int minimum, int maximum, int step)
    : TreeWidgetControl(row) {
    auto* box = new QSpinBox;
    if (minimum != maximum)
        box->setRange(minimum, maximum);
    box->setValue(value);
    box->setSingleStep(step);
    // Connected after the value is set, because `valueChanged` is also emitted for changes by the
    // program.
    connect(box, qOverload<int>(&QSpinBox::valueChanged), this, &TreeWidgetSpin::emitValueChanged,
            Qt::QueuedConnection);
    setControl(box);
}

} // namespace Ostrel
