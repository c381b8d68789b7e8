/*
 * Shows drive usage, memory usage and recording times, and refreshes them every second while the
 * page is visible. A recording passes through recordingStarted(), recordingStops() and
 * recordingStopped(): the first resets the clocks and starts the timing, the second ends the
 * timing but leaves the clocks readable, and the third clears them. The drive is queried in the
 * background, and each result feeds both the drive meter and the estimate of the remaining time.
 */
#include "application/shell/record_page.h"

#include "application/engine/recording/record.h"
#include "application/recordings/time_clock.h"
#include "application/shell/gauge_widget.h"
#include "application/shell/hide_pane_button.h"
#include "application/shell/status_icon.h"
#include "application/shell/storage_meter.h"
#include "application/widgets/load_icon.h"
#include "common/system/file.h"
#include "common/system/run_in_background.h"
#include "interfaces/native_format.h"

#include <QGridLayout>
#include <QLabel>

#include <filesystem>

#include <fcntl.h>
#include <unistd.h>

namespace Ostrel {

RecordPage::RecordPage(VideoWindow* window) {
    const Application::Settings settings = theApplication->settings();
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);

    auto* meters = new QVBoxLayout;
    meters->setSpacing(0);
    // The setting asks for the used share, the meter for whether to show free space, hence the
    // negation here and in applySettings().
    meters->addWidget(m_drive = new StorageMeter(!settings.ShowDriveUsageAsPercentFull, this));
    auto* clocks = new QHBoxLayout;
    clocks->setSpacing(0);
    clocks->addWidget(m_start = new TimeClock("Start", "Record start time", this));
    clocks->addWidget(m_elapsed = new TimeClock("Elapsed", "Elapsed record time", this));
    clocks->addWidget(m_remaining = new TimeClock("Remaining", "Estimated remaining record time", this));
    clocks->addWidget(m_memory = new GaugeWidget(40, "Memory", 0, 100, settings.Record.MemoryLimit, "%"));
    m_memory->setDecimals(0);
    meters->addLayout(clocks, 1);
    layout->addLayout(meters, 1);

    auto* column = new QGridLayout;
    column->setSpacing(0);
    column->setAlignment(Qt::AlignTop);
    column->addWidget(new HidePaneButton(window), 0, 0);
    column->addWidget(m_status = new StatusIcon, 2, 0, Qt::AlignHCenter);
    m_addEvent = new QPushButton(loadIcon("add_event.ico"), {});
    m_addEvent->setToolTip("Mark an event (Ctrl+E)");
    m_addEvent->setAccessibleName(m_addEvent->toolTip());
    m_addEvent->setFocusPolicy(Qt::NoFocus);
    connect(m_addEvent, &QPushButton::clicked, this, &RecordPage::sigAddEvent);
    column->addWidget(m_addEvent, 3, 0);
    m_eventCount = new QLabel;
    m_eventCount->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
    m_eventCount->setStyleSheet("background-color: white");
    m_eventCount->setAlignment(Qt::AlignCenter);
    m_eventCount->setFrameShape(QFrame::Panel);
    m_eventCount->setFrameShadow(QFrame::Sunken);
    m_eventCount->setToolTip("Event counter");
    column->addWidget(m_eventCount, 4, 0);
    layout->addLayout(column);
    // Hiding the button also makes canAddEvent() return false until a recording that supports
    // events starts.
    m_addEvent->hide();
    m_eventCount->hide();

    // With a less precise timer, the elapsed time would sometimes skip a second.
    m_everySecond.setTimerType(Qt::PreciseTimer);
    m_everySecond.setInterval(1000);
    // The timer keeps running while the page is hidden, and only the work is skipped.
    connect(&m_everySecond, &QTimer::timeout, this, [this] {
        if (isVisible())
            refresh();
    });
    refresh();
}

// Starts or stops the regular refresh. The elapsed time is measured, not counted in ticks, so it
// is right again at the first refresh after a pause.
void RecordPage::setWatching(bool watching) {
    if (!watching) {
        m_everySecond.stop();
        return;
    }
    // Without this, old values would stay visible for the first second.
    refresh();
    m_everySecond.start();
}

void RecordPage::applySettings(const Application::Settings& settings) {
    m_drive->setShowFree(!settings.ShowDriveUsageAsPercentFull);
    m_memory->setLimit(settings.Record.MemoryLimit);
}

void RecordPage::recordingStarted(bool supportsEvents) {
    m_start->setTime(Common::Timestamp::now());
    m_elapsed->setSeconds(0);
    m_remaining->clear();
    m_recordingTime.restart();
    m_remainingTime.begin();
    // Starting a running timer again restarts its interval, so the ticks line up with the start of
    // the recording.
    m_everySecond.start();
    m_addEvent->setVisible(supportsEvents);
    m_eventCount->setVisible(supportsEvents);
    m_eventCount->clear();
}

