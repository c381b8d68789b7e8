#pragma once

#include "common/data/conversion_step.h"
#include "common/data/frame.h"
#include "interfaces/streaming_device_info.h"

#include <boost/shared_ptr.hpp>

#include <QByteArray>
#include <QList>
#include <QObject>
#include <QString>
#include <QStringList>
#include <QVariant>

#include <array>
#include <cstdint>
#include <map>
#include <vector>

class QWidget;

namespace Common {

/// The compression filter with which a stream was recorded.
struct CompressionInfo {
    QString module;
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
};
using CompressionInfoHandle = boost::shared_ptr<CompressionInfo>;

} // namespace Common

/// The classes through which the program and its export filters communicate. Never change the order of their
/// virtual functions, because compiled modules depend on it.
namespace Lumetra {

/// The host of an export filter. Filters must not delete it. Thread-safe.
class GenericFilter {
public:
    enum Severity : int { Error = 0, Warning = 1, Information = 2 };

    virtual void reportMessage(const int& severity, QString text, QString title) = 0;
    virtual std::uint64_t currentTime() = 0;

protected:
    ~GenericFilter() = default;
};

/// A file format that was opened for one purpose: to write a recording or an export, to read a recording, or
/// only to edit its settings. Not all formats can read recordings. All times are in the ticks of
/// `Common::Timestamp`.
///
/// Settings and dialogs are used only on the GUI thread. Reading and writing can happen on any thread, and on
/// several threads at the same time, but only one thread at a time writes to the same instance.
class ExportFilter : public QObject {
    Q_OBJECT

public:
    enum Capability : int {
        MultipleFramesPerFile = 1,
        SingleFramePerFile = 2,
        MultipleCameras = 4,
        /// All frames in a file must have the same size and pixel format as the first one.
        OneSizePerFile = 8,
    };

    /// One stream of a recording.
    struct CameraData {
        std::int32_t stream = 0;
        QString name;
        std::uint64_t frameCount = 0;
        Common::Timestamp firstTime;
        Common::Timestamp lastTime;
        Common::Conversion::Sequence conversion;
        Common::CompressionInfoHandle compression;
        Common::DataTypeHandle dataType;
        double frameRate = 0;
    };
    using CameraDataHandle = boost::shared_ptr<CameraData>;
    using CameraDataList = boost::shared_ptr<std::vector<CameraDataHandle>>;

    /// The frames of the recorded stream that is exported. The export may contain only a part of them. For a
    /// recording, all fields are 0.
    struct FrameSpan {
        std::uint64_t firstTime = 0;
        std::uint64_t lastTime = 0;
        std::uint64_t frameCount = 0;
    };
    using EventMarkers = std::map<std::uint64_t, QString>;

    ExportFilter();
    ~ExportFilter() override;

    /// Returns the extension of the file names, including the dot.
    virtual const char* fileExtension() const = 0;
    virtual int capabilities() = 0;

    /// Opens the output of a stream. `dataType` is null if only times are written.
    virtual bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle dataType,
                              int instance) = 0;
    virtual bool writeFrame(QString path, Common::FrameHandle frame, unsigned instance) = 0;
    virtual bool closeInstance(int instance) = 0;

    virtual void saveSettings(QByteArray* blob) = 0;
    virtual void reserved17();
    virtual bool hasSettingsDialog();
    virtual bool showSettingsDialog(QWidget* parent);

    virtual bool canCalculateRequiredSpace();
    virtual unsigned bytesPerFrame(Common::DataTypeHandle dataType);
    /// Called before a recording or an export. Each list has one element per camera.
    virtual bool createInstances(const QString& path, const std::vector<Common::DataTypeHandle>& dataTypes,
                                 const std::vector<Common::Conversion::Sequence>& conversions,
                                 const std::vector<QString>& cameraNames,
                                 const std::vector<FrameSpan>& spans);
    virtual bool clearInstances();
    virtual bool writeTimestamp(QString path, std::uint64_t timestamp, unsigned instance);
    virtual bool reserved25();
    virtual int reserved26();

    virtual QList<QString> settingNames();
    /// Reads a setting and its properties. Returns false if there is no such setting. The caller passes empty
    /// objects, and properties that the setting doesn't have stay empty. `minimum`, `maximum` and
    /// `defaultValue` can be null.
    virtual bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                            QVariant* maximum, QVariant* defaultValue);
    virtual bool setSetting(QString name, QVariant value);
    virtual QWidget* createSettingsWidget(QWidget* parent);

    virtual bool supportsReview();
    virtual bool openForReading(QString path);
    /// Another thread may call this while `openForReading` is running, to interrupt it.
    virtual bool closeReading();
    /// Finds the last frame at or before `time`. If all frames are later, finds the first one.
    virtual bool frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                                   std::uint64_t* frameTime);
    virtual bool frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time);
    /// If all bits of `frameNumber` are set, returns the frame after the last one that was read. Returns null
    /// if there is no such frame.
    virtual Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber);
    virtual CameraDataList cameraData();
    virtual bool updateCameraData(CameraDataHandle camera);

    virtual bool supportsEventMarkers();
    virtual bool addEventMarker(const std::uint64_t& time, QString text);
    virtual bool removeEventMarker(const std::uint64_t& time);
    virtual bool removeEventMarkerNamed(QString text);
    virtual bool eventMarkers(EventMarkers& markers);

    /// Returns true if the host should call `setCameraData` before `createInstances`.
    virtual bool wantsCameraData();
    /// `compressions` has one element for each stream. The element is null if the stream's frames aren't
    /// compressed by a compression filter.
    virtual bool setCameraData(boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> compressions);
    /// Returns false if the format stores only the times of the frames.
    virtual bool needsImageData();

    virtual bool reserved47();
    virtual void* reserved48();
    virtual void reserved49();
    virtual void reserved50(bool);
    virtual bool reserved51(boost::shared_ptr<void>);

signals:
    void sigSettingsChanged();
};
using ExportFilterHandle = boost::shared_ptr<ExportFilter>;

/// The only function that a module must export, under the name `qvOpenExportFilter`. `settings` is the data
/// that `saveSettings` stored earlier, or empty.
using OpenExportFilter = ExportFilterHandle (*)(GenericFilter* host, QByteArray settings);

} // namespace Lumetra
