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

/// The bottom pane's page for reviewing. The user selects a recording and how it is played. The time line is
/// below.
class ReviewPage : public QWidget {
    Q_OBJECT

public:
    explicit ReviewPage(VideoWindow* window);

    FrameLocator* frameLocator() const { return m_frameLocator; }
    /// `isUsable` is true if the pictures are shown and no export needs the recording.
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
