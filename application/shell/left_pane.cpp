/*
 * Runs the left pane: a tool bar above a stack of pages that are created when first shown, and in
 * the control window also perspective buttons, a windows menu and camera actions. A click on a
 * page action leads to `showPage`, one on a perspective button to `setPerspective`. Signals from
 * the operation manager and the application lead to `onOperation` and `onPerspectiveChanged`,
 * which bring the buttons and the page in line with the new state. The members for the control
 * window stay null in other windows, so shared code tests them first.
 */
#include "application/shell/left_pane.h"

#include "application/cameras/camera_area.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "application/export/export_widget.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/new_camera_group_wizard.h"
#include "application/shell/new_camera_wizard.h"
#include "application/shell/right_pane.h"
#include "application/shell/video_window_settings.h"
#include "application/shell/window_manager.h"
#include "application/shell/window_settings_page.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/load_icon.h"
#include "application/widgets/tool_bar.h"
#include "application/widgets/window_keys.h"
#include "common/system/raise.h"

#include <QActionGroup>
#include <QButtonGroup>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QMenu>
#include <QPushButton>
#include <QStackedWidget>

namespace Ostrel {

struct LeftPane::Impl {
    Impl(LeftPane& owner, VideoWindow& videoWindow) : pane(owner), window(videoWindow) {}

    LeftPane& pane;
    VideoWindow& window;

    Page page = Cameras;
    /// The page that was last shown in the other perspective.
    Page otherPage = Cameras;
    /// True while the perspective is changing.
    bool isBusy = false;

    // The tool bar and the stack have no parent until the constructor of the pane adds them to its
    // layout.
    ToolBar* toolBar = new ToolBar;
    QStackedWidget* pages = new QStackedWidget;
    // Created when they are first shown.
    CameraArea* cameraArea = nullptr;
    WindowSettingsPage* settingsPage = nullptr;
    ExportWidget* exportPage = nullptr;
    QAction* showCameras = nullptr;
    QAction* showSettings = nullptr;

    // Only in the control window
    QWidget* perspectives = nullptr;
    QPushButton* record = nullptr;
    QPushButton* review = nullptr;
    QAction* showExport = nullptr;
    QMenu* windowsMenu = nullptr;
    QAction* windows = nullptr;
    /// The actions for creating and deleting cameras and for creating groups.
    std::vector<QAction*> cameraActions;

    Connections connections;

    void buildPerspectives();
    void buildToolBar();
    void buildWindowsMenu();

    void showPage(Page page);
    bool makeExportPage();
    void refreshButtons();
    void onOperation();
    void onPerspectiveChanged();
    void setPerspective(Application::Perspective perspective);

