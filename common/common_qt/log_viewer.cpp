/*
 * Shows the records of one or more log files in a table, and lets the user filter, search, open
 * and erase them. Impl::build creates the widgets and must run before the other functions, which
 * use them without checks. Impl::load reads the chosen files from scratch and fills the table.
 * Hiding the viewer frees the records and sets isForgotten, which makes the next showEvent load
 * them again. Searches start in a separate dialog, whose signal leads back to Impl::find.
 */
#include "common/common_qt/log_viewer.h"

#include "common/common_qt/horizontal_scroll_keeper.h"
#include "common/common_qt/log_find_dialog.h"
#include "common/common_qt/qt_helper.h"
#include "common/system/raise.h"

#include <QAction>
#include <QComboBox>
#include <QCoreApplication>
#include <QDesktopServices>
#include <QFile>
#include <QFileInfo>
#include <QHeaderView>
#include <QHideEvent>
#include <QLabel>
#include <QMessageBox>
#include <QPointer>
#include <QToolBar>
#include <QTreeWidget>
#include <QUrl>
#include <QVBoxLayout>

#include <malloc.h>

namespace CommonQt {

namespace {

/// Returns true if the folder doesn't allow writing a log.
bool isInReadOnlyFolder(const QString& path) {
    // The log's folder may not exist yet, so the nearest existing parent decides. For
    // /var/log/app/a.log without the folder app, this is /var/log.
    QFileInfo folder(QFileInfo(path).absolutePath());
    while (!folder.exists() && !folder.isRoot())
        folder.setFile(folder.path());
    return !folder.isWritable();
}

/// Returns the severity for a record's type. Older programs wrote complete words.
QMessageBox::Icon severityOf(const QString& type) {
    // "ERR" also matches "ERROR", but "WRN" isn't part of "WARNING", so both forms of a warning
    // are tested. Unknown types count as information.
    if (type.contains("ERR"))
        return QMessageBox::Critical;
    return type.contains("WRN") || type.contains("WARNING") ? QMessageBox::Warning : QMessageBox::Information;
}

} // namespace

class LogViewer::Impl {
public:
    // The names are used only if there are several files and exactly one name for each. Three
    // files with two names are shown without a source column, and the filter then lists the paths.
    Impl(LogViewer* viewer, const QStringList& files, const QStringList& names, bool withNewIcons)
        : owner(viewer),
          logFiles(files),
          sourceNames(names),
          hasSources(files.size() >= 2 && names.size() == files.size()),
          newIcons(withNewIcons) {}

    void build();
    void load();
    void forgetRecords();
    void showFindDialog();
    void find(const QString& text, bool startAtSelectedRow);
    void erase();
    void showRecord(const QTreeWidgetItem& item);

    LogViewer* const owner;
    // Has the same order as sourceNames and the entries of the filter, which are matched by index.
    const QStringList logFiles;
    const QStringList sourceNames;
    const bool hasSources;
    const bool newIcons;

