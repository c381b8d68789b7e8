/*
 * Builds the export pane and ties its groups of controls to the application. Changes in the groups
 * arrive in `Impl`, which estimates the required space again, saves the settings, or does both.
 * `exportSettings` gathers the current choices for the estimate as well as for the export itself.
 * Signals from the rest of the application are handled between `connectSignals` and
 * `disconnectSignals`. An export goes from `onStartClicked` through `start` to the operation
 * manager, and its end comes back through `onStopOperation`.
 */
#include "application/export/export_widget.h"

#include "application/engine/blocking_work.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/destination_check.h"
#include "application/export/export_conversion_widget.h"
#include "application/export/export_folder.h"
#include "application/export/export_format_options.h"
#include "application/export/export_space.h"
#include "application/export/export_time_range.h"
#include "application/export/video_streams_list.h"
#include "application/widgets/connections.h"
#include "application/widgets/double_click_filter.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/tool_bar.h"
#include "common/common_qt/wheel_filter.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QComboBox>
#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>

namespace Ostrel {

// Holds the controls as plain pointers, because the layouts they are added to make them
// descendants of the pane, which deletes them.
struct ExportWidget::Impl {
    Impl(ExportWidget& itsOwner, FrameLocator* timeLine, const Application::ExportSettings& settings)
        : owner(itsOwner),
          options(new ExportFormatOptions(settings)),
          range(new ExportTimeRange(timeLine)),
          folder(new ExportFolder(settings)) {}

    ExportWidget& owner;
    ExportFormatOptions* const options;
    VideoStreamsList* const streams = new VideoStreamsList;
    // Null until `buildCameras` has run. `updateControls` uses it without a check, so the cameras'
    // group must be built before the first update.
    QToolBar* streamTools = nullptr;
    ExportTimeRange* const range;
    ExportFolder* const folder;
    ExportSpace* const space = new ExportSpace;
    QPushButton* const startButton = new QPushButton("Start Export");
    Connections connections;

    /// The settings as last saved.
    Application::ExportSettings lastSettings = theApplication->exportSettings();
    /// True from the click on "Cancel Export" until the export has ended.
    bool isCanceling = false;

    QWidget* buildCameras();
    void buildStartButton();
    void connectParts();

    void onRecordingChanged();
    void onStreamsSelected();
    void changeFormat();
    void estimateSpace();
    void updateControls();
    void updateStartButton(bool isIdle);
    void save();
    void applyChangedSettings();

