#pragma once

#include "application/engine/settings.h"
#include "application/shell/remaining_time.h"
#include "common/system/stopwatch.h"

#include <QTimer>
#include <QWidget>

#include <future>

class QLabel;
class QPushButton;

namespace Ostrel {

class GaugeWidget;
class StatusIcon;
class StorageMeter;
class TimeClock;
class VideoWindow;

/// The bottom pane's page for recording. It shows how full the drive and the memory are, and the progress of
/// the recording.
class RecordPage : public QWidget {
    Q_OBJECT

public:
    explicit RecordPage(VideoWindow* window);

    /// While `watching` is true, drive and memory are checked every second.
    void setWatching(bool watching);
    void applySettings(const Application::Settings& settings);

    void recordingStarted(bool supportsEvents);
    /// Called when the recording doesn't accept frames any more. The clocks stop while its last frames are
    /// written.
    void recordingStops();
    void recordingStopped();
    /// Shows how many cameras are recording and how many are paused. If both are 0, there is no recording.
    void showState(int recording, int paused);
    void showEventCount(int count);
    bool canAddEvent() const;

signals:
    void sigAddEvent();

private:
    void refresh();
    void sampleDrive();

    struct DriveSample {
        RemainingTime::Clock::time_point time;
        std::uint64_t capacity = 0, available = 0, maxFileSize = 0;
    };

    StorageMeter* m_drive;
    TimeClock* m_start;
    TimeClock* m_elapsed;
    TimeClock* m_remaining;
    GaugeWidget* m_memory;
    StatusIcon* m_status;
    QPushButton* m_addEvent;
    QLabel* m_eventCount;

    QTimer m_everySecond;
    Common::Stopwatch m_recordingTime;
    RemainingTime m_remainingTime;
    /// The folder whose drive is queried, and the pending response.
    QString m_sampledFolder;
    std::future<DriveSample> m_driveSample;
};

} // namespace Ostrel
