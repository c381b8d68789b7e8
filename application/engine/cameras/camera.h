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

/// A live camera with its driver, or one stream of the recording under review. The camera
/// manager makes and owns it; who works with it holds a handle. It lives in the main thread,
/// which alone changes it; the functions for other threads say so.
class Camera : public QObject, public RecordedCamera, public boost::enable_shared_from_this<Camera> {
    Q_OBJECT

public:
    enum class Status : int { NotDetected = 0, Detected = 1 };
    /// camera_settings.h
    struct Settings;

    /// A live camera. A driver or a compression filter that can't be loaded is reported: the
    /// camera stays without it and keeps its settings. For the index see
    /// `CameraManager::freeDeviceIndex`.
    Camera(CameraKey key, const Settings& settings, int deviceIndex);
    /// A recorded stream; its key is the stream's number plus 1.
    Camera(const Lumetra::ExportFilter::CameraDataHandle& stream, const boost::shared_ptr<FileSink>& reader);
    ~Camera() override;

    // What it is

    CameraKey key() const;
    int deviceIndex() const;
    /// From any thread.
    QString name() const;
    Settings settings() const;
    QString driverModel() const;
    QString driverModule() const;
    QString driverDescription() const;
    /// True as well for a live camera without its driver.
    bool isReviewCamera() const;
    bool isSelected() const;
    CameraState state() const;
    Status status() const;
    QString statusText() const;
    /// Frames are wanted of it, but for some seconds none has come.
    bool deliversNoFrames() const;
    /// Its images have changed during the recording: a format leaves them out.
    bool isOmittedByFormat() const;
    /// Why its acquisition didn't start the last time; empty when it did.
    QString startError() const;
    int maxDisplayFrameRate() const;
    int frameSkip() const;
    /// What the input monitor saw last, or, without `reported`, what the driver measures now.
    double frameRate(bool reported) const;
    double bytesPerSecond() const;

    /// Of the frames as they come, or as the camera's conversion makes them; may be empty.
    Common::DataTypeHandle dataType(bool converted) const;
    /// The same of a recorded stream, as it came or as formats that store pictures get it.
    Common::DataTypeHandle recordedDataType(bool converted) const;
    Common::Conversion::Sequence conversion() const;
    Common::Conversion::Sequence exportConversion() const;
    /// The same for a format that stores pictures: what a camera has compressed is always decoded.
    Common::Conversion::Sequence exportConversionWithDecoding() const;
    Common::Conversion::Sequence defaultConversion() const;
    /// Returns the conversion steps that a new camera gets: those that its pixel format needs to be shown,
    /// and those that its driver asks for.
    static Common::Conversion::Sequence defaultConversionFor(const Common::DataTypeHandle& dataType,
                                                             const QStringList& driverFilters);

    QString compressionFilterModule() const;
    QString compressionFilterName() const;
    /// Its `compression` tells how recordings compress the frames, or how those of the recorded
    /// stream are compressed; without a module they aren't.
    Lumetra::ExportFilter::CameraData description() const override;
    std::unique_ptr<CompressionFilter> openCompressor(const Common::DataTypeHandle& type) const override;

    // Changing it

    void setName(const QString& name);
    void setMaxDisplayFrameRate(int framesPerSecond);
    void setFrameSkip(int frames);
    void setSelected(bool selected);
    /// One more format of the running recording leaves its images out, or takes them again.
    void onOmittedByFormat(bool isOmitted);
    /// In the review perspective also stored in the recording.
    void setConversion(const Common::Conversion::Sequence& conversion);
    void setExportConversion(const Common::Conversion::Sequence& conversion);
    /// Warns the user and keeps the old filter when the new one can't be loaded.
    void setCompressionFilter(const QString& module);
    void clearCompressionFilter();
    void configureCompressionFilter();
    /// Shows the driver's dialog, with live acquisition of this camera ended meanwhile.
    void configureDriver();
    /// Stores the driver's configuration when it has changed.
    void updateDriverSettings();
    /// The driver's settings widget, or null; `force` asks the driver for a new one.
    QWidget* embedDialog(bool force);
    void recreateEmbedDialog();
    int generalControl(int request, const std::array<DeviceDriver::Argument, 8>& arguments);

    // Acquisition, for the operation manager and the camera's `Acquire`

    // What the operation manager announces; other cameras' keys change nothing.
    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);
    void onPauseRecord(CameraKey camera, bool paused);

    /// Live acquisition of this camera must end before a recording starts.
    bool driverFlag() const;
    void notifyDriverBeforePrepare(bool forRecording);
    void notifyDriverStarted(bool forRecording);
    /// False when the driver refuses. The user is told why, unless `quiet`, for live pictures once.
    bool prepareAcquisition(bool forRecording, bool quiet);
    /// On the acquisition thread: waits in the driver; empty when no frame came or it is skipped.
    Common::FrameHandle nextFrame();
    /// Ends that wait. From any thread. The driver gives no frame until it is prepared again.
    void abortDriverWait();
    /// See `StreamingDevice::isHung`.
    bool isDriverHung() const;
    /// Once the acquisition thread has ended.
    void endAcquisition();

    // Reading a recorded stream, from any thread; false or empty when there is none

    bool frameNumberAtTime(Common::Timestamp time, std::uint64_t* frameNumber, Common::Timestamp* frameTime);
    bool frameTime(std::uint64_t frameNumber, Common::Timestamp* time);
    Common::FrameHandle readFrame(std::uint64_t frameNumber, bool decompress);
    Common::FrameHandle readFrameAtTime(Common::Timestamp time, bool decompress);

signals:
    void sigChanged(Ostrel::CameraHandle camera);
    void sigStatusChanged(Ostrel::Camera::Status status, QString text, bool present, double frameRate);
    void sigStateChanged(Ostrel::CameraState state);
    void sigConversionChanged(Common::Conversion::Sequence conversion);
    /// The user reviews the stream, which is to keep it.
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
