/*
 * Lists the folders of the recording formats, the export folder and the user's own folders in a
 * table, and saves changes to them. `directoriesOf` derives the rows from the settings, and `show`
 * displays them and keeps them in `m_directories`, which the handlers use to find the folder of a
 * row. Handlers save through `SettingsControls::change`, which emits `sigShown` before it returns,
 * and that refills the table if the rows differ. Row numbers and references into `m_directories`
 * therefore may not hold across that call.
 */
#include "application/settings/review_directories_widget.h"

#include "application/engine/questions.h"
#include "application/settings/settings_controls.h"
#include "application/widgets/tree_widget_control.h"
#include "common/common_qt/qt_helper.h"

#include <QDir>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QStandardPaths>
#include <QTableWidget>
#include <QVBoxLayout>

namespace Ostrel {

ReviewDirectoriesWidget::ReviewDirectoriesWidget(SettingsControls& controls)
    : m_controls(controls), m_table(new QTableWidget(0, 3)) {
    auto* label = new QLabel("Review directories");
    label->setToolTip("Set which directories to review recordings from.");
    label->setMinimumWidth(125);
    auto* row = new QHBoxLayout;
    row->setAlignment(Qt::AlignLeft);
    row->addWidget(label);
    const auto addButton = [&](const QString& text, const QString& toolTip, auto onClicked) {
        auto* button = new QPushButton(text);
        button->setToolTip(toolTip);
        button->setFixedWidth(CommonQt::widthForFont(125));
        connect(button, &QPushButton::clicked, this, onClicked);
        row->addWidget(button);
    };
    addButton("Add", "Add a new review directory", [this] { onAddClicked(); });
    addButton("Delete",
              "Delete a review directory. Some directories, such as the record directory, cannot be deleted.",
              [this] { onDeleteClicked(); });

    m_table->setHorizontalHeaderLabels({"Enabled", "Type", "Directory"});
    m_table->verticalHeader()->hide();
    m_table->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_table->setSelectionMode(QAbstractItemView::ExtendedSelection);
    // Tab moves on to the next control instead of the next cell.
    m_table->setTabKeyNavigation(false);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addLayout(row);
    layout->addWidget(m_table);
    connect(&controls, &SettingsControls::sigShown, this, [this](const Application::Settings& settings) {
        // Refill only if a row differs, because refilling discards the selection and the check
        // boxes.
        const QVector<Directory> directories = directoriesOf(settings);
        if (directories != m_directories)
            show(directories);
    });
}

// Rows come in a fixed order of kinds: record, export, user. A destination that isn't in
// `RecordDirs` counts as enabled. Two formats with the same destination give two rows that share
// one entry in `RecordDirs`.
QVector<ReviewDirectoriesWidget::Directory>
ReviewDirectoriesWidget::directoriesOf(const Application::Settings& settings) {
    const Application::ReviewSettings& review = settings.Review;
    QVector<Directory> directories;
    for (const FileSink::Settings& format : settings.Record.FileSinkSettings)
        directories +=
            Directory{Record, format.destination, review.RecordDirs.value(format.destination, true)};
    directories += Directory{Export, settings.Export.Folder, review.ExportDirEnable};
    for (auto folder = review.UserReviewDirs.begin(); folder != review.UserReviewDirs.end(); ++folder)
        directories += Directory{User, folder.key(), folder.value()};
    return directories;
}

void ReviewDirectoriesWidget::show(const QVector<Directory>& directories) {
    m_directories = directories;
    // Going to zero rows first removes the old check boxes and items.
    m_table->setRowCount(0);
    m_table->setRowCount(directories.size());
    for (int row = 0; row < directories.size(); ++row) {
        const Directory& directory = directories[row];
        auto* enabled = new TreeWidgetCheck(row, "", directory.isEnabled);
        enabled->setToolTip("Set if the directory is enabled for review");
        // Connected after the check box has been given its initial value, so filling the table
        // saves nothing.
        connect(enabled, &TreeWidgetCheck::sigValueChanged, this, &ReviewDirectoriesWidget::onEnabledChanged);
        m_table->setCellWidget(row, 0, enabled);

        const QString texts[] = {Application::ReviewSettings::directoryTypes()[directory.kind],
                                 QDir::toNativeSeparators(directory.path)};
        // Column 0 holds the check box, so the two texts go into columns 1 and 2.
        for (int i = 0; i < 2; ++i) {
            auto* item = new QTableWidgetItem(texts[i]);
            // Rows that can't be selected can't be deleted.
            item->setFlags(Qt::ItemIsEnabled |
                           (directory.kind == User ? Qt::ItemIsSelectable : Qt::NoItemFlags));
            m_table->setItem(row, i + 1, item);
        }
    }
    // The last column takes up the remaining width.
    m_table->horizontalHeader()->setStretchLastSection(false);
    m_table->resizeColumnsToContents();
    m_table->horizontalHeader()->setStretchLastSection(true);
    m_table->resizeRowsToContents();
}

void ReviewDirectoriesWidget::onEnabledChanged(int row) {
    if (row >= m_directories.size())
        return;
    Directory& directory = m_directories[row];
    const auto* enabled = qobject_cast<TreeWidgetCheck*>(m_table->cellWidget(row, 0));
    // Update the row before saving. `sigShown` then finds equal lists and leaves the table alone,
    // unless another row has changed too: with two formats that record to one folder, clearing one
    // check box changes both rows, and the table is filled again.
    directory.isEnabled = qobject_cast<QCheckBox*>(enabled->control())->isChecked();
    // Use a copy, because the table may be filled again when another row shows the same folder.
    const Directory changed = directory;
    m_controls.change([&](Application::Settings& settings) {
        if (changed.kind == Export)
            settings.Review.ExportDirEnable = changed.isEnabled;
        else if (changed.kind == Record)
            settings.Review.RecordDirs[changed.path] = changed.isEnabled;
        else
            settings.Review.UserReviewDirs[changed.path] = changed.isEnabled;
    });
}

void ReviewDirectoriesWidget::onAddClicked() {
    const QString folder = Questions::instance().chooseFolder(
        "Select review directory path to add",
        QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
    if (folder.isEmpty())
        return;
    m_controls.change([&](Application::Settings& settings) {
        // A folder that is already listed keeps its state, so adding it again doesn't enable it.
        if (!settings.Review.UserReviewDirs.contains(folder))
            settings.Review.UserReviewDirs[folder] = true;
    });
}

void ReviewDirectoriesWidget::onDeleteClicked() {
    m_controls.change([&](Application::Settings& settings) {
        // `m_directories` still matches the table here, because `sigShown` is emitted only after
        // this function has run. Record and export rows are skipped by their kind.
        for (int row = 0; row < m_directories.size(); ++row)
            if (m_directories[row].kind == User && m_table->item(row, 2)->isSelected())
                settings.Review.UserReviewDirs.remove(m_directories[row].path);
    });
}

} // namespace Ostrel
