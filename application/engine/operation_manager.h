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
/// also asks this class what is running.
///
/// It owns a class for each of these operations, which does the work: `LiveCameras`, `RecordingControl`,
/// `ReviewControl` and `ExportControl`. Owned by the application. Main thread only. Functions that ask
/// whether a camera is in use accept 0 for any camera.
class OperationManager : public QObject {
    Q_OBJECT

public:
    OperationManager();
    /// As `finish`.
    ~OperationManager() override;

    /// Once all managers are there and `Displays` is installed; further calls change nothing.
    void connectSignals();

    bool isAcquiring(CameraKey camera) const;
    bool isRecording(CameraKey camera) const;
    /// Also while a recording that goes on by itself waits for its drive.
    bool isRecordingOrWaiting() const;
    bool isReviewing(CameraKey camera) const;
    bool isExporting(CameraKey camera) const;
    bool isIdle(CameraKey camera) const;

    /// Ends recording or review, and live acquisition too if asked; not exports. Returns while
    /// frames are still being written.
    void stop(bool alsoAcquisition);
    /// Returns true if the program may close. With `ask`, the user is asked whether to stop a running
    /// recording or export. Otherwise, and while an export is opening its files, a message says to stop it
    /// first.
    bool canClose(bool ask);
    /// For the end of the program: stops everything, exports too, and waits until all recorded
    /// frames are written, showing how far that is, unless the user gives them up.
    void finish();

    // Live acquisition

    /// Keeps these cameras from acquiring until the returned object is destroyed, for example while a dialog
    /// changes their settings. Key 0 stands for all cameras. Afterwards, those that a window shows or a
    /// recording needs start again.
    [[nodiscard]] std::shared_ptr<void> suspendAcquisition(const std::set<CameraKey>& cameras);

    /// Receives the camera's frames, whether it acquires, is reviewed or exported.
    void addFrameListener(CameraKey camera, NotifyCameraFrame* receiver);
    /// As in `FrameSource`.
    void removeFrameListener(CameraKey camera, NotifyCameraFrame* receiver);

    // Recording

    /// Records the selected cameras into every chosen format. Raises what the user is to read.
    void startRecording();
    void togglePause(const std::set<CameraKey>& cameras);
    void addEvent();
    /// For a program that ends while somebody types it: the recording is held open for it no more.
    void stopWaitingForEventName();
    int eventCount() const;
    /// Of the recording that takes frames.
    std::optional<Common::Timestamp> recordingStart() const;
    bool recordingSupportsEventMarkers() const;
    /// One of the chosen formats, opened for its settings, or none. It records nothing.
    boost::shared_ptr<FileSink> recordFileSink(const QString& format) const;
    void clearRecordFileSinks();

    // Review

    /// Plays the active recording. Raises what the user is to read.
    void startReview(bool applyStartFromBeginning);
    void notifyReviewConversionSequenceChanged(CameraKey camera,
                                               const Common::Conversion::Sequence& conversion);

    // Export

    /// Raises what the user is to read.
    void startExport(const ExportSettingsHandle& request);
    /// Ends the whole request, its cameras that wait for their turn too.
    void stopExport();
    /// The numbers of the first and last frame to export; 0 for a camera that isn't exported.
    void exportProgress(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const;
    // Of the last export.
    bool exportFailed() const;
    bool exportCanceled() const;

signals:
    void sigStartOperation(Ostrel::Operation operation, Ostrel::CameraKey camera);
    /// The end of a whole export is announced for camera 0.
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
