#pragma once

#include "application/engine/cameras/camera_state.h"
#include "application/engine/cameras/recorded_camera.h"
#include "application/engine/hosting/camera_services.h"
#include "application/engine/meta_types.h"
#include "application/engine/operation.h"
#include "interfaces/device_driver.h"
#include "interfaces/export_filter.h"

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include <QObject>
#include <QStringList>

#include <array>
#include <memory>

class QWidget;

namespace Ostrel {

class Camera;
class FileSink;
using CameraHandle = boost::shared_ptr<Camera>;

/// A live camera with its driver, or a review camera, which is one stream of the open recording.
///
/// Created and owned by the `CameraManager`. Code that uses a camera holds a `CameraHandle`. Lives in the
/// main thread, and only the main thread may change it. Functions that other threads may call say so.
class Camera : public QObject, public RecordedCamera, public boost::enable_shared_from_this<Camera> {
    Q_OBJECT

public:
    enum class Status : int { NotDetected = 0, Detected = 1 };
    /// Defined in camera_settings.h.
    struct Settings;

    /// Creates a live camera. If its driver or compression filter can't be loaded, an error is shown, and the
    /// camera exists without it but keeps its settings. For `deviceIndex`, see
    /// `CameraManager::freeDeviceIndex`.
    Camera(CameraKey key, const Settings& settings, int deviceIndex);
    /// Creates a review camera. Its key is the stream's number plus 1.
    Camera(const Lumetra::ExportFilter::CameraDataHandle& stream, const boost::shared_ptr<FileSink>& reader);
    ~Camera() override;

    // Properties and state

    CameraKey key() const;
    int deviceIndex() const;
    /// Thread-safe.
    QString name() const;
    Settings settings() const;
    QString driverModel() const;
    QString driverModule() const;
    QString driverDescription() const;
    /// Returns true also for a live camera whose driver couldn't be loaded.
    bool isReviewCamera() const;
    bool isSelected() const;
    CameraState state() const;
    Status status() const;
    QString statusText() const;
    /// Returns true if the camera should be delivering frames but hasn't done so for several seconds, or if
    /// it failed to start.
    bool deliversNoFrames() const;
    /// Returns true if the camera's images have changed during the recording and at least one format can't
    /// record them any more.
    bool isOmittedByFormat() const;
    /// Returns why the driver couldn't be loaded or why the camera failed to start the last time. Empty if it
    /// started.
    QString startError() const;
    int maxDisplayFrameRate() const;
    int frameSkip() const;
    /// Returns the number of frames per second. With `reported`, this is the value that is updated every
    /// second and shown in the windows; otherwise the driver's current measurement.
    double frameRate(bool reported) const;
    double bytesPerSecond() const;

    /// Returns the data type of the frames as the camera delivers them or, with `converted`, after the
    /// camera's conversion. May be null.
    Common::DataTypeHandle dataType(bool converted) const;
    /// Returns the data type of a recorded stream's frames as they were recorded or, with `converted`, as
    /// they are exported to formats that store pictures. Null for a live camera.
    Common::DataTypeHandle recordedDataType(bool converted) const;
    Common::Conversion::Sequence conversion() const;
    Common::Conversion::Sequence exportConversion() const;
    /// Returns the export conversion for formats that store pictures. If the camera compresses its frames
    /// itself, this always includes the decoding step.
    Common::Conversion::Sequence exportConversionWithDecoding() const;
    Common::Conversion::Sequence defaultConversion() const;
    /// Returns the conversion steps that a new camera gets: those that are needed to show its pixel format,
    /// and those that its driver requests.
    static Common::Conversion::Sequence defaultConversionFor(const Common::DataTypeHandle& dataType,
                                                             const QStringList& driverFilters);

    QString compressionFilterModule() const;
    QString compressionFilterName() const;
    /// The field `compression` describes how recordings compress the frames or, for a review camera, how the
    /// recorded frames are compressed. Frames aren't compressed if it is null or names no module.
    Lumetra::ExportFilter::CameraData description() const override;
    std::unique_ptr<CompressionFilter> openCompressor(const Common::DataTypeHandle& type) const override;

