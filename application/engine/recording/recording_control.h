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

    /// Returns true until all frames of the recording are written. Key 0 stands for any camera.
    bool isRecording(CameraKey camera) const;
    bool isRecordingOrWaiting() const { return m_tick.isActive(); }
    /// See `OperationManager::startRecording`.
    void start();
    /// Stops the recording, but doesn't wait until all frames are written. With `abort`, the remaining frames
    /// are discarded.
    void stop(bool abort);
    /// Connects the recording to the current acquisitions of these cameras. Called whenever cameras have
    /// started, which may happen several times during a recording. Cameras that aren't being recorded are
    /// ignored.
    void attach(const std::set<CameraKey>& cameras);
    void togglePause(const std::set<CameraKey>& cameras);
    void addEvent();
    void stopWaitingForEventName() { m_finisher.stopWaitingForEventName(); }
    int eventCount() const { return m_eventCount; }
    /// Returns nothing if no recording is receiving frames.
    std::optional<Common::Timestamp> startTime() const;

    /// Opens the recording formats that are chosen now.
    void updateFormats();
    RecordFormats& formats() { return m_formats; }

private:
    /// Stops those of these cameras that are acquiring.
    void interrupt(std::set<CameraKey> cameras);
    struct Start {
        Records records;
        /// Formats that can't record, and why.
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

    // Members in use in each state. `m_tick` runs in all states but the first.
    //   idle                         none
    //   recording                    m_records, m_cameras, m_relays, m_frameCounts
    //   preparing the next one       the same, and m_nextDestinations
    //   the next one is prepared     the same as while recording, and m_next, m_nextCounts
    //   writing the last frames      m_cameras, m_relays, m_frameCounts, m_finisher
    //   waiting for a drive          m_isWaitingForDrive, m_cameras, and at times m_nextDestinations

    /// The running recording, with one `Record` for each format. Empty if no recording is receiving frames.
    Records m_records;
    /// The next recording, until its first frame arrives.
    Start m_next;
    /// The recorded cameras. Kept until all frames are written and, after a drive has failed, while the next
    /// recording is waiting for that drive.
    std::map<CameraKey, CameraHandle> m_cameras;
    std::map<CameraKey, boost::shared_ptr<FrameRelay>> m_relays;
    RecordingFinisher m_finisher;
    int m_eventCount = 0;
    /// Time since the recording started, or since the next one was created.
    QElapsedTimer m_sinceStart;
    /// The destinations of the next recording, until their drives have responded.
    RecordDestinations m_nextDestinations;
    QElapsedTimer m_sinceDriveCheck;
    /// Time since the next recording first failed to start; invalid if it hasn't failed.
    QElapsedTimer m_sinceNextFailed;
    /// True if the recording has ended because a drive failed. The next one starts when that drive is back.
    bool m_isWaitingForDrive = false;
    /// Runs during a recording, and while the next one is waiting for a drive.
    QTimer m_tick;
    std::unique_ptr<RecordedFrameCounts> m_frameCounts, m_nextCounts;
};

} // namespace Ostrel