    QTreeWidget* table = nullptr;
    /// True if the records were removed while the viewer was hidden.
    bool isForgotten = false;
    /// Shows why records are missing.
    QLabel* problem = nullptr;
    QAction* findAction = nullptr;
    QAction* clearAction = nullptr;
    QComboBox* sourceFilter = nullptr;
    // The dialog deletes itself when it is closed, and the QPointer then becomes null.
    QPointer<LogFindDialog> findDialog;
    // Kept together with the option below, so that a new dialog starts with the last search.
    QString searchText;
    bool searchFromSelectedRow = true;

private:
    QIcon icon(const char* name) const {
        // "find" becomes ":/icons/findNew.ico" with the new icons, otherwise ":/icons/find.ico".
        return QIcon(QString(newIcons ? ":/icons/%1New.ico" : ":/icons/%1.ico").arg(name));
    }
    // The source column, if there is one, is between the date and the type and moves the following
    // columns by one.
    int typeColumn() const { return hasSources ? 2 : 1; }
    int descriptionColumn() const { return typeColumn() + 1; }
    QStringList chosenFiles() const;
    QString readFile(const QString& path, QList<QTreeWidgetItem*>& items) const;
    void enableActions();
    int showMessage(QMessageBox::Icon icon, int iconSize, const QString& text,
                    QMessageBox::StandardButtons buttons = QMessageBox::Ok);
};

void LogViewer::Impl::build() {
    auto* tools = new QToolBar;
    tools->setMovable(false);
    const auto addAction = [&](const char* text, const char* iconName, auto slot) {
        QAction* action = tools->addAction(icon(iconName), text);
        QObject::connect(action, &QAction::triggered, owner, slot);
        return action;
    };
    addAction("Refresh", "refresh", [this] { load(); });
    findAction = addAction("Find", "find", [this] { showFindDialog(); });
    clearAction = addAction("Clear", "erase", [this] { erase(); });
    QAction* openAction = addAction("Open", "open", [this] {
        for (const QString& path : logFiles)
            QDesktopServices::openUrl(QUrl::fromLocalFile(path));
    });
    openAction->setToolTip(logFiles.size() > 1 ? "Open files" : "Open file");
    openAction->setEnabled(!logFiles.isEmpty());

    sourceFilter = new QComboBox;
    sourceFilter->setToolTip("Source filter");
    sourceFilter->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    sourceFilter->addItem("No Filter");
    sourceFilter->addItems(hasSources ? sourceNames : logFiles);
    // A widget in a tool bar is shown or hidden through its action, which addWidget returns.
    tools->addWidget(sourceFilter)->setVisible(logFiles.size() > 1);
    // `activated` is emitted only when the user chooses an entry, not when the code changes the
    // index.
    QObject::connect(sourceFilter, qOverload<int>(&QComboBox::activated), owner, [this] { load(); });

    table = new HorizontalScrollKeeper<QTreeWidget>;
    // Lets the table take one row's height for all, which matters for long logs.
    table->setUniformRowHeights(true);
    table->setIndentation(0);
    table->setRootIsDecorated(false);
    // Highlight the row that a search has found, even while the dialog has the focus.
    table->setStyleSheet("QTreeView::item::selected:active { color: white; background-color: darkblue } "
                         "QTreeView::item::selected:!active { color: white; background-color: darkblue }");
    table->setHeaderLabels(hasSources ? QStringList{"Date", "Source", "Type", "Description"}
                                      : QStringList{"Date", "Type", "Description"});
    QObject::connect(table, &QTreeWidget::itemDoubleClicked, owner,
                     [this](const QTreeWidgetItem* item) { showRecord(*item); });

    problem = plainLabel();
    problem->setWordWrap(true);
    problem->setMargin(5);
    problem->hide();

    auto* layout = new QVBoxLayout(owner);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(tools);
    layout->addWidget(problem);
    layout->addWidget(table);
    // The table is still empty, so Find and Clear are disabled until records are loaded.
    enableActions();
}

void LogViewer::Impl::enableActions() {
    const bool hasRecords = table->topLevelItemCount() > 0;
    findAction->setEnabled(hasRecords);
    clearAction->setEnabled(hasRecords);
}

QStringList LogViewer::Impl::chosenFiles() const {
    const int chosen = sourceFilter->currentIndex();
    // Entry 0 is "No Filter", so entry 1 stands for logFiles[0].
    return chosen == 0 ? logFiles : QStringList(logFiles[chosen - 1]);
}

void LogViewer::Impl::load() {
    const OverrideCursor wait(Qt::WaitCursor);
    isForgotten = false;
    table->clear();
    // With sorting enabled, the table would sort while records are added.
    table->setSortingEnabled(false);
    QList<QTreeWidgetItem*> items;
    QStringList problems;
    // A file that can't be read doesn't stop the others. Its reason is shown above the table, next
    // to the records that could be read.
    for (const QString& path : chosenFiles())
        if (const QString reason = readFile(path, items); !reason.isEmpty())
            problems += "Cannot open log file \"" + path + "\". " + reason + '.';
    problem->setText(problems.join('\n'));
    problem->setVisible(!problems.isEmpty());
    table->addTopLevelItems(items);
    enableActions();
    if (!items.isEmpty()) {
        for (int column = 0; column < 3; ++column)
            table->resizeColumnToContents(column);
        // The order must be set first, because enabling the sorting sorts by the header's
        // indicator. Dates are compared as text, in descending order.
        table->header()->setSortIndicator(0, Qt::DescendingOrder);
        table->setSortingEnabled(true);
    }
    // Emitted even if files couldn't be read.
    emit owner->sigRefreshed();
}

void LogViewer::Impl::forgetRecords() {
    // An empty table has nothing to free, so showing the viewer again needn't read the files.
    if (table->topLevelItemCount() == 0)
        return;
    isForgotten = true;
    table->clear();
    malloc_trim(0); // many small blocks, which the process would keep
}

/// Adds the records of a file to `items`. Returns why the file can't be read, or an empty string on success.
QString LogViewer::Impl::readFile(const QString& path, QList<QTreeWidgetItem*>& items) const {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text)) {
        Common::report(Common::Log::Warning, "Cannot open log file. " + file.errorString().toStdString());
        // For a missing log in a folder that can't be written, the folder is the more useful
        // reason, since the log can't be created there.
        return !file.exists() && isInReadOnlyFolder(path) ? "Its folder is read-only" : file.errorString();
    }
    QFont bold = table->font();
    bold.setBold(true);
    while (!file.atEnd()) {
        // A record has a date, a type and a description. Its additional lines don't, and are skipped.
        QStringList parts = QString::fromUtf8(file.readLine()).split('\x02');
        // Exactly two separators make a record.
        if (parts.size() != 3)
            continue;
        // Inserted where the table has its source column, so that the parts match the columns from
        // here on.
        if (hasSources)
            parts.insert(1, sourceNames[logFiles.indexOf(path)]);
        // Also removes the line break at the end of the description.
        for (QString& part : parts)
            part = part.trimmed();
        // The item has no parent yet. It belongs to the caller's list until load() adds it to the
        // table.
        auto* item = new QTreeWidgetItem(parts);
        const QMessageBox::Icon severity = severityOf(parts[typeColumn()]);
        // Only warnings and errors stand out, in orange or red and bold. Other types keep the
        // table's normal look.
        if (severity != QMessageBox::Information) {
            item->setForeground(typeColumn(),
                                severity == QMessageBox::Critical ? QColor(Qt::red) : QColor(255, 165, 0));
            item->setFont(typeColumn(), bold);
        }
        for (int column = 0; column < parts.size(); ++column)
            item->setToolTip(column, plainToolTip(parts[column]));
        items << item;
    }
    return {};
}

