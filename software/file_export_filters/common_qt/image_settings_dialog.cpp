/*
 * Builds the dialog from the tables in the description, so a format needs no dialog code of its
 * own. While the widgets are created, each setting adds a function to `store` that copies the
 * widget's state to the settings. These functions run only after OK, so Cancel changes nothing.
 * They use widgets that the dialog owns, and must therefore run before it is destroyed at the end.
 */
#include "software/file_export_filters/common_qt/image_settings_dialog.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QSpinBox>
#include <QVBoxLayout>

#include <functional>

using Filter = GeneralExportFilter;

bool showImageSettingsDialog(QWidget* parent, const Filter::Description& description,
                             ExportSettingsStore& settings) {
    QDialog dialog(parent);
    dialog.setWindowTitle(QStringLiteral("%1 Settings").arg(description.title));
    auto* column = new QVBoxLayout(&dialog);
    // The size is fixed. The dialog is only wider if the font needs it.
    column->setSizeConstraint(QLayout::SetFixedSize);
    // In a vertical layout, a strut sets the minimum width.
    column->addStrut(230);

    std::vector<std::function<void()>> store;
    auto* formats = new QButtonGroup(&dialog);
    if (!description.formats.empty()) {
        auto* group = new QGroupBox("Pixel Format");
        const bool fitInARow = description.formats.size() <= 2;
        auto* buttons = new QBoxLayout(fitInARow ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom, group);
        for (const Filter::FormatChoice& choice : description.formats) {
            auto* button = new QRadioButton(choice.button);
            button->setToolTip(choice.toolTip);
            buttons->addWidget(button);
            // The number of the format serves as the button's ID, so `checkedId` returns just what
            // "Format" stores.
            formats->addButton(button, choice.format);
        }
        // There is no button if the stored number isn't among the choices. With gray (1) and
        // 24-bit color (2) on offer, a stored 3 selects the preset, 24-bit color.
        QAbstractButton* stored = formats->button(settings.value("Format").toInt());
        (stored ? stored : formats->button(description.presetFormat()))->setChecked(true);
        store.push_back([&] { settings.set("Format", formats->checkedId()); });
        column->addWidget(group);
    }

    auto* options = new QFormLayout;
    options->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    for (const Filter::Option& option : description.options) {
        const QString name = option.setting;
        QVariant value, defaultValue;
        settings.get(name, &value, &defaultValue);
        // A maximum of 0 marks a check box.
        if (option.maximum) {
            auto* number = new QSpinBox;
            number->setRange(0, option.maximum);
            number->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
            number->setToolTip(option.toolTip);
            const bool isValid = value.toInt() >= 0 && value.toInt() <= option.maximum;
            // The spin box would clamp a bad value, for example 500 to a maximum of 100. The
            // default is shown instead.
            number->setValue((isValid ? value : defaultValue).toInt());
            options->addRow(option.label, number);
            // `name` and `number` are captured by value because they end with this pass of the
            // loop, long before the function runs.
            store.push_back([&settings, name, number] { settings.set(name, number->value()); });
        } else {
            auto* check = new QCheckBox(option.label);
            check->setToolTip(option.toolTip);
            check->setChecked(value.toBool());
            options->addRow(check);
            store.push_back([&settings, name, check] { settings.set(name, check->isChecked()); });
        }
    }
    if (description.formats.empty()) {
        column->addLayout(options);
    } else {
        auto* group = new QGroupBox("Options");
        group->setLayout(options);
        column->addWidget(group);
    }

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    column->addWidget(buttons);

    if (dialog.exec() != QDialog::Accepted)
        return false;
    for (const auto& setting : store)
        setting();
    return true;
}
