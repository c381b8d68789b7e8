/*
 * Switches the right side of a video window between the pictures, settings, log, recordings and
 * benchmark. A tool bar click goes to setPage, directly or through a handler that also changes the
 * perspective. setPage first adapts the cameras and the left pane, then calls the function that
 * creates the page if necessary, checks its button and brings it to the front. Signals of the
 * application and its operations return to the pictures or lock buttons; they arrive only between
 * connectSignals and disconnectSignals.
 */
#include "application/shell/right_pane.h"

#include "application/cameras/video_area.h"
#include "application/drive_benchmark/benchmark_widget.h"
#include "application/engine/application.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/recordings/recordings_widget.h"
#include "application/settings/settings_viewer.h"
#include "application/settings/window_actions.h"
#include "application/shell/about_dialog.h"
#include "application/shell/first_steps.h"
#include "application/shell/left_pane.h"
#include "application/shell/status_tool_bar.h"
#include "application/shell/window_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/window_keys.h"
#include "common/common_qt/log_viewer.h"

#include <QActionGroup>
#include <QCoreApplication>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <QWhatsThis>

namespace Ostrel {

// Holds the pages and the tool bar's actions. Pages are kept once created, so a null pointer means
// that a page hasn't been shown yet.
struct RightPane::Impl {
    Impl(RightPane& owner, VideoWindow& videoWindow) : pane(owner), window(videoWindow) {}

    RightPane& pane;
    VideoWindow& window;
    // The pages are stacked in the order of their first use, not in the order of the Page values.
    // Select them by widget, never by index.
    QStackedWidget* pages = new QStackedWidget;
    // Created when they are first shown.
    VideoArea* videoArea = nullptr;
    SettingsViewer* settingsViewer = nullptr;
    CommonQt::LogViewer* logViewer = nullptr;
    RecordingsWidget* recordingsPage = nullptr;
    BenchmarkWidget* benchmarkPage = nullptr;

    // Only in the control window
    StatusToolBar* toolBar = nullptr;
    // These actions are null in other windows. Code that runs there too, such as showVideoPage and
    // onOperation, must check them, while the functions for the other pages rely on them.
    QAction* showVideo = nullptr;
    QAction* showSettings = nullptr;
    QAction* showLog = nullptr;
    QAction* showRecordings = nullptr;
    QAction* showBenchmark = nullptr;

    // Also serves as the mark that the signals are connected: connectSignals does nothing unless
    // this is empty.
    Connections connections;