    void onStartClicked();
    void start();
    [[nodiscard]] bool prepareFolder() const;
    void onStopOperation(Operation operation, CameraKey camera);
};

ExportWidget::ExportWidget(FrameLocator* timeLine)
    : m_impl(new Impl(*this, timeLine, theApplication->exportSettings())) {
    HelpFilter::addHelp(this, "Export Widget");
    auto* settings = new QWidget;
    settings->setToolTip("Export settings");
    auto* groups = new QVBoxLayout(settings);
    groups->setContentsMargins(0, 0, 0, 0);
    groups->setSpacing(2);
    groups->addWidget(m_impl->options);
    groups->addWidget(m_impl->buildCameras());
    groups->addWidget(m_impl->range);
    groups->addWidget(m_impl->folder);
    groups->addStretch();
    // Has to follow the `addWidget` calls: they make the groups children of `settings`, and
    // `findChildren` searches only its descendants.
    for (QComboBox* box : settings->findChildren<QComboBox*>())
        CommonQt::WheelFilter::install(box);
    auto* scrollArea = new QScrollArea;
    scrollArea->setWidgetResizable(true);
    scrollArea->setWidget(settings);
    // Only scroll vertically.
    scrollArea->setFrameShape(QFrame::NoFrame);
    scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Without a horizontal scroll bar, the area must have room for the settings plus the vertical
    // bar, or their right edge would be out of reach. With a minimum of 240 pixels and a bar of
    // 17, for example, that makes 257.
    scrollArea->setMinimumWidth(settings->minimumSizeHint().width() +
                                scrollArea->verticalScrollBar()->sizeHint().width());
    m_impl->buildStartButton();

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(4, 4, 4, 4);
    layout->addWidget(scrollArea);
    layout->addWidget(m_impl->space);
    layout->addWidget(m_impl->startButton);
    m_impl->connectParts();
    m_impl->onRecordingChanged();
}

// Defined here rather than in the header because `std::unique_ptr` needs the complete `Impl` to
// delete it.
ExportWidget::~ExportWidget() = default;

QWidget* ExportWidget::Impl::buildCameras() {
    auto* box = new QGroupBox("Cameras");
    box->setToolTip("Select cameras for export");
    auto* tools = new ToolBar(16);
    tools->add("Select All", "select_all.ico", "Select all", streams, [this] { streams->selectAll(); });
    // `onStreamsSelected` reacts to the cleared selection by selecting the first item, so one
    // stream remains selected unless the list is empty.
    tools->add("Select None", "select_none.ico", "Select none", streams,
               [this] { streams->clearSelection(); });
    tools->add("Sort Ascending", "up_arrow.ico", "Sort in ascending order", streams,
               [this] { streams->sortItems(Qt::AscendingOrder); });
    tools->add("Sort Descending", "down_arrow.ico", "Sort in descending order", streams,
               [this] { streams->sortItems(Qt::DescendingOrder); });
    tools->add("Change Format", "../graphics/convert.bmp", "Change export format for video stream(s)",
               streams, [this] { changeFormat(); });
    streamTools = tools;
    auto* layout = new QVBoxLayout(box);
    layout->addWidget(tools);
    layout->addWidget(streams);
    return box;
}

void ExportWidget::Impl::buildStartButton() {
    startButton->setFont(QFont("TimesNewRoman", 14));
    startButton->setMinimumHeight(50);
    startButton->setAutoDefault(false);
    // Clicking the button moves the focus to the pane instead, so that pressing the space bar afterwards
    // doesn't cancel the export.
    startButton->setFocusPolicy(Qt::TabFocus);
    owner.setFocusPolicy(Qt::ClickFocus);
    DoubleClickFilter::install(startButton);
    startButton->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void ExportWidget::Impl::connectParts() {
    const auto onChanged = [this] { estimateSpace(); };
    connect(options, &ExportFormatOptions::sigFormatChanged, &owner, onChanged);
    connect(options, &ExportFormatOptions::sigChanged, &owner, [this] { save(); });
    connect(streams, &QListWidget::itemSelectionChanged, &owner, [this] { onStreamsSelected(); });
    connect(streams, &VideoStreamsList::sigFormatChanged, &owner, onChanged);
    connect(range, &ExportTimeRange::sigChanged, &owner, onChanged);
    connect(folder, &ExportFolder::sigChanged, &owner, [this] {
        estimateSpace();
        save();
    });
    connect(space, &ExportSpace::sigFinished, &owner, [this] { updateControls(); });
    connect(startButton, &QPushButton::clicked, &owner, [this] { onStartClicked(); });
}

void ExportWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    // A second call without `disconnectSignals` in between must not connect again, or each signal
    // would be handled twice.
    if (!connections.isEmpty())
        return;
    OperationManager* operations = theApplication->operationManager();
    connections += connect(theApplication.get(), &Application::sigSettingsChanged, this, [this] {
        m_impl->range->updateLabels();
        m_impl->applyChangedSettings();
    });
    // Queued, so that the handler runs from the event loop after the emitting code has returned.
    // It reads the manager's state at that time, not at the time of the signal.
    connections += connect(
        operations, &OperationManager::sigStartOperation, this, [this] { m_impl->updateControls(); },
        Qt::QueuedConnection);
    connections += connect(
        operations, &OperationManager::sigStopOperation, this,
        [this](Operation operation, CameraKey camera) { m_impl->onStopOperation(operation, camera); },
        Qt::QueuedConnection);
    connections += connect(
        theApplication->recordingsManager(), &RecordingsManager::sigActiveRecordingChanged, this,
        [this] { m_impl->onRecordingChanged(); }, Qt::QueuedConnection);
    m_impl->range->connectSignals(connections);
}

void ExportWidget::disconnectSignals() {
    m_impl->connections.clear();
}

void ExportWidget::refreshFormats() {
    m_impl->options->refreshFormats();
}

ExportSettingsHandle ExportWidget::exportSettings() {
    // Each call creates a new object, so an estimate or an export that holds an earlier one
    // doesn't see later changes to the controls.
    const auto request = boost::make_shared<ExportSettings>();
    m_impl->options->addTo(*request);
    request->folder = m_impl->folder->path();
    request->createCameraFolders = m_impl->folder->hasCameraFolders();
    // An end that isn't set, meaning the first or the last frame, is passed on as a
    // default-constructed timestamp.
    request->startTime = m_impl->range->start().value_or(Common::Timestamp());
    request->stopTime = m_impl->range->stop().value_or(Common::Timestamp());
    request->cameras = m_impl->streams->selectedKeys();
    return request;
}

// User choices

void ExportWidget::Impl::onRecordingChanged() {
    // `fill` blocks the list's signals, so its new selection doesn't reach `onStreamsSelected`.
    // That is why the estimate is started explicitly, once the range has been adapted too.
    streams->fill();
    range->onRecordingChanged();
    estimateSpace();
}

// Selecting the first stream emits `itemSelectionChanged` again, and the nested call takes the
// other branch. So a cleared selection still leads to one estimate, not two. An empty list goes
// straight to the estimate.
void ExportWidget::Impl::onStreamsSelected() {
    // At least one stream is always selected.
    if (streams->selectedItems().isEmpty() && streams->count() > 0)
        streams->item(0)->setSelected(true);
    else
        estimateSpace();
}

void ExportWidget::Impl::changeFormat() {
    ExportConversionWidget dialog(owner.window(), streams->selectedKeys());
    if (dialog.exec() != QDialog::Accepted)
        return;
    dialog.apply();
}

void ExportWidget::Impl::estimateSpace() {
    space->estimate(owner.exportSettings());
    updateControls();
}

void ExportWidget::Impl::save() {
    // Starts from a copy of the complete settings, because `setSettings` takes them as a whole and
    // the other sections must keep their values.
    Application::Settings settings = theApplication->settings();
    options->addTo(settings.Export);
    settings.Export.Folder = folder->path();
    settings.Export.CreateCameraFolders = folder->hasCameraFolders();
    // Must happen before `setSettings`: when `sigSettingsChanged` then leads to
    // `applyChangedSettings`, it finds no difference and leaves the controls alone while the user
    // is working with them.
    lastSettings = settings.Export;
    theApplication->setSettings(settings);
}

/// Shows settings that were changed elsewhere, such as by "Restore Default Settings".
void ExportWidget::Impl::applyChangedSettings() {
    const Application::ExportSettings settings = theApplication->exportSettings();
    if (settings == lastSettings)
        return;
    lastSettings = settings;
    options->apply(settings);
    folder->apply(settings);
    estimateSpace();
}

void ExportWidget::Impl::updateControls() {
    const bool isIdle = theApplication->operationManager()->isIdle(0);
    options->setIdle(isIdle);
    streams->setEnabled(isIdle);
    streamTools->setEnabled(isIdle && streams->count() > 0);
    range->setIdle(isIdle);
    folder->setIdle(isIdle);
    updateStartButton(isIdle);
}

void ExportWidget::Impl::updateStartButton(bool isIdle) {
    const bool isExporting = theApplication->operationManager()->isExporting(0);
    // Resets the flag once the export has ended. No other code does, so this method has to run
    // after the end of an export, which `onStopOperation` ensures.
    isCanceling = isCanceling && isExporting;
    // The first obstacle wins: with neither a format nor a camera, the tool tip says "No format
    // selected". The text below checks `isExporting` before the obstacle, so a running export
    // isn't shown as "Not idle".
    const char* obstacle = !options->filter()                   ? "No format selected"
                           : streams->selectedItems().isEmpty() ? "No cameras selected"
                           : !isIdle                            ? "Not idle"
                                                                : nullptr;
    QString text = "Start Export", toolTip = "Start export";
    if (isCanceling) {
        text = "Canceling Export...";
        toolTip = "Canceling export...";
    } else if (isExporting) {
        text = "Cancel Export";
        toolTip = "Cancel export";
    } else if (obstacle) {
        toolTip = QString("Not ready for export\n") + obstacle;
    } else if (space->isEstimating()) {
        toolTip = "Not ready for export\nUpdating required space";
    }
    startButton->setText(text);
    startButton->setToolTip(toolTip);
    // During an export the button stays enabled for canceling, whatever the obstacle, until it has
    // been clicked. A running estimate only changes the tool tip, because `onStartClicked` stops
    // the estimate.
    startButton->setEnabled(!isCanceling && (isExporting || !obstacle));
}

// The export

void ExportWidget::Impl::onStartClicked() {
    OperationManager& operations = *theApplication->operationManager();
    if (operations.isExporting(0)) {
        // Set and shown before the request to stop, so that the button is already disabled and
        // can't request it twice.
        isCanceling = true;
        updateControls();
        operations.stopExport();
    } else {
        space->stop();
        start();
    }
}

void ExportWidget::Impl::start() {
    // The checks stop at the first one that fails, so the user is asked to confirm the settings
    // only after the folder has proved usable. Exceptions from the checks and from `startExport`
    // end up in the same message.
    try {
        if (prepareFolder() && options->filter() && options->confirmSettings())
            theApplication->operationManager()->startExport(owner.exportSettings());
    } catch (...) {
        Questions::instance().complain(QCoreApplication::applicationName(),
                                       QString::fromStdString(Common::currentExceptionText()));
    }
    updateControls();
}

/// Creates the destination folder if necessary. Returns false if the user cancels while waiting for its
/// drive. Throws if the folder can't be used.
bool ExportWidget::Impl::prepareFolder() const {
    // The work has its own copy of the path and uses no controls, so it doesn't depend on the pane
    // while it runs.
    return runWithProgress("Opening the destination folder", [path = folder->path()] {
        // Checked first, so that a problem with the drive is reported as such and not as a folder
        // that can't be created. `mkpath` also succeeds for an existing folder, hence the separate
        // check for write access.
        if (const std::string problem = DestinationCheck::driveProblem(path); !problem.empty())
            Common::raise(problem);
        const std::string name = "The destination folder \"" + path.toStdString() + '"';
        if (!QDir().mkpath(path))
            Common::raise(name + " can't be created.");
        if (!QFileInfo(path).isWritable())
            Common::raise(name + " can't be written to.");
    });
}

void ExportWidget::Impl::onStopOperation(Operation operation, CameraKey camera) {
    const OperationManager& operations = *theApplication->operationManager();
    if (operation != Operation::Export || camera != 0) {
        updateControls();
        return;
    }
    // After a canceled export, an unresponsive drive may still be using the format's filter, so create a new
    // one.
    if (operations.exportCanceled())
        options->reopenFormat();
    // The drive has less free space now.
    estimateSpace();
    // The controls are already up to date here, through `estimateSpace`, which matters because a
    // message may stay open for long. A failure takes precedence over the question, and a canceled
    // export that didn't fail shows neither.
    Questions& questions = Questions::instance();
    const QString title = QCoreApplication::applicationName();
    if (operations.exportFailed())
        questions.complain(title, "Export failed!\n\nCheck the log for more details.");
    else if (!operations.exportCanceled() &&
             questions.ask(title, "Export complete!\n\nWould you like to open the export directory?", true))
        folder->open();
}

} // namespace Ostrel
