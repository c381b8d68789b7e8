/*
 * Builds the page with the recording list, the review options and the time line, and handles the
 * deletion of the active recording. The option buttons keep no state of their own: a click writes
 * to the application settings, and applySettings sets the check marks from given settings. What
 * can be used depends on the running operations, which updateControls queries anew on each call.
 */
#include "application/shell/review_page.h"

#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/recordings/filter_recordings_combo_box.h"
#include "application/recordings/frame_locator.h"
#include "application/recordings/recording_combo_box.h"
#include "application/settings/settings_viewer.h"
#include "application/shell/hide_pane_button.h"
#include "application/shell/right_pane.h"
#include "application/widgets/tool_bar.h"

#include <QCoreApplication>
#include <QHBoxLayout>

namespace Ostrel {

using ReviewSettings = Application::ReviewSettings;

ReviewPage::ReviewPage(VideoWindow* window)
    : m_window(window),
      m_recordings(new RecordingComboBox),
      m_filter(new FilterRecordingsComboBox),
      m_toolBar(new ToolBar(16)),
      m_frameLocator(new FrameLocator(window)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_delete = m_toolBar->add("Delete", "clear.ico", "Delete the selected recording", this,
                              [this] { deleteRecording(); });
    // Adds a checkable button for one review setting. A click copies the current settings, lets
    // `store` change its field and hands the whole set back, so the other settings keep their
    // values. `store` is captured by value because the handler runs long after this constructor
    // has returned.
    const auto addOption = [this](const QString& text, const QString& icon, const QString& toolTip,
                                  auto store) {
        QAction* action = m_toolBar->add(text, icon, toolTip, this, [store](bool checked) {
            Application::Settings settings = theApplication->settings();
            store(settings.Review, checked);
            theApplication->setSettings(settings);
        });
        action->setCheckable(true);
        return action;
    };
    m_loop = addOption("Loop", "loop.ico",
                       "Restart review at the beginning of the recording after displaying the last frame",
                       [](ReviewSettings& review, bool checked) { review.Continuous = checked; });
    m_restart = addOption("Restart", "restart.ico", "Always start review from the beginning of the recording",
                          [](ReviewSettings& review, bool checked) { review.StartFromBeginning = checked; });
    m_realTime = addOption(
        "Real-Time", "real_time.ico", "Review frames in real time (instead of displaying all frames)",
        [](ReviewSettings& review, bool checked) {
            review.Mode = checked ? ReviewSettings::RealTime : ReviewSettings::DisplayAllFrames;
        });
    m_settings =
        m_toolBar->add("Settings", "config.ico", "Manage review settings", this, [this] { showSettings(); });
    // Needs the three option actions, so it must follow their creation.
    applySettings(theApplication->reviewSettings());
    connect(m_frameLocator, &FrameLocator::sigStatusMessage, window, &VideoWindow::showStatusMessage);

    auto* row = new QHBoxLayout;
    row->setSpacing(2);
    row->addWidget(m_recordings);
    row->addWidget(m_toolBar);
    row->addWidget(m_filter, 1);
    row->addStretch();
    row->addWidget(new HidePaneButton(window));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    layout->addLayout(row);
    layout->addWidget(m_frameLocator);
}

// The controls follow different rules. Changing the recording needs both a usable page and no
// running operation, whereas the options are only locked during a review.
void ReviewPage::updateControls(bool isUsable) {
    const OperationManager& operations = *theApplication->operationManager();
    const bool isIdle = operations.isIdle(0);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_toolBar, m_filter, m_frameLocator})
        widget->setEnabled(isUsable);
    m_recordings->setEnabled(isUsable && isIdle);
    // Without an active recording there is nothing to delete.
    m_delete->setEnabled(isIdle && theApplication->recordingsManager()->activeRecordingInfo());
    for (QAction* action : {m_loop, m_restart, m_realTime, m_settings})
        action->setEnabled(!operations.isReviewing(0));
}

void ReviewPage::applySettings(const ReviewSettings& settings) {
    m_loop->setChecked(settings.Continuous);
    m_restart->setChecked(settings.StartFromBeginning);
    // Every mode other than real time leaves the button unchecked.
    m_realTime->setChecked(settings.Mode == ReviewSettings::RealTime);
}

// Deletes the active recording and then opens its neighbor, so that the user can go on reviewing.
// A recording in memory is closed instead.
void ReviewPage::deleteRecording() {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    const RecordingKey key = recordings.activeRecordingKey();
    if (key == MEMORY_RECORDING_KEY) {
        // This function asks the user itself.
        recordings.closeMemoryRecording();
        return;
    }
    // The key is checked first, so the user is only asked about a recording that the manager
    // knows.
    if (!recordings.containsRecording(key) ||
        !Questions::instance().ask(QCoreApplication::applicationName(), recordings.deletionQuestion(key),
                                   false))
        return;
    // Created after the question, so that the user doesn't answer it with a wait cursor.
    const WaitCursor wait;
    // The neighbor is determined while the recording is still there, as its position is lost with
    // the deletion.
    const RecordingKey next = m_recordings->neighbor(key);
    // If the deletion fails or there was no neighbor, no other recording is opened.
    if (recordings.deleteRecordings({key}) && !next.isNull())
        recordings.openRecording(next);
}

void ReviewPage::showSettings() {
    RightPane* pane = m_window->rightPane();
    pane->setPage(RightPane::ApplicationSettings);
    // The viewer is created when its page is first shown, so setPage must come before this call.
    pane->settingsViewer()->showReviewSettings();
}

} // namespace Ostrel
