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

/// The bottom pane's page beside the recording buttons: how full drive and memory are, and how
/// the recording goes.
class RecordPage : public QWidget {
    Q_OBJECT

public:
    explicit RecordPage(VideoWindow* window);

    /// Drive and memory are looked at every second.
    void setWatching(bool watching);
    void applySettings(const Application::Settings& settings);

    void recordingStarted(bool supportsEvents);
    /// No frame is added any more. The clocks stand still while the last ones are written.
    void recordingStops();
    void recordingStopped();
    /// How many cameras do so; none of either: nothing is recorded.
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
    /// The folder by which the drive is asked, and the answer that it owes.
    QString m_sampledFolder;
    std::future<DriveSample> m_driveSample;
};

} // namespace Ostrel
