/*
 * Combines the recordings table with a tool bar, a filter and a message that replaces the table
 * when it has no rows. Signals from the manager start the `refill` timer, whose timeout calls
 * `refresh`, which fills the table, chooses the page and updates the actions. While the widget is
 * hidden these signals are ignored, and `showEvent` catches up. The buttons read the keys from the
 * table and hand them to the manager.
 */
#include "application/recordings/recordings_widget.h"

#include "application/engine/library/recordings_manager.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/recordings/filter_recordings_combo_box.h"
#include "application/recordings/recordings_table.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/show_folder.h"
#include "application/widgets/tool_bar.h"
#include "common/common_qt/qt_helper.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QLabel>
#include <QShowEvent>
#include <QStackedLayout>
#include <QTimer>
#include <QVBoxLayout>

namespace Ostrel {

namespace {

// The manager must exist before the widget is constructed, because `connectSignals` already uses
// it.
RecordingsManager& recordings() {
    return *theApplication->recordingsManager();
}

bool ask(const QString& question) {
    return Questions::instance().ask(QCoreApplication::applicationName(), question, false);
}

/// Returns a text with the folders in which no recordings were found.
QString searchedFolders() {
    QStringList lines{"No recordings in the following directories:"};
    // With a filter, only its directory was searched, so the folders from the settings don't
    // matter.
    if (const int filter = recordings().reviewFilterIndex(); filter >= 0)
        return (lines << recordings().reviewDirectoryPath(filter)).join('\n');
    const Application::Settings settings = theApplication->settings();
    // A destination without an entry in `RecordDirs` counts as switched on, because the default is
    // true.
    for (const FileSink::Settings& format : settings.Record.FileSinkSettings)
        if (settings.Review.RecordDirs.value(format.destination, true))
            lines += format.destination;
    if (settings.Review.ExportDirEnable)
        lines += settings.Export.Folder.isEmpty() ? Application::directory(Application::Export)
                                                  : settings.Export.Folder;
    // This adds only the folders whose value is true.
    lines += settings.Review.UserReviewDirs.keys(true);
    // Several formats can record to the same folder, which should be listed once.
    lines.removeDuplicates();
    return lines.join('\n');
}

} // namespace

struct RecordingsWidget::Impl {
    explicit Impl(RecordingsWidget& owner) : widget(owner) {}

    RecordingsWidget& widget;
    // The layout, the label and the table are created without a parent. The constructor puts them
    // into the page, and from then on Qt's parents delete them.
    QStackedLayout* pages = new QStackedLayout;
    QLabel* nothing = new QLabel("There are no recordings.");
    RecordingsTable* table = new RecordingsTable;
    /// Fills the table in the next pass of the event loop, only once for any number of changed recordings.
    QTimer refill;

    // These actions are kept because `updateActions` enables and disables them. `makeToolBar` sets
    // them.
    QAction* open = nullptr;
    QAction* openFolder = nullptr;
    QAction* deleteSelected = nullptr;
    QAction* deleteAll = nullptr;
    QAction* rename = nullptr;
    QAction* selectNone = nullptr;

