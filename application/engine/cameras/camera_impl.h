#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/camera_compressor.h"
#include "application/engine/cameras/camera_settings.h"
#include "application/engine/cameras/frame_drop_check.h"
#include "application/engine/hosting/streaming_device.h"
#include "common/system/stopwatch.h"

#include <QPointer>
#include <QTimer>

#include <atomic>
#include <mutex>
#include <optional>

namespace Ostrel {

/// Private members of `Camera`, for its own source files only. Main thread only, unless a comment says
/// otherwise.
struct Camera::Impl {
    Impl(Camera& camera, CameraKey key, const Settings& settings, int deviceIndex);

    // Set during construction and never changed

    Camera& camera;
    const CameraKey key;
    /// -1 for a review camera.
    const int deviceIndex;
    /// The driver of a live camera. Null for a review camera, or if the driver couldn't be loaded.
    std::unique_ptr<StreamingDevice> device;
    // For review cameras
    Lumetra::ExportFilter::CameraDataHandle stream;
    boost::shared_ptr<FileSink> reader;

    // Stored settings

    /// Other threads read the name, so it is only changed with `nameMutex` locked.
    Settings settings;
    mutable std::mutex nameMutex;
    /// Copy of `settings.FrameSkip` for the acquisition thread.
    std::atomic<int> frameSkip;
    /// True if the user's "Frame skip" is ignored, because each frame is needed to decode the next ones.
    std::atomic<bool> cannotSkip = false;

    void openDevice();
    void openCompression();
    /// Shows an error with the text of the exception being handled.
    void reportUnusableCompression() const;
    void emitChanged() { emit camera.sigChanged(camera.shared_from_this()); }

    // State shown in the windows

    /// Calls `checkInput` every second.
    QTimer inputMonitor;
    double frameRate = 0;
    QString startError;
    /// The start error that was last shown to the user.
    QString reportedStartError;
    CameraState state;
    bool isSelected = false;
    /// The driver's settings widget; null if there is none or its window has deleted it.
    QPointer<QObject> embeddedDialog;

    bool isLive = false, isPaused = false, isReviewing = false, isExporting = false;

    /// Returns the current frame rate after skipped frames have been removed.
    double measuredFrameRate() const;
    void checkInput();
    bool deliversNoFrames = false;
    /// Shows a message when a camera being recorded stops sending frames, and when it sends frames again.
    void reportOutageIfChanged();
    bool isOutageReported = false;
    /// Number of formats of the running recording that can't record the camera's images any more.
    int omittingFormatCount = 0;
    void updateState();

    CameraCompressor compression;
    /// Copies the compression filter's configuration to `settings`. Returns false if there is none.
    bool keepCompressionConfig();

    Common::DataTypeHandle convertedType(const Common::DataTypeHandle& dataType,
                                         const Common::Conversion::Sequence& conversion) const;

    // Acquisition

    std::atomic<bool> isRecording = false;
    std::atomic<bool> isArmedForRecording = false;
    std::atomic<bool> isStoppingRecord = false;
    /// A value of `Application::RecordSettings::DropLog`.
    std::atomic<int> dropLog = 0;

    void readDropLog();
    bool deliversForRecording() const { return (isRecording || isArmedForRecording) && !isStoppingRecord; }

    std::mutex dropMutex;
    // Protected by `dropMutex`. These fields describe the running recording.
    FrameDropCheck drops;
    std::optional<Common::Timestamp> lastDropReport;
    std::uint64_t unreportedDrops = 0, firstUnreportedDrop = 0;

    // Used on the acquisition thread, or on the main thread while the camera isn't acquiring
    int skipped = 0;
    double rateForDrops = 0;
    /// Average of about the last 50 frames, in bytes. Thread-safe.
    std::atomic<double> meanFrameSize = 0;
    Common::Stopwatch sinceLastFrame{true};

    void checkDrops(const Common::Frame& frame);
    // Called at the start and the end of a recording
    void resetDrops();
    void reportTotalLoss();
    /// Arms the driver. Returns an error message, or an empty string if the driver is ready.
    std::string arm(bool records);
    void measureSize(const Common::Frame& frame);
    /// Returns true if the frame must be skipped because of the user's "Frame skip" setting.
    bool isSkipped(const Common::Frame& frame);
    /// Waits for a moment after a request that returned no frame.
    void waitBeforeNextRequest() const;
};

} // namespace Ostrel
