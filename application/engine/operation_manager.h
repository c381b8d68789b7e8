#pragma once

#include "application/engine/cameras/notify_camera_frame.h"
#include "application/engine/export/export_settings.h"
#include "application/engine/meta_types.h"
#include "application/engine/operation.h"

#include <QObject>

#include <memory>
#include <set>

namespace Ostrel {

class FileSink;

/// Starts and stops everything that cameras do: live acquisition, recording, review and export. Other code
/// also uses this class to find out what is running.
///
/// It owns an object for each of these operations, which does the work: `LiveCameras`, `RecordingControl`,
/// `ReviewControl` and `ExportControl`. Owned by the application. Main thread only. Functions that check
/// whether a camera is in use accept 0 for any camera.
class OperationManager : public QObject {
    Q_OBJECT

public:
    OperationManager();
    /// Calls `finish`.
    ~OperationManager() override;

    /// Call this once all managers exist and `Displays` is installed. Further calls have no effect.
    void connectSignals();

    bool isAcquiring(CameraKey camera) const;
    bool isRecording(CameraKey camera) const;
    /// Returns true also while no recording is running, but the next one will start automatically once its
    /// drive is back.
    bool isRecordingOrWaiting() const;
    bool isReviewing(CameraKey camera) const;
    bool isExporting(CameraKey camera) const;
    bool isIdle(CameraKey camera) const;

    /// Stops the recording or the review. If `alsoAcquisition` is true, also stops all live cameras. Exports
    /// continue. Doesn't wait until all recorded frames are written.
    void stop(bool alsoAcquisition);
    /// Returns true if the program may close. With `ask`, the user is asked whether to stop a running
    /// recording or export. Otherwise, and while an export is opening its files, a message says to stop it
    /// first.
    bool canClose(bool ask);
    /// Stops everything at the end of the program, including exports, and waits until all recorded frames are
    /// written. If this takes a while, a dialog shows the progress and lets the user discard the remaining
    /// frames.
    void finish();

    // Live acquisition

    /// Keeps these cameras from acquiring until the returned object is destroyed, for example while a dialog
    /// changes their settings. Key 0 stands for all cameras. Afterwards, those that a window shows or a
    /// recording needs start again.
    [[nodiscard]] std::shared_ptr<void> suspendAcquisition(const std::set<CameraKey>& cameras);

    /// Adds `receiver` to the camera's running acquisition, review and export.
    void addFrameListener(CameraKey camera, NotifyCameraFrame* receiver);
    /// Removes `receiver` from the camera's acquisition, review and export. See
    /// `FrameSource::removeFrameListener`.
    void removeFrameListener(CameraKey camera, NotifyCameraFrame* receiver);

    // Recording

    /// Records the selected cameras in all chosen formats. Throws an exception with a message for the user if
    /// the recording can't start.
    void startRecording();
    void togglePause(const std::set<CameraKey>& cameras);
    void addEvent();
    /// Called if the program ends while the user is typing an event's name. The recording is then no longer
    /// kept open for the name.
    void stopWaitingForEventName();
    int eventCount() const;
    /// Returns the start time of the recording that is receiving frames, or nothing if there is none.
    std::optional<Common::Timestamp> recordingStart() const;
    bool recordingSupportsEventMarkers() const;
    /// Returns the file sink that holds the settings for a chosen format, or null. This sink records nothing.
    boost::shared_ptr<FileSink> recordFileSink(const QString& format) const;
    void clearRecordFileSinks();

    // Review

    /// Plays the active recording. Throws an exception with a message for the user if the review can't start.
    void startReview(bool applyStartFromBeginning);
    void notifyReviewConversionSequenceChanged(CameraKey camera,
                                               const Common::Conversion::Sequence& conversion);

    // Export

    /// Throws an exception with a message for the user if the export can't start.
    void startExport(const ExportSettingsHandle& request);
    /// Cancels the whole export, including cameras that are still waiting to be exported.
    void stopExport();
    /// Returns the numbers of the first and last frame to export, or 0 for a camera that isn't being
    /// exported.
    void exportProgress(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const;
    // These describe the last export.
    bool exportFailed() const;
    bool exportCanceled() const;

signals:
    void sigStartOperation(Ostrel::Operation operation, Ostrel::CameraKey camera);
    /// Also emitted with camera 0 when a whole export has ended.
    void sigStopOperation(Ostrel::Operation operation, Ostrel::CameraKey camera);
    void sigPauseRecord(Ostrel::CameraKey camera, bool pause);
    void sigNewEvent(QString name, Common::Timestamp time);
    void sigRecordFileSinksCreated();
    void sigRecordingSaved(QString folder);
    void sigReviewConversionSequenceChanged(Ostrel::CameraKey camera,
                                            Common::Conversion::Sequence conversion);
    void sigRefreshLeftPaneButtons();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
