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

/// The camera's insides, for its own sources only. What isn't said to be for other threads
/// belongs to the main thread.
struct Camera::Impl {
    Impl(Camera& camera, CameraKey key, const Settings& settings, int deviceIndex);

    // What it stands for; fixed once it is made

    Camera& camera;
    const CameraKey key;
    /// -1 for a recorded stream.
    const int deviceIndex;
    /// Of a live camera, unless its driver can't be used.
    std::unique_ptr<StreamingDevice> device;
    // Of a recorded stream
    Lumetra::ExportFilter::CameraDataHandle stream;
    boost::shared_ptr<FileSink> reader;

    // As it is stored

    /// The main thread writes the name under `nameMutex`, for the threads that read it.
    Settings settings;
    mutable std::mutex nameMutex;
    /// Of `settings`, for the acquisition thread.
    std::atomic<int> frameSkip;
    /// Each frame needs those before it.
    std::atomic<bool> cannotSkip = false;

    void openDevice();
    void openCompression();
    /// While an exception is handled that tells why.
    void reportUnusableCompression() const;
    void emitChanged() { emit camera.sigChanged(camera.shared_from_this()); }

    // What the user sees of it

    /// Looks each second how fast the frames come.
    QTimer inputMonitor;
    double frameRate = 0;
    QString startError;
    /// The last one that the user was told.
    QString reportedStartError;
    CameraState state;
    bool isSelected = false;
    /// The driver's settings widget, until its window deletes it.
    QPointer<QObject> embeddedDialog;

    bool isLive = false, isPaused = false, isReviewing = false, isExporting = false;

    /// After `FrameSkip`.
    double measuredFrameRate() const;
    void checkInput();
    bool deliversNoFrames = false;
    /// Tells when a camera that is being recorded sends nothing any more, and when it does again.
    void reportOutageIfChanged();
    bool isOutageReported = false;
    /// Of the recording that runs.
    int omittingFormatCount = 0;
    void updateState();

    CameraCompressor compression;
    /// Into `settings`; false without a filter.
    bool keepCompressionConfig();

    Common::DataTypeHandle convertedType(const Common::DataTypeHandle& dataType,
                                         const Common::Conversion::Sequence& conversion) const;

    // Acquisition

    std::atomic<bool> isRecording = false;
    std::atomic<bool> isArmedForRecording = false;
    std::atomic<bool> isStoppingRecord = false;
    /// An `Application::RecordSettings::DropLog`.
    std::atomic<int> dropLog = 0;

    void readDropLog();
    bool deliversForRecording() const { return (isRecording || isArmedForRecording) && !isStoppingRecord; }

    std::mutex dropMutex;
    // Guarded by `dropMutex`; of the recording that runs.
    FrameDropCheck drops;
    std::optional<Common::Timestamp> lastDropReport;
    std::uint64_t unreportedDrops = 0, firstUnreportedDrop = 0;

    // For the thread that acquires; for the main thread while none does
    int skipped = 0;
    double rateForDrops = 0;
    /// Over the last 50 frames or so; for any thread.
    std::atomic<double> meanFrameSize = 0;
    Common::Stopwatch sinceLastFrame{true};

    void checkDrops(const Common::Frame& frame);
    // At the start and the end of a recording
    void resetDrops();
    void reportTotalLoss();
    /// Why the driver isn't ready for frames; empty when it is.
    std::string arm(bool records);
    void measureSize(const Common::Frame& frame);
    /// As the user's "Frame skip" asks for.
    bool isSkipped(const Common::Frame& frame);
    /// After a call that brought no frame.
    void waitBeforeNextRequest() const;
};

} // namespace Ostrel