    void addDisplayWindow();
    void addCamera();
    void deleteCameras();
    void addCameraGroup();
};

// The order counts: `buildPerspectives` makes the widget that is added next, and `showPage` checks
// an action that `buildToolBar` has made. The final `onOperation` sets the buttons for the current
// state, since no signal reports an operation that is already running.
LeftPane::LeftPane(VideoWindow* window) : m_impl(new Impl(*this, *window)) {
    HelpFilter::addHelp(this, "Left Pane");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->setAlignment(Qt::AlignTop);
    if (window->isControlWindow()) {
        m_impl->buildPerspectives();
        layout->addWidget(m_impl->perspectives);
        m_impl->buildWindowsMenu();
    }
    m_impl->buildToolBar();
    layout->addWidget(m_impl->toolBar);
    layout->addWidget(m_impl->pages);
    m_impl->showPage(Cameras);
    m_impl->onOperation();
}

// Defined here because `unique_ptr` needs the complete `Impl` to delete it, and the header only
// declares it.
LeftPane::~LeftPane() = default;

void LeftPane::Impl::buildPerspectives() {
    perspectives = new QWidget;
    HelpFilter::addHelp(perspectives, "Perspectives");
    auto* layout = new QHBoxLayout(perspectives);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // A button group is exclusive by default, so checking one perspective unchecks the other.
    auto* group = new QButtonGroup(&pane);
    const auto add = [&](const QString& text, const QString& icon, const QString& toolTip,
                         const QString& keys, Application::Perspective perspective) {
        auto* button = new QPushButton(loadIcon(icon), text);
        QFont font = pane.font();
        font.setPointSize(16);
        button->setFont(font);
        button->setIconSize({24, 24});
        // The arrow keys are for stepping through the recording.
        button->setFocusPolicy(Qt::NoFocus);
        button->setToolTip(toolTip);
        QShortcut* shortcut = addKeys(keys, &window, button);
        // The same keys with Shift, for example Shift+Ctrl+Alt+R, trigger the first shortcut by
        // emitting its signal.
        onKeys("Shift+" + keys, &window, shortcut, [shortcut] { emit shortcut->activated(); });
        button->setCheckable(true);
        button->setChecked(theApplication->perspective() == perspective);
        // `clicked` isn't emitted by `setChecked`, so updating the buttons from code doesn't
        // switch the perspective again.
        connect(button, &QPushButton::clicked, &pane, [this, perspective] { setPerspective(perspective); });
        group->addButton(button);
        layout->addWidget(button);
        return button;
    };
    record = add("Record", "record.ico", "Display record perspective", "Ctrl+Alt+R",
                 Application::RecordPerspective);
    review = add("Review", "review.ico", "Display review perspective", "Ctrl+Alt+P",
                 Application::ReviewPerspective);
}

void LeftPane::Impl::buildToolBar() {
    // An action group is exclusive by default, so `showPage` only checks the action of the new
    // page, and the group unchecks the former one.
    auto* shownPage = new QActionGroup(&pane);
    const auto addPage = [&](const QString& text, const QString& icon, const QString& toolTip, Page page) {
        QAction* action = toolBar->add(text, icon, toolTip, &pane, [this, page] {
            // The click has already checked the action. If the export page can't be created,
            // `showPage` checks the action of the old page again.
            showPage(page);
            refreshButtons();
        });
        action->setCheckable(true);
        shownPage->addAction(action);
        return action;
    };
    showCameras = addPage("Cameras/Groups", "cameras.ico", "View cameras and groups", Cameras);
    showSettings = addPage("Settings", "window_settings.ico", "View video window settings", Settings);
    if (window.isControlWindow()) {
        showExport = addPage("Export", "export.ico", "Export recordings", Export);
        // This is just the initial state; `onPerspectiveChanged` keeps it up to date.
        showExport->setEnabled(theApplication->isReviewPerspective());
    }
    toolBar->addGap(15);
    if (window.isControlWindow()) {
        windows = toolBar->add("Windows", "config_window.ico", "Manage windows...", &pane,
                               [this] { windowsMenu->exec(QCursor::pos()); });
        // Collected in one list so that `refreshButtons` can enable or disable them together.
        cameraActions = {
            toolBar->add("New camera", "add_camera.ico", "Create new camera", &pane, [this] { addCamera(); }),
            toolBar->add("Delete camera(s)", "delete_camera.ico", "Delete selected cameras", &pane,
                         [this] { deleteCameras(); }),
            toolBar->add("New camera group", "add_camera_group.ico", "Create new camera group", &pane,
                         [this] { addCameraGroup(); }),
        };
    }
    toolBar->addStretch();
    toolBar->add("Hide cameras/groups", "left_arrow.ico", "Hide camera and groups", &pane,
                 [this] { window.setLeftPaneVisible(false); });
}

void LeftPane::Impl::buildWindowsMenu() {
    windowsMenu = new QMenu(&pane);
    windowsMenu->addAction("New Display Window", &pane, [this] { addDisplayWindow(); });
    QMenu* tile = windowsMenu->addMenu("Tile Windows on Primary Monitor");
    const auto addTiling = [&](QMenu* menu, const QString& text, bool allMonitors,
                               TileArrangement arrangement) {
        // Captures by value, because the parameters no longer exist when the user picks the menu
        // entry.
        menu->addAction(text, &pane, [allMonitors, arrangement] {
            theApplication->windowManager()->tileWindows(allMonitors, arrangement);
        });
    };
    addTiling(tile, "Vertically", false, TileArrangement::Vertical);
    addTiling(tile, "Horizontally", false, TileArrangement::Horizontal);
    addTiling(tile, "Grid", false, TileArrangement::Grid);
    addTiling(windowsMenu, "Tile Windows on All Monitors", true, TileArrangement::Grid);
}

// Can be called repeatedly: it returns early if there are connections, so no handler runs twice
// for one signal. It relies on the camera page, which the constructor has created by showing it.
// An export page that is created later is connected in `makeExportPage`.
void LeftPane::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    OperationManager* operations = theApplication->operationManager();
    // Takes no arguments, so it fits the signals below whatever they pass.
    const auto onOperation = [this] { m_impl->onOperation(); };
    connections +=
        connect(operations, &OperationManager::sigStartOperation, this, [this](Operation operation) {
            // Only the start of a live operation is skipped; the handler for the stop signal makes
            // no such distinction.
            if (operation != Operation::Live)
                m_impl->onOperation();
        });
    connections += connect(operations, &OperationManager::sigStopOperation, this, onOperation);
    connections += connect(operations, &OperationManager::sigRefreshLeftPaneButtons, this, onOperation);
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->onPerspectiveChanged(); });
    m_impl->cameraArea->connectSignals();
    if (m_impl->exportPage)
        m_impl->exportPage->connectSignals();
}