    void buildToolBar();
    void showVideoPage();
    void showSettingsPage();
    void showLogPage();
    void showRecordingsPage();
    void showBenchmarkPage();
    void onRecordingsClicked();
    void onBenchmarkClicked();
    void onOperation();
};

// The tool bar comes first, so that showVideoPage finds its button and can check it. That function
// is called directly, because setPage would also access the window's left pane. From here on the
// video area exists, and connectSignals relies on that.
RightPane::RightPane(VideoWindow* window) : m_impl(new Impl(*this, *window)) {
    HelpFilter::addHelp(this, "Right Pane");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    if (window->isControlWindow()) {
        m_impl->buildToolBar();
        layout->addWidget(m_impl->toolBar);
    }
    layout->addWidget(m_impl->pages);
    m_impl->showVideoPage();
}

// Defined here because the unique pointer needs the complete Impl to delete it, and the header
// only declares it.
RightPane::~RightPane() = default;

void RightPane::Impl::buildToolBar() {
    const QString program = QCoreApplication::applicationName();
    toolBar = new StatusToolBar;
    // The group is exclusive: checking one page's button unchecks the previous one. The show
    // functions therefore only check their own.
    auto* shownPage = new QActionGroup(&pane);
    // Creates a page's button with its keyboard shortcut. A click checks the button before `show`
    // runs, so a handler that doesn't change the page has to restore the check mark, as
    // onBenchmarkClicked does.
    const auto addPage = [&](const QString& text, const QString& icon, const QString& toolTip,
                             const QString& keys, auto show) {
        QAction* action = toolBar->add(text, icon, toolTip, &pane, show);
        addKeys(keys, &window, action);
        action->setCheckable(true);
        shownPage->addAction(action);
        return action;
    };
    showVideo =
        addPage("Windows", "video_window.ico", "Video windows", "Ctrl+W", [this] { pane.setPage(Video); });
    showSettings = addPage("Settings", "config.ico", "Application settings", "Ctrl+A",
                           [this] { pane.setPage(ApplicationSettings); });
    showLog = addPage("View log", "log.ico", "View log", "Ctrl+L", [this] { pane.setPage(Log); });
    toolBar->setStatusAction(showLog);
    // This page and the recordings have handlers of their own, because they also depend on the
    // perspective.
    showBenchmark =
        addPage("Benchmark", "benchmark.ico", "Benchmark Drives", "Ctrl+M", [this] { onBenchmarkClicked(); });
    showRecordings = addPage("Recordings", "recordings.ico", "View recordings", "Ctrl+J",
                             [this] { onRecordingsClicked(); });
    toolBar->addStretch();
    toolBar->add("What's This?", "help.ico",
                 "Open Ostrel User Guide\nClick to begin then click anywhere in Ostrel", &pane,
                 [] { QWhatsThis::enterWhatsThisMode(); });
    toolBar->add("Launch Overview Wizard", "overview_wizard.ico",
                 "Launch Overview Wizard to learn how to use basic features of " + program, &pane,
                 [] { showOverviewWizard(false); });
    toolBar->add("About " + program, "about.ico", "About " + program, &pane,
                 [this] { AboutDialog(&window).exec(); });
    const auto quit = [] { theApplication->windowManager()->closeAllWindows(); };
    toolBar->add("Quit " + program, "quit.ico", "Quit " + program, &pane, quit);
    // Queued, so that the window has rejected the close event first.
    connect(&window, &VideoWindow::sigRequestQuit, &pane, quit, Qt::QueuedConnection);
}

// Repeated calls have no effect until disconnectSignals has emptied the list, so no handler is
// connected twice.
void RightPane::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    // An automatic change of perspective leaves the page as it is. Any other change brings back
    // the pictures.
    connections +=
        connect(theApplication.get(), &Application::sigPerspectiveChanged, this, [this](bool autoChanged) {
            if (!autoChanged)
                setPage(Video);
        });
    // One handler suffices for start and stop, because it reads the current state instead of
    // relying on the signal.
    const auto onOperation = [this] { m_impl->onOperation(); };
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(operations, &OperationManager::sigStartOperation, this, onOperation);
    connections += connect(operations, &OperationManager::sigStopOperation, this, onOperation);
    m_impl->videoArea->connectSignals();
}

void RightPane::disconnectSignals() {
    m_impl->connections.clear();
    m_impl->videoArea->disconnectSignals();
}

void RightPane::setPage(Page page) {
    // End full screen, because it hides the tool bar, and the user couldn't leave the other pages.
    if (page != Video)
        m_impl->window.cameras()->setFullScreen(0);
    // The cameras are only visible together with their page.
    m_impl->window.cameras()->setCameraVisible(0, page == Video);
    m_impl->window.leftPane()->setEnabled(page == Video);
    if (page == ApplicationSettings) {
        m_impl->showSettingsPage();
    } else if (page == Log) {
        // Opening the log acknowledges the status, so it is cleared.
        theApplication->clearStatus();
        m_impl->showLogPage();
    } else if (page == Recordings) {
        m_impl->showRecordingsPage();
    } else if (page == Benchmark) {
        m_impl->showBenchmarkPage();
    } else {
        // Video and any value not handled above lead to the pictures.
        m_impl->showVideoPage();
    }
}

// Unlike the other page functions, this one also runs in windows without a tool bar and during
// construction.
void RightPane::Impl::showVideoPage() {
    if (!videoArea) {
        const WaitCursor wait;
        pages->addWidget(videoArea = new VideoArea(window.cameras()));
    }
    // setPage has already done this, but the constructor comes here without it.
    window.cameras()->setCameraVisible(0, true);
    if (showVideo)
        showVideo->setChecked(true);
    pages->setCurrentWidget(videoArea);
    window.setRightPaneActiveWidget(Video);
}