void RecordPage::recordingStops() {
    // From now on refresh() returns before it reaches the clocks, so they keep their last values
    // until recordingStopped().
    m_recordingTime.stop();
    m_addEvent->hide();
    m_eventCount->hide();
}

void RecordPage::recordingStopped() {
    for (TimeClock* clock : {m_start, m_elapsed, m_remaining})
        clock->clear();
}

// Both arguments are numbers of cameras. For example, 2 recording and 1 paused gives the partial
// icon and a tooltip with both numbers, while 0 and 0 clears the icon.
void RecordPage::showState(int recording, int paused) {
    if (recording == 0 && paused == 0) {
        m_status->clear();
        m_status->setToolTip({});
    } else if (paused == 0) {
        m_status->setIcon(":/images/icons/record.ico");
        m_status->setToolTip("All active cameras are recording");
    } else if (recording == 0) {
        m_status->setIcon(":/images/icons/pause.ico");
        m_status->setToolTip("All active cameras are paused");
    } else {
        m_status->setIcon(":/images/icons/partial_record.ico");
        m_status->setToolTip(
            QString("Total cameras paused: [%1]\nTotal cameras recording: [%2]").arg(paused).arg(recording));
    }
}

void RecordPage::showEventCount(int count) {
    m_eventCount->setNum(count);
}

bool RecordPage::canAddEvent() const {
    // isVisible() would also be false while the page itself is hidden, although the recording
    // still supports events.
    return !m_addEvent->isHidden();
}

void RecordPage::refresh() {
    double usedMemory = 0;
    Record::checkMemoryLimit(true, &usedMemory);
    m_memory->setValue(usedMemory);
    // This comes before the estimate is read below, so that a new sample already counts in this
    // refresh.
    sampleDrive();
    if (!m_recordingTime.isRunning())
        return;
    const auto elapsed = std::uint64_t(m_recordingTime.elapsedSeconds());
    m_elapsed->setSeconds(elapsed);
    const Application::RecordSettings settings = theApplication->recordSettings();
    // The remaining time then stays blank, as recordingStarted() left it.
    if (settings.UseMemoryRecording)
        return;
    auto remaining = m_remainingTime.seconds();
    if (const std::uint64_t duration = settings.RecordDurationSeconds;
        duration != 0 && !settings.AutoRestartRecording) {
        // The smaller limit wins. With a duration of 600 and 250 elapsed, 350 are left: a drive
        // estimate of 1000 gives 350, one of 100 gives 100, and no estimate gives 350. The inner
        // minimum keeps the unsigned difference from wrapping around when the elapsed time exceeds
        // the duration.
        const std::uint64_t left = duration - std::min(duration, elapsed);
        remaining = std::min(remaining.value_or(left), left);
    }
    if (remaining)
        m_remaining->setSeconds(*remaining);
    else
        m_remaining->clear();
}

/// Updates the free space on the drive of the first format's folder. If the drive can't be queried, nothing
/// changes.
void RecordPage::sampleDrive() {
    const QVector<FileSink::Settings> formats = theApplication->recordSettings().FileSinkSettings;
    if (formats.isEmpty())
        return;
    const QString folder = formats.front().destination;
    // get() below uses up the future, so the next call starts a new query. One that is still
    // pending is kept, unless the folder has changed and its result would be for the wrong drive.
    if (!m_driveSample.valid() || folder != m_sampledFolder) {
        m_sampledFolder = folder;
        // Runs on another thread, so it works on its own copy of the path and touches no members.
        m_driveSample = Common::runInBackground([path = folder.toStdString()] {
            std::error_code error;
            const std::filesystem::space_info drive = std::filesystem::space(path, error);
            const int directory = ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
            const std::uint64_t maxFileSize = Common::File::maxFileSize(directory);
            ::close(directory);
            // The time is taken with the measurement, so a response that is used later still
            // enters the estimate at the right moment. After an error, the empty sample is dropped
            // by the capacity check below.
            return error ? DriveSample()
                         : DriveSample{RemainingTime::Clock::now(), drive.capacity, drive.available,
                                       maxFileSize};
        });
    }
    // A busy network drive takes longer. Its response is then used a second later.
    if (m_driveSample.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready)
        return;
    const DriveSample drive = m_driveSample.get();
    // This also keeps the division below from dividing by zero.
    if (drive.capacity == 0)
        return;
    const bool isNative = formats.front().format == Lumetra::nativeFormatLabel;
    m_remainingTime.addSample(drive.available, isNative ? Lumetra::nativeFormatMinFreeSpace : 0, drive.time,
                              drive.maxFileSize);
    // With a capacity of 1000 and 250 available, the used fraction is 0.75.
    m_drive->setUsedFraction(1 - double(drive.available) / double(drive.capacity));
}

} // namespace Ostrel