void LeftPane::disconnectSignals() {
    // The empty list is also what lets a later call of `connectSignals` connect again.
    m_impl->connections.clear();
    m_impl->cameraArea->disconnectSignals();
    if (m_impl->exportPage)
        m_impl->exportPage->disconnectSignals();
}

// Switches to a page, creating it if necessary, then records it in `page` and tells the window. If
// the export page can't be created, the current page is kept: coming from Settings, a failed
// Export runs the Settings branch again. Export may be requested only in the control window,
// because `showExport` is null elsewhere.
void LeftPane::Impl::showPage(Page newPage) {
    if (newPage == Export && !makeExportPage())
        newPage = page;
    if (newPage == Export) {
        showExport->setChecked(true);
        pages->setCurrentWidget(exportPage);
    } else if (newPage == Settings) {
        if (!settingsPage) {
            const WaitCursor wait;
            // The stack becomes the owner of the page, so the pointer kept here is just for
            // access.
            pages->addWidget(settingsPage = new WindowSettingsPage(&window));
        }
        showSettings->setChecked(true);
        pages->setCurrentWidget(settingsPage);
    } else {
        if (!cameraArea) {
            const WaitCursor wait;
            // The constructor already shows this page, so the window must have its right pane and
            // video area ready before it creates the left pane.
            pages->addWidget(cameraArea = new CameraArea(window.rightPane()->videoArea()));
        }
        showCameras->setChecked(true);
        pages->setCurrentWidget(cameraArea);
    }
    // Only the visible page determines the width of the pane.
    for (int i = 0; i < pages->count(); ++i)
        pages->widget(i)->setSizePolicy(i == pages->currentIndex() ? QSizePolicy::Preferred
                                                                   : QSizePolicy::Ignored,
                                        QSizePolicy::Preferred);
    // Up to here, `page` is still the former page, which the fallback at the top needs.
    page = newPage;
    window.setLeftPaneActiveWidget(page);
}

// Returns whether the export page exists, creating it if necessary. If its constructor throws,
// `exportPage` stays null, so the next click on Export tries again; the user sees the reason as a
// status message.
bool LeftPane::Impl::makeExportPage() {
    if (exportPage)
        return true;
    try {
        const WaitCursor wait;
        pages->addWidget(exportPage = new ExportWidget(window.bottomPane()->frameLocator()));
        // `LeftPane::connectSignals` may have run before this page existed, so the page is
        // connected here.
        exportPage->connectSignals();
        return true;
    } catch (...) {
        showMessage(Common::Log::Error, "Export is disabled. " + Common::currentExceptionText());
        return false;
    }
}

// Derives the enabled state from the operation, the perspective and `isBusy`. With nothing running
// in the record perspective, everything here is enabled. Once a recording starts, the perspective
// buttons and the camera actions are disabled, but the tool bar still switches pages. A review
// also locks the perspective buttons, and the camera actions need the record perspective in any
// case.
void LeftPane::Impl::refreshButtons() {
    const OperationManager& operations = *theApplication->operationManager();
    const bool recording = operations.isRecording(0);
    toolBar->setEnabled(!isBusy);
    if (perspectives)
        perspectives->setEnabled(!recording && !operations.isReviewing(0) && !isBusy);
    for (QAction* action : cameraActions)
        action->setEnabled(!recording && theApplication->isRecordPerspective() && !isBusy);
}

