/*
 * Builds a form from the settings that an export filter reports and writes the edited values back.
 * The constructor asks the filter for its setting names, and `addRow` turns each usable one into a
 * control, chosen by the choices and the type of the current value. Every control is wrapped in a
 * pair of functions that read and write a `QVariant`, so the buttons and `apply` don't depend on
 * its class. Edits stay in the controls until `apply` passes them to the filter and saves them.
 */
#include "application/widgets/file_filter_settings.h"

#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "common/system/raise.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include <functional>
#include <vector>

namespace Ostrel {

namespace {

/// One setting, as described by the filter.
struct Setting {
    QVariant value;
    QStringList choices;
    // Limits that the filter leaves invalid convert to 0, and 0 for both means no limits.
    QVariant minimum;
    QVariant maximum;
    QVariant defaultValue;
};

/// The control of one setting.
struct Editor {
    // Null if the setting can't be edited. The two functions are then empty too and mustn't be
    // called.
    QWidget* control = nullptr;
    /// The allowed range, shown next to the control. Empty if the setting has no limits.
    QString range;
    // Both functions capture a plain pointer to the control, so they can only be used while it
    // exists.
    std::function<QVariant()> value;
    std::function<void(const QVariant&)> setValue;
};

template <typename SpinBox, typename Number>
Editor numberEditor(SpinBox* box, Number minimum, Number maximum, const QString& range) {
    box->setFixedWidth(CommonQt::widthForFont(100));
    box->setAlignment(Qt::AlignCenter);
    const bool hasLimits = minimum != 0 || maximum != 0;
    // The range must be set before the value, because a spin box clamps a value to its current
    // range. Without limits, Qt's default range stays in effect.
    if (hasLimits)
        box->setRange(minimum, maximum);
    return {box, hasLimits ? range : QString(), [box] { return QVariant(box->value()); },
            [box](const QVariant& value) { box->setValue(value.value<Number>()); }};
}

/// Creates the control for a setting. The result has no control if the setting's type can't be edited.
Editor editorOf(const Setting& setting) {
    // Choices take precedence over the type. The value is then the index of a choice, not its
    // text: with the choices A, B and C, the value 1 selects B.
    if (!setting.choices.isEmpty()) {
        auto* box = new QComboBox;
        box->addItems(setting.choices);
        return {box,
                {},
                [box] { return QVariant(box->currentIndex()); },
                [box](const QVariant& value) { box->setCurrentIndex(value.toInt()); }};
    }
    const QString range = "Range: %1 to %2";
    switch (setting.value.type()) {
    case QVariant::Bool: {
        auto* box = new QCheckBox;
        return {box,
                {},
                [box] { return QVariant(box->isChecked()); },
                [box](const QVariant& value) { box->setChecked(value.toBool()); }};
    }
    case QVariant::Int: {
        const int minimum = setting.minimum.toInt(), maximum = setting.maximum.toInt();
        return numberEditor(new QSpinBox, minimum, maximum, range.arg(minimum).arg(maximum));
    }
    case QVariant::Double: {
        const double minimum = setting.minimum.toDouble(), maximum = setting.maximum.toDouble();
        // The limits are shown with two decimals, as in the spin box by default: 0.5 and 2 give
        // "Range: 0.50 to 2.00".
        return numberEditor(new QDoubleSpinBox, minimum, maximum,
                            range.arg(minimum, 0, 'f', 2).arg(maximum, 0, 'f', 2));
    }
    case QVariant::String: {
        auto* field = new QLineEdit;
        return {field,
                {},
                [field] { return QVariant(field->text()); },
                [field](const QVariant& value) { field->setText(value.toString()); }};
    }
    default:
        return {};
    }
}

} // namespace

struct FileFilterSettings::Impl {
    explicit Impl(const ExportFilterWrapper::Handle& itsFilter) : filter(itsFilter) {}

    struct Row {
        // The filter's own name with its underscores, which `apply` needs to address the setting.
        QString name;
        QVariant defaultValue;
        Editor editor;
    };
    const ExportFilterWrapper::Handle filter;
    std::vector<Row> rows;

    void addRow(const QString& name, QFormLayout* form);
};

FileFilterSettings::FileFilterSettings(const ExportFilterWrapper::Handle& filter, bool hideApply)
    : m_impl(new Impl(filter)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    auto* form = new QFormLayout;
    layout->addLayout(form);
    for (const QString& name : filter->settingNames())
        m_impl->addRow(name, form);
    // Tests the rows and not the names, because `addRow` skips settings that can't be read or
    // edited.
    if (m_impl->rows.empty())
        Common::raise("Filter has no settings.");

    auto* buttons = new QHBoxLayout;
    const auto add = [&](const QString& text, const QString& toolTip, const auto& slot) {
        auto* button = new QPushButton(text);
        button->setToolTip(toolTip);
        button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        connect(button, &QPushButton::clicked, this, slot);
        buttons->addWidget(button);
        return button;
    };
    add("Apply", "Apply changes", [this] { apply(); })->setHidden(hideApply);
    // Changes only the controls. The filter keeps its values until `apply` is called.
    add("Default", "Set all settings to their default values", [this] {
        for (const Impl::Row& row : m_impl->rows)
            row.editor.setValue(row.defaultValue);
    });
    buttons->addStretch();
    layout->addLayout(buttons);
}

FileFilterSettings::~FileFilterSettings() = default;

void FileFilterSettings::Impl::addRow(const QString& name, QFormLayout* form) {
    Setting setting;
    if (!filter->filter()->getSetting(name, &setting.value, &setting.choices, &setting.minimum,
                                      &setting.maximum, &setting.defaultValue))
        return;
    const Editor editor = editorOf(setting);
    if (!editor.control)
        return;
    editor.control->setToolTip("Setting value");
    CommonQt::WheelFilter::install(editor.control);
    editor.setValue(setting.value);

    auto* row = new QHBoxLayout;
    row->addWidget(editor.control);
    if (!editor.range.isEmpty()) {
        auto* range = new QLabel(editor.range);
        range->setToolTip("Range of allowable values");
        row->addWidget(range);
    }
    // A line edit may fill the row. Other controls are kept at the left by the stretch.
    if (!qobject_cast<QLineEdit*>(editor.control))
        row->addStretch();
    // Only the label is changed, on a copy: "Key_Frame" is shown as "Key Frame".
    form->addRow(QString(name).replace('_', ' '), row);
    rows.push_back({name, setting.defaultValue, editor});
}

// Passes on the values of all rows, changed or not, and saves once after the last one.
void FileFilterSettings::apply() {
    for (const Impl::Row& row : m_impl->rows)
        m_impl->filter->filter()->setSetting(row.name, row.editor.value());
    m_impl->filter->saveSettings();
}

} // namespace Ostrel
