/*
 * Builds the settings dialog in code and reads the choices back from its widgets. The constructor
 * fills the widgets from the given choices, and choices() returns their present state, which the
 * caller should use only after the dialog was accepted. Lists are exchanged as indexes, so the
 * order of their items is part of the stored settings.
 */
#include "software/file_export_filters/utc/utc_settings_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>

namespace {

// A number outside the list leaves the first item selected, which Qt chooses when items are added
// to an empty list. For example, 9 as file format shows "Binary", and accepting the dialog then
// returns 0.
QComboBox* addList(QVBoxLayout* column, const QString& label, const QString& name, const QStringList& items,
                   int current) {
    auto* row = new QHBoxLayout;
    auto* list = new QComboBox;
    list->setObjectName(name);
    list->addItems(items);
    // The stored settings may contain any number.
    if (current >= 0 && current < items.size())
        list->setCurrentIndex(current);
    row->addWidget(new QLabel(label));
    row->addWidget(list);
    // Hands the row to the column. Once the layouts belong to the dialog, Qt makes it the parent
    // of their widgets and deletes them with it.
    column->addLayout(row);
    return list;
}

QCheckBox* addCheck(QVBoxLayout* column, const QString& label, const QString& name, bool checked) {
    auto* check = new QCheckBox(label);
    check->setObjectName(name);
    check->setChecked(checked);
    column->addWidget(check);
    return check;
}

} // namespace

UTCSettingsDialog::UTCSettingsDialog(QWidget* parent, const Choices& choices) : QDialog(parent) {
    setObjectName("settings_dialog");
    setWindowTitle("UTC File Filter Settings");
    auto* grid = new QGridLayout(this);
    auto* column = new QVBoxLayout;
    grid->addLayout(column, 0, 0);

    // The order must match the filter's FileFormat values, 0 to 5.
    m_fileFormat = addList(column, "File Format:", "fileFormatList",
                           {"Binary", "Text (64-bit value)", "Text (GMT Time)", "Text (Local Time)",
                            "Date/Time .DAT format", "Text (64-bit Value padded to 20 characters)"},
                           choices.fileFormat);
    m_frameCount = addCheck(column, "Include Frame Count in File", "frameCountCheck", choices.frameCount);
    m_frameNumbers =
        addCheck(column, "Include Frame Numbers in file", "frameNumberCheckBox", choices.frameNumbers);
    m_microseconds =
        addCheck(column, "Include Microseconds", "includeMicrosecondCheckBox", choices.microseconds);
    // The order must match the filter's precision values: 0, 1 and 2.
    m_precision = addList(column, "Date/Time File Precision:", "precisionList",
                          {"Milliseconds", "Microseconds", "100 Nanosecond Intervals"}, choices.precision);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->setObjectName("buttonBox");
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    grid->addWidget(buttons, 1, 0);
}

UTCSettingsDialog::Choices UTCSettingsDialog::choices() const {
    return {m_fileFormat->currentIndex(), m_frameCount->isChecked(), m_frameNumbers->isChecked(),
            m_microseconds->isChecked(), m_precision->currentIndex()};
}
