#pragma once

#include <QFormLayout>
#include <QLabel>

/// What the user finds beside a label; null: there is no such label, or something else.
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
