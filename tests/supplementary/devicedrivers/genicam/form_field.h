#pragma once

#include <QFormLayout>
#include <QLabel>

/// Returns the control next to a label. Returns null if there is no such label, or if the control has a
/// different type.
template <typename Input>
Input* formField(const QWidget& page, const QString& label) {
    for (const QFormLayout* form : page.findChildren<QFormLayout*>())
        for (int row = 0; row < form->rowCount(); ++row) {
            QLayoutItem* const name = form->itemAt(row, QFormLayout::LabelRole);
            if (!name || static_cast<QLabel*>(name->widget())->text() != label)
                continue;
            QWidget* const field = form->itemAt(row, QFormLayout::FieldRole)->widget();
            auto* const inner = field->findChild<Input*>();
            return inner ? inner : qobject_cast<Input*>(field);
        }
    return nullptr;
}