// Also updates the two buttons that `refreshButtons` leaves alone: Record is disabled during an
// export, and Windows during a recording. In a window without these buttons, both pointers are
// null and only the tool bar is refreshed.
void LeftPane::Impl::onOperation() {
    const OperationManager& operations = *theApplication->operationManager();
    if (record)
        record->setEnabled(!operations.isExporting(0));
    refreshButtons();
    if (windows)
        windows->setEnabled(!operations.isRecording(0));
}

void LeftPane::Impl::onPerspectiveChanged() {
    if (record) {
        record->setChecked(theApplication->isRecordPerspective());
        review->setChecked(theApplication->isReviewPerspective());
        showExport->setEnabled(theApplication->isReviewPerspective());
    }
    // Each perspective remembers its page: `exchange` stores the page being left and returns the
    // one to show. If Settings is open and Cameras is remembered, the change shows Cameras and
    // stores Settings, and the change back shows Settings again.
    showPage(std::exchange(otherPage, page));
    refreshButtons();
}

// Locks the tool bar and the perspective buttons through `isBusy` while the change is going on,
// because the application may ask the user something in the meantime, and a second change must not
// start then.
void LeftPane::Impl::setPerspective(Application::Perspective perspective) {
    isBusy = true;
    refreshButtons();
    theApplication->setPerspective(perspective, false);
    isBusy = false;
    // If `onPerspectiveChanged` ran during the change, it refreshed the buttons while `isBusy` was
    // still true. This call enables them again.
    refreshButtons();
    // If the user decided to keep the recording in memory, the perspective hasn't changed.
    (theApplication->isRecordPerspective() ? record : review)->setChecked(true);
}

// A refused name ends the function after the warning, and the user has to start again from the
// menu. Only the test for a blank name trims it: two spaces are refused, but " Door" is passed on
// with its leading space.
void LeftPane::Impl::addDisplayWindow() {
    WindowManager& manager = *theApplication->windowManager();
    Questions& questions = Questions::instance();
    const std::optional<QString> name = questions.enterText(
        "Add a new video window", "Please enter a name for this video window.", manager.uniqueWindowName());
    if (!name)
        return;
    if (manager.windowNamed(*name)) {
        questions.warn("Warning", "A window with this name already exists! Please enter a different name.");
    } else if (name->trimmed().isEmpty()) {
        questions.warn("Warning", "Window name cannot be empty.");
    } else {
        VideoWindow::Settings settings;
        settings.control = false;
        settings.name = *name;
        manager.createWindow(settings);
    }
}

void LeftPane::Impl::addCamera() {
    // Suspend all cameras, because the wizard may search for the new one among them.
    const std::shared_ptr<void> suspension = theApplication->operationManager()->suspendAcquisition({0});
    // `suspension` is held until the function returns, so the cameras stay suspended as long as
    // the wizard is open.
    if (NewCameraWizard(false).exec() != 0)
        showPage(Cameras);
}

void LeftPane::Impl::addCameraGroup() {
    // A canceled wizard returns 0 and leaves the current page as it is.
    if (NewCameraGroupWizard(&window).exec())
        showPage(Cameras);
}

void LeftPane::Impl::deleteCameras() {
    // This set is separate from the selection, so hiding cameras below can't change it during the
    // loop.
    const std::set<CameraKey> cameras = window.cameras()->selectedCameras();
    Questions& questions = Questions::instance();
    if (cameras.empty()) {
        questions.warn("Warning", "No cameras selected to delete!");
        return;
    }
    // The default answer is No, so pressing Enter by accident deletes nothing.
    if (!questions.ask(QCoreApplication::applicationName(),
                       "Are you sure you want to delete all selected cameras?", false))
        return;
    // Held to the end of the function, so that the cameras stay suspended while they are hidden
    // and then deleted.
    const std::shared_ptr<void> suspension = theApplication->operationManager()->suspendAcquisition(cameras);
    for (const CameraKey camera : cameras)
        window.cameras()->setCameraVisible(camera, false);
    theApplication->cameraManager()->deleteCameras(cameras);
}

} // namespace Ostrel