void LogViewer::Impl::showFindDialog() {
    // An open dialog is reused, so there is at most one. After it was closed, a new one is
    // created.
    if (!findDialog) {
        findDialog = new LogFindDialog(owner, searchText, searchFromSelectedRow, icon("find"));
        QObject::connect(
            findDialog, &LogFindDialog::sigFind, owner,
            [this](const QString& text, bool startAtSelectedRow) { find(text, startAtSelectedRow); });
    }
    // These calls also bring a dialog to the front that is already open behind another window.
    findDialog->show();
    findDialog->raise();
    findDialog->activateWindow();
}

void LogViewer::Impl::find(const QString& text, bool startAtSelectedRow) {
    const OverrideCursor wait(Qt::WaitCursor);
    searchText = text;
    searchFromSelectedRow = startAtSelectedRow;
    // Don't use the current row, because the table has one as soon as it gets the focus.
    const int selected = table->indexOfTopLevelItem(table->selectedItems().value(0));
    // Also set by matches that are skipped because they aren't below the selected row. If row 4 is
    // selected and only row 2 matches, the selection stays and no message appears. Without a
    // selection, `selected` is -1 and the search covers all rows.
    bool isFound = false;
    for (int row = 0; row < table->topLevelItemCount(); ++row) {
        QTreeWidgetItem* item = table->topLevelItem(row);
        if (!item->text(descriptionColumn()).contains(text, Qt::CaseInsensitive))
            continue;
        isFound = true;
        // The selected row itself is excluded, so that repeating the search moves on to the next
        // match. Without the option, the first match is found each time.
        if (!startAtSelectedRow || row > selected) {
            // This also selects the row, which makes it the starting point of the next search.
            table->setCurrentItem(item);
            table->scrollTo(table->currentIndex());
            return;
        }
    }
    if (!isFound) {
        // The message waits for the user, so the wait cursor would be misleading.
        const OverrideCursor arrow(Qt::ArrowCursor);
        showMessage(QMessageBox::Warning, 24, '"' + text + "\" not found!");
    }
}

