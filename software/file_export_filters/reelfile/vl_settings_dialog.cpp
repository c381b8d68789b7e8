/*
 * Shows two number fields with OK and Cancel buttons. The constructor fills in the given values,
 * and the caller reads the edited ones back through `cacheSize` and `writeSize`, which convert the
 * text at that moment.
 */
#include "software/file_export_filters/reelfile/vl_settings_dialog.h"

#include <QCoreApplication>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>

namespace {

QString translated(const char* text) {
    return QCoreApplication::translate("settings_dialog", text);
}

} // namespace

VLSettingsDialog::VLSettingsDialog(QWidget* parent, int cacheSize, int writeSize)
    : QDialog(parent), m_cacheSize(new QLineEdit), m_writeSize(new QLineEdit) {
    setObjectName("settings_dialog");
    setWindowTitle(translated("Video Library File Settings"));
    resize(350, 75);

    m_cacheSize->setObjectName("lineEditCacheSize");
    m_writeSize->setObjectName("lineEditWriteFileSize");
    const struct {
        const char* label;
        QLineEdit* edit;
        int value;
        const char* unit;
    } rows[] = {
        {"Cache Size", m_cacheSize, cacheSize, "MB"},
        {"Write File Size", m_writeSize, writeSize, "KB"},
    };
    // The dialog owns this layout and becomes the parent of the widgets added to it, so nothing
    // here needs to be deleted by hand.
    auto* grid = new QGridLayout(this);
    for (const auto& row : rows) {
        // An empty grid already counts one row. The fields therefore go to rows 1 and 2, and the
        // buttons to row 3.
        const int line = grid->rowCount();
        row.edit->setText(QString::number(row.value));
        auto* label = new QLabel(translated(row.label));
        label->setBuddy(row.edit);
        grid->addWidget(label, line, 0);
        grid->addWidget(row.edit, line, 1);
        grid->addWidget(new QLabel(translated(row.unit)), line, 2);
    }

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->setObjectName("buttonBox");
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    grid->addWidget(buttons, grid->rowCount(), 0, 1, 3);
}

// A number too large for an `int` also gives 0, while a negative one is returned as it is.
int VLSettingsDialog::cacheSize() const {
    return m_cacheSize->text().toInt();
}

int VLSettingsDialog::writeSize() const {
    return m_writeSize->text().toInt();
}
