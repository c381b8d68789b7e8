#pragma once

#include "application/engine/settings.h"

#include <QWidget>

class QAction;

namespace Ostrel {

class FilterRecordingsComboBox;
class FrameLocator;
class RecordingComboBox;
class ToolBar;
class VideoWindow;

/// The bottom pane's page beside the review buttons: which recording is played, and how, above
/// its time line.
class ReviewPage : public QWidget {
    Q_OBJECT

public:
    explicit ReviewPage(VideoWindow* window);

    FrameLocator* frameLocator() const { return m_frameLocator; }
    /// The pictures are shown and no export needs the recording.
    void updateControls(bool isUsable);
    void applySettings(const Application::ReviewSettings& settings);

private:
    void deleteRecording();
    void showSettings();

    VideoWindow* const m_window;
    RecordingComboBox* m_recordings;
    FilterRecordingsComboBox* m_filter;
    ToolBar* m_toolBar;
    FrameLocator* m_frameLocator;
    QAction* m_delete;
    QAction* m_loop;
    QAction* m_restart;
    QAction* m_realTime;
    QAction* m_settings;
};

} // namespace Ostrel