void RightPane::Impl::showSettingsPage() {
    if (!settingsViewer) {
        const WaitCursor wait;
        const WindowActions actions{
            [](bool allMonitors) {
                theApplication->windowManager()->tileWindows(allMonitors, TileArrangement::Grid);
            },
        };
        pages->addWidget(settingsViewer = new SettingsViewer(actions));
    }
    showSettings->setChecked(true);
    pages->setCurrentWidget(settingsViewer);
    window.setRightPaneActiveWidget(ApplicationSettings);
}

void RightPane::Impl::showLogPage() {
    if (!logViewer) {
        const WaitCursor wait;
        logViewer = new CommonQt::LogViewer({Application::logFilePath()}, {"Ostrel"}, false);
        HelpFilter::addHelp(logViewer, "Log Viewer");
        pages->addWidget(logViewer);
    }
    // The viewer is kept between visits, so it must be refreshed each time to show newer entries.
    logViewer->refresh();
    showLog->setChecked(true);
    pages->setCurrentWidget(logViewer);
    window.setRightPaneActiveWidget(Log);
}

void RightPane::Impl::showRecordingsPage() {
    if (!recordingsPage) {
        const WaitCursor wait;
        pages->addWidget(recordingsPage = new RecordingsWidget);
        // Connected once, when the page is created. The user then sees the pictures of the
        // recording that is being opened.
        connect(recordingsPage, &RecordingsWidget::sigAboutToOpenRecording, &pane,
                [this] { pane.setPage(Video); });
    }
    showRecordings->setChecked(true);
    pages->setCurrentWidget(recordingsPage);
    window.setRightPaneActiveWidget(Recordings);
}

void RightPane::Impl::showBenchmarkPage() {
    if (!benchmarkPage) {
        const WaitCursor wait;
        benchmarkPage = new BenchmarkWidget;
        HelpFilter::addHelp(benchmarkPage, "Benchmark");
        pages->addWidget(benchmarkPage);
    }
    showBenchmark->setChecked(true);
    pages->setCurrentWidget(benchmarkPage);
    window.setRightPaneActiveWidget(Benchmark);
}

// Recordings are viewed in the review perspective, so leave the record perspective if necessary.
// The page is already set by then.
void RightPane::Impl::onRecordingsClicked() {
    pane.setPage(Recordings);
    if (theApplication->isRecordPerspective())
        theApplication->setPerspective(Application::ReviewPerspective, true);
}

// The benchmark needs the record perspective, and the change to it can be refused. Whether it
// succeeded is read back from the application afterwards.
void RightPane::Impl::onBenchmarkClicked() {
    QWidget* shown = pages->currentWidget();
    theApplication->setPerspective(Application::RecordPerspective, false);
    if (theApplication->isRecordPerspective()) {
        // Set after the perspective, because the handler in connectSignals can return to the
        // pictures when that changes.
        pane.setPage(Benchmark);
        return;
    }
    // The user decided to keep the recording in memory open, so the page doesn't change. Select its button
    // again.
    const std::pair<QWidget*, QAction*> buttons[] = {{videoArea, showVideo},
                                                     {settingsViewer, showSettings},
                                                     {logViewer, showLog},
                                                     {recordingsPage, showRecordings}};
    // Pages that were never opened are null here and can't match, since the stack always contains
    // the video area. The benchmark page isn't listed: if it is the one shown, the click has
    // already checked the right button.
    for (const auto& [page, action] : buttons)
        if (page == shown)
            action->setChecked(true);
}

/// Disables the pages on which recordings can be changed while an operation needs them.
void RightPane::Impl::onOperation() {
    // A single running operation, be it recording, review or export, is enough to lock the
    // buttons. With a review running and nothing else, `isFree` is false. The pictures and the log
    // stay available.
    const OperationManager& operations = *theApplication->operationManager();
    const bool isFree =
        !operations.isRecording(0) && !operations.isReviewing(0) && !operations.isExporting(0);
    for (QAction* action : {showSettings, showRecordings, showBenchmark})
        if (action)
            action->setEnabled(isFree);
}

// Has no effect in windows other than the control window, which have no tool bar.
void RightPane::setToolBarVisible(bool visible) {
    if (m_impl->toolBar)
        m_impl->toolBar->setVisible(visible);
}

VideoArea* RightPane::videoArea() const {
    return m_impl->videoArea;
}

SettingsViewer* RightPane::settingsViewer() const {
    return m_impl->settingsViewer;
}

} // namespace Ostrel
