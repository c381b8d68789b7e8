#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/recording/frame_relay.h"
#include "application/engine/recording/record_formats.h"
#include "application/engine/recording/recorded_frame_counts.h"
#include "application/engine/recording/recording_finisher.h"

#include <QElapsedTimer>
#include <QTimer>

#include <memory>
#include <set>
#include <string>
#include <vector>

namespace Ostrel {

class LiveCameras;
class OperationManager;

/// Starts and ends recordings, as a part of the `OperationManager`. Main thread only.
///
/// A recording has a `Record` for each chosen format, each with a `FileSink` of its own. `stop` hands them to
/// the `RecordingFinisher`. Once all frames are written, it returns them, and the recording is added to the
/// list of recordings.
///
/// With automatic restart, `createNextRecording` prepares the next recording and gives it all further frames.
/// No frame is lost between the two. The next recording becomes the running one when its first frame arrives,
/// which can take hours if the cameras wait for a trigger. Until then, "Stop" and new events apply to the
/// previous recording. That one is then finished in the background. If a recording has ended because its
/// drive failed, the next one starts as soon as the drive is back.
class RecordingControl {
public:
    RecordingControl(OperationManager& manager, LiveCameras& live);
    ~RecordingControl();
    RecordingControl(const RecordingControl&) = delete;
    RecordingControl& operator=(const RecordingControl&) = delete;

    /// Camera 0 stands for any. A recording runs until all its frames are written.
    bool isRecording(CameraKey camera) const;
    bool isRecordingOrWaiting() const { return m_tick.isActive(); }
    /// As `OperationManager::startRecording`.
    void start();
    /// Returns while frames are still being written; `abort` drops those.
    void stop(bool abort);
    /// Takes the frames of those of these cameras that it records, also when their acquisition was made anew.
    void attach(const std::set<CameraKey>& cameras);
    void togglePause(const std::set<CameraKey>& cameras);
    void addEvent();
    void stopWaitingForEventName() { m_finisher.stopWaitingForEventName(); }
    int eventCount() const { return m_eventCount; }
    /// None while no recording takes frames.
    std::optional<Common::Timestamp> startTime() const;

    /// Other formats may have been chosen.
    void updateFormats();
    RecordFormats& formats() { return m_formats; }

private:
    /// Ends the live acquisition of those that acquire.
    void interrupt(std::set<CameraKey> cameras);
    struct Start {
        Records records;
        /// Which formats can't record, and why.
        std::vector<std::pair<FileSink::Settings, std::string>> errors;
    };
    Start createRecords(const RecordDestinations& destinations);
    void reportErrors(const Start& start);
    boost::shared_ptr<Record> createRecord(const boost::shared_ptr<FileSink>& format,
                                           Common::Timestamp startTime);
    void transferCameras(const Records& from, const Records& to);
    bool begin(const Start& start);
    std::set<CameraKey> armedForEach() const;
    void completeStart(const Start& start);
    void onRecordingStarted();
    void abortStart();
    void runPostponedStart();

    void addEvent(const Records& records, Common::Timestamp time, const QString& name);

    void prepareNext();
    void createNextRecording(const RecordDestinations& destinations);
    bool isPostponed(const Start& next);
    void restartStreams();
    void resetToIdle();
    void switchIfNextHasBegun();
    void discardRecords(const Records& records);

    void onFailure(const boost::shared_ptr<Record>& record);
    QString backlogReason() const;
    void onWritten(const Records& records, bool isLast);
    void finish(const Records& records);

    void onTick();
    void showFrameCounts();

    OperationManager& m_manager;
    LiveCameras& m_live;
    RecordFormats m_formats;

    // What is in use in each state; `m_tick` runs in all but the first:
    //   nothing                 -
    //   recording               m_records, m_cameras, m_relays, m_frameCounts
    //   the next one prepared   these, m_next and m_nextCounts; before that m_nextDestinations
    //   writing out             m_cameras, m_relays, m_frameCounts; m_finisher is awaited
    //   waiting for a drive     m_isDriveUnavailable, m_cameras; by turns m_nextDestinations

    /// One for each format; none: no recording takes frames.
    Records m_records;
    /// The next recording, until it has a frame.
    Start m_next;
    /// Until all is written, or until the next recording has begun on a drive that is back.
    std::map<CameraKey, CameraHandle> m_cameras;
    std::map<CameraKey, boost::shared_ptr<FrameRelay>> m_relays;
    RecordingFinisher m_finisher;
    int m_eventCount = 0;
    /// Since the start, or since the next recording was made.
    QElapsedTimer m_sinceStart;
    /// Where the next recording is to go, until the drives have answered.
    RecordDestinations m_nextDestinations;
    QElapsedTimer m_sinceDriveCheck;
    /// Since the next recording couldn't begin; invalid when it could.
    QElapsedTimer m_sinceNextFailed;
    /// A drive has failed, and with it the recording. The next one begins when that is back.
    bool m_isWaitingForDrive = false;
    /// Runs as long as the recording, or as it is to go on.
    QTimer m_tick;
    std::unique_ptr<RecordedFrameCounts> m_frameCounts, m_nextCounts;
};

} // namespace Ostrel