// Respects the filter: if a source is chosen, only its file is emptied.
void LogViewer::Impl::erase() {
    if (showMessage(QMessageBox::Warning, 24, "Are you sure you want to erase the log?",
                    QMessageBox::Yes | QMessageBox::No) != QMessageBox::Yes)
        return;
    QStringList errors;
    for (const QString& path : chosenFiles()) {
        QFile file(path);
        // Opening the file for writing with Truncate already empties it, so nothing has to be
        // written.
        if (!file.open(QIODevice::WriteOnly | QIODevice::Truncate))
            errors << path + ": " + file.errorString();
    }
    if (!errors.isEmpty()) {
        // Some files may have been emptied before another one failed, so the table is read again
        // to show what is left.
        load();
        showMessage(QMessageBox::Warning, 24, "The log could not be erased.\n" + errors.join('\n'));
        return;
    }
    table->clear();
    enableActions();
    // Only emitted if all chosen files were emptied.
    emit owner->sigCleared();
}

void LogViewer::Impl::showRecord(const QTreeWidgetItem& item) {
    // The paragraphs are the date, the source if there is one, and the description. The type
    // appears only as the icon.
    QStringList paragraphs{item.text(0), item.text(descriptionColumn())};
    if (hasSources)
        paragraphs.insert(1, "Source: " + item.text(1));
    showMessage(severityOf(item.text(typeColumn())), 32, paragraphs.join("\n\n"));
}

int LogViewer::Impl::showMessage(QMessageBox::Icon icon, int iconSize, const QString& text,
                                 QMessageBox::StandardButtons buttons) {
    QMessageBox box(icon, QCoreApplication::applicationName(), text, buttons, owner);
    // Otherwise, a log text that looks like HTML would be shown formatted.
    box.setTextFormat(Qt::PlainText);
    // Pressing Enter by accident then doesn't confirm the question.
    if (buttons.testFlag(QMessageBox::No))
        box.setDefaultButton(QMessageBox::No);
    // `iconSize` matters only here. Without the new icons, the message box shows its standard icon
    // for the severity.
    if (newIcons) {
        const char* path = icon == QMessageBox::Warning    ? ":/icons/warning.ico"
                           : icon == QMessageBox::Critical ? ":/icons/error.ico"
                                                           : ":/icons/info.ico";
        box.setIconPixmap(QIcon(path).pixmap(iconSize));
    }
    // Blocks until the user answers, and returns the chosen button.
    return box.exec();
}

LogViewer::LogViewer(QStringList logFiles, QStringList sourceNames, bool newIcons)
    : m_impl(std::make_unique<Impl>(this, logFiles, sourceNames, newIcons)) {
    // The widget itself is already constructed here, so build() can install the layout on it.
    m_impl->build();
}

LogViewer::~LogViewer() = default;

void LogViewer::refresh() {
    m_impl->load();
}

void LogViewer::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    // The first time the viewer is shown, nothing was forgotten, so the records have to be
    // requested with refresh().
    if (m_impl->isForgotten)
        m_impl->load();
}

void LogViewer::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    // The window system causes spontaneous events. The records are kept then, because the viewer
    // may come back without having been hidden by the program.
    if (!event->spontaneous()) // otherwise only the window was minimized
        m_impl->forgetRecords();
    // The dialog would otherwise stay open and search a table without records.
    if (m_impl->findDialog)
        m_impl->findDialog->close();
}

} // namespace CommonQt