    QWidget* makeToolBar();
    void connectSignals();
    void updateActions();
    void onOpenClicked();
    void onOpenFolderClicked();
    void onDeleteClicked();
    void onDeleteAllClicked();
    void onRenameClicked();
};

RecordingsWidget::RecordingsWidget() : m_impl(new Impl(*this)) {
    HelpFilter::addHelp(this, "Recordings Manager");
    setToolTip("Recordings manager");

    auto* row = new QHBoxLayout;
    row->addWidget(m_impl->makeToolBar());
    row->addSpacing(5);
    row->addWidget(new FilterRecordingsComboBox, 1);
    row->addStretch();

    m_impl->nothing->setWordWrap(true);
    QFont large = m_impl->nothing->font();
    large.setPointSize(16);
    m_impl->nothing->setFont(large);
    m_impl->nothing->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    m_impl->nothing->setMargin(6);
    // A stacked layout shows the first widget it is given, so the message is visible until
    // `refresh` chooses a page.
    m_impl->pages->addWidget(m_impl->nothing);
    m_impl->pages->addWidget(m_impl->table);

    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(row);
    layout->addLayout(m_impl->pages);
    addWidget(page);

    // The signals are connected after `makeToolBar`, because a change of the selection leads to
    // `updateActions`, which uses the actions without checking them for null.
    m_impl->connectSignals();
}

// The destructor is defined here because `std::unique_ptr` needs the complete type `Impl` to
// delete it, and the header only declares it.
RecordingsWidget::~RecordingsWidget() = default;

QWidget* RecordingsWidget::Impl::makeToolBar() {
    auto* toolBar = new ToolBar;
    const auto add = [&](const char* text, const char* icon, const char* toolTip, auto slot) {
        return toolBar->add(text, icon, toolTip, &widget, slot);
    };
    open = add("Open", "open_recording.ico", "Open recording", [this] { onOpenClicked(); });
    openFolder = add("Open Recording Folder", "open_recording_folder.ico", "Open recording folder",
                     [this] { onOpenFolderClicked(); });
    deleteSelected =
        add("Delete", "delete_recording.ico", "Delete selected recordings", [this] { onDeleteClicked(); });
    deleteAll = add("Delete All", "delete_all_recordings.ico", "Delete all recordings",
                    [this] { onDeleteAllClicked(); });
    // This button must not get the focus automatically, which would happen when the page is shown, and when
    // "Delete" is disabled.
    toolBar->widgetForAction(deleteAll)->setFocusPolicy(Qt::NoFocus);
    rename = add("Rename", "rename_recording.ico", "Rename recording", [this] { onRenameClicked(); });
    selectNone = add("Select None", "select_no_recordings.ico", "Deselect all recordings",
                     [this] { table->clearSelection(); });
    // This action isn't stored, so it stays enabled even with an empty table. It doesn't fill the
    // table itself; that happens when the manager's signals arrive.
    add("Refresh", "refresh_recordings.ico", "Refresh recordings list", [] {
        // Use a short timeout, so that the live pictures continue.
        recordings().loadRecordings(std::chrono::milliseconds(300));
    });
    return toolBar;
}

void RecordingsWidget::Impl::connectSignals() {
    // Starting a running timer again only restarts it, so a hundred signals in a row lead to one
    // fill.
    refill.setSingleShot(true);
    connect(&refill, &QTimer::timeout, &widget, [this] {
        // Filling deletes the cell that is being edited, and the typed text with it. So this tries
        // again every 100 ms until the user has finished.
        if (table->isEditing())
            refill.start(100);
        else
            widget.refresh();
    });
    // Fill the table from the event loop. With thousands of recordings this is slow, and it must not delay
    // the start of the next recording.
    const auto refillSoon = [this] {
        if (widget.isVisible())
            refill.start(0);
    };
    const RecordingsManager& manager = recordings();
    connect(&manager, &RecordingsManager::sigRecordingAdded, &widget, refillSoon);
    connect(&manager, &RecordingsManager::sigRecordingsDeleted, &widget, refillSoon);
    connect(&manager, &RecordingsManager::sigRecordingMapChanged, &widget, refillSoon);
    connect(&manager, &RecordingsManager::sigReviewDirsChanged, &widget, refillSoon);
    connect(&manager, &RecordingsManager::sigReviewFilterChanged, &widget, refillSoon);
    // Only the highlighting changes here, so the slow fill isn't needed.
    connect(&manager, &RecordingsManager::sigActiveRecordingChanged, &widget,
            [this](const RecordingKey& key) {
                if (widget.isVisible())
                    table->markActive(key);
            });

    // This also runs when a fill removes or restores the selection, not just when the user clicks.
    connect(table, &RecordingsTable::itemSelectionChanged, &widget, [this] { updateActions(); });
    connect(table, &RecordingsTable::sigOpen, &widget, [this] { onOpenClicked(); });
}

// Spontaneous events come from the window system, for example when a minimized window is restored.
// Qt regards the widget as visible in the meantime, so `refill` has kept the table up to date.
void RecordingsWidget::showEvent(QShowEvent* event) {
    // Show what has changed while the page was hidden.
    if (!event->spontaneous())
        refresh();
    QStackedWidget::showEvent(event);
}

int RecordingsWidget::refresh() {
    const WaitCursor wait;
    m_impl->table->fill(recordings());
    const int count = m_impl->table->rowCount();
    if (count > 0)
        m_impl->pages->setCurrentWidget(m_impl->table);
    else
        m_impl->pages->setCurrentWidget(m_impl->nothing);
    // The text depends on the filter and the settings, so it is built again with each refresh.
    m_impl->nothing->setToolTip(CommonQt::plainToolTip(searchedFolders()));
    // The selection signal isn't enough here, because "Delete All" depends on the number of rows,
    // which can change while nothing is selected.
    m_impl->updateActions();
    return count;
}

// With three of ten rows selected, only the two actions for a selection and "Delete All" are
// enabled. With none selected, only "Delete All" remains.
void RecordingsWidget::Impl::updateActions() {
    const std::size_t selected = table->selectedKeys().size();
    for (QAction* action : {open, openFolder, rename})
        action->setEnabled(selected == 1);
    for (QAction* action : {deleteSelected, selectNone})
        action->setEnabled(selected > 0);
    deleteAll->setEnabled(table->rowCount() > 0);
}

void RecordingsWidget::Impl::onOpenClicked() {
    const RecordingKeySet selected = table->selectedKeys();
    // The disabled action doesn't cover this case, because a double-click gets here through
    // `sigOpen`, possibly with several rows selected.
    if (selected.size() != 1)
        return;
    emit widget.sigAboutToOpenRecording();
    recordings().openRecording(*selected.begin());
}

void RecordingsWidget::Impl::onOpenFolderClicked() {
    const RecordingKeySet selected = table->selectedKeys();
    // The recording may have disappeared since the table was filled. Then the pointer is null and
    // no folder is shown.
    const auto recording = selected.empty() ? nullptr : recordings().recordingInfo(*selected.begin());
    if (recording)
        showFolder(QFileInfo(recording->path).absolutePath());
}

void RecordingsWidget::Impl::onDeleteClicked() {
    // The keys are copied before the question is asked, so the answer applies to what was selected
    // at that time, even if the table changes meanwhile.
    const RecordingKeySet selected = table->selectedKeys();
    // A single recording that the manager no longer has needs no question. For several, the keys
    // are passed on without this check.
    if (selected.empty() || (selected.size() == 1 && !recordings().containsRecording(*selected.begin())))
        return;
    if (ask(selected.size() == 1 ? recordings().deletionQuestion(*selected.begin())
                                 : "Are you absolutely sure you want to delete the selected recordings?"))
        recordings().deleteRecordings(selected);
}

/// Deletes only the listed recordings, because users don't think of those hidden by the filter.
void RecordingsWidget::Impl::onDeleteAllClicked() {
    // A recording that is added while the question is open isn't in this set, so it isn't deleted.
    const RecordingKeySet listed = table->keys();
    const bool isFiltered = recordings().reviewFilterIndex() >= 0;
    // With a filter, one listed recording gets its own question, and twelve get a question with
    // the number 12. Without a filter, the general question is used, even for a single recording.
    if (ask(isFiltered && listed.size() == 1 ? recordings().deletionQuestion(*listed.begin())
            : isFiltered
                ? QString("Are you absolutely sure that you want to delete all %1 listed recordings?")
                      .arg(listed.size())
                : "Are you absolutely sure that you want to delete all recordings?"))
        recordings().deleteRecordings(listed);
}

void RecordingsWidget::Impl::onRenameClicked() {
    const RecordingKeySet selected = table->selectedKeys();
    if (selected.size() != 1)
        return;
    const RecordingKey key = *selected.begin();
    const std::optional<QString> name = Questions::instance().enterText(
        "Rename Recording", "Please enter a new name for the recording", recordings().recordingName(key));
    // No value means that nothing was entered, so the name stays. The table's `rename` is used
    // instead of the manager's, because it remembers the new key, which keeps the recording
    // selected.
    if (name)
        table->rename(key, *name);
}

} // namespace Ostrel