    // Changes

    void setName(const QString& name);
    void setMaxDisplayFrameRate(int framesPerSecond);
    void setFrameSkip(int frames);
    void setSelected(bool selected);
    /// Called when a format of the running recording can't record the camera's images any more because they
    /// have changed, or when it can record them again.
    void onOmittedByFormat(bool isOmitted);
    /// In the review perspective, a review camera's conversion is also stored in the recording.
    void setConversion(const Common::Conversion::Sequence& conversion);
    void setExportConversion(const Common::Conversion::Sequence& conversion);
    /// If the new filter can't be loaded, shows a warning and keeps the old one.
    void setCompressionFilter(const QString& module);
    void clearCompressionFilter();
    void configureCompressionFilter();
    /// Shows the driver's dialog. The camera doesn't acquire while the dialog is open.
    void configureDriver();
    /// Stores the driver's configuration if it has changed.
    void updateDriverSettings();
    /// Returns the driver's settings widget, or null if it has none. With `force`, the driver creates a new
    /// one.
    QWidget* embedDialog(bool force);
    void recreateEmbedDialog();
    int generalControl(int request, const std::array<DeviceDriver::Argument, 8>& arguments);

    // Acquisition, for the operation manager and the camera's `Acquire`

    // Called by the `CameraManager` for the signals of the `OperationManager`. Signals about other cameras
    // are ignored.
    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);
    void onPauseRecord(CameraKey camera, bool paused);

    /// Returns true if the live acquisition of this camera must be stopped before a recording starts.
    bool driverFlag() const;
    void notifyDriverBeforePrepare(bool forRecording);
    void notifyDriverStarted(bool forRecording);
    /// Arms the driver. Returns false if the camera can't start. The reason is then shown, unless `quiet` is
    /// true or the same error was shown before. Outside a recording, it also isn't shown if the user hasn't
    /// selected a camera in the driver's settings.
    bool prepareAcquisition(bool forRecording, bool quiet);
    /// Waits for the next frame from the driver. Returns null if there is none or if the frame must be
    /// skipped. Called on the acquisition thread.
    Common::FrameHandle nextFrame();
    /// Ends the driver's wait for a frame. The driver delivers no more frames until it is armed again.
    /// Thread-safe.
    void abortDriverWait();
    /// See `StreamingDevice::isHung`.
    bool isDriverHung() const;
    /// Disarms the driver. Call this after the acquisition thread has exited.
    void endAcquisition();

    // Reading a recorded stream. These functions are thread-safe. They return false or null if there is no
    // such frame or if this is a live camera.

    bool frameNumberAtTime(Common::Timestamp time, std::uint64_t* frameNumber, Common::Timestamp* frameTime);
    bool frameTime(std::uint64_t frameNumber, Common::Timestamp* time);
    Common::FrameHandle readFrame(std::uint64_t frameNumber, bool decompress);
    Common::FrameHandle readFrameAtTime(Common::Timestamp time, bool decompress);

signals:
    void sigChanged(Ostrel::CameraHandle camera);
    void sigStatusChanged(Ostrel::Camera::Status status, QString text, bool present, double frameRate);
    void sigStateChanged(Ostrel::CameraState state);
    void sigConversionChanged(Common::Conversion::Sequence conversion);
    /// Emitted when the user changes a review camera's conversion, which must then be stored in the
    /// recording.
    void sigRecordedConversionChanged(const Lumetra::ExportFilter::CameraData& stream);
    void sigExportConversionChanged(Ostrel::CameraHandle camera, Common::Conversion::Sequence conversion);
    void sigLiveSettingsChanged();
    void sigEmbedDialogRecreate();
    void sigSelectionChanged(bool selected);
    /// Emitted on the acquisition thread.
    void sigFrame(Common::FrameHandle frame);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::CameraHandle)
Q_DECLARE_METATYPE(Ostrel::Camera::Status)
