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

/// The objects by which the program and an export filter talk. Their virtual operations
/// keep the order in which they stand here.
namespace Lumetra {

/// The host as a filter sees it; never deleted by a filter.
class GenericFilter {
public:
    enum Severity : int { Error = 0, Warning = 1, Information = 2 };

    virtual void reportMessage(const int& severity, QString text, QString title) = 0;
    virtual std::uint64_t currentTime() = 0;

protected:
    ~GenericFilter() = default;
};

/// One file format, for one use: it writes recordings and, for some formats, reads them back.
/// Settings and dialogs are called in the GUI thread, writing and reading on any. Times are
/// those of `Common::Timestamp`.
class ExportFilter : public QObject {
    Q_OBJECT

public:
    enum Capability : int {
        MultipleFramesPerFile = 1,
        SingleFramePerFile = 2,
        MultipleCameras = 4,
        /// The frames of one file must have the pixels and the size of its first one.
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

    /// What an export is going to write of one stream; all 0 for a recording.
    struct FrameSpan {
        std::uint64_t firstTime = 0;
        std::uint64_t lastTime = 0;
        std::uint64_t frameCount = 0;
    };
    using EventMarkers = std::map<std::uint64_t, QString>;

    ExportFilter();
    ~ExportFilter() override;

    /// With the dot.
    virtual const char* fileExtension() const = 0;
    virtual int capabilities() = 0;

    /// Opens the output of one stream; the data type is empty when only times are written.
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
    /// Before a recording or an export, with one element for each camera in every list.
    virtual bool createInstances(const QString& path, const std::vector<Common::DataTypeHandle>& dataTypes,
                                 const std::vector<Common::Conversion::Sequence>& conversions,
                                 const std::vector<QString>& cameraNames,
                                 const std::vector<FrameSpan>& spans);
    virtual bool clearInstances();
    virtual bool writeTimestamp(QString path, std::uint64_t timestamp, unsigned instance);
    virtual bool reserved25();
    virtual int reserved26();

    virtual QList<QString> settingNames();
    /// Leaves untouched what doesn't apply; minimum, maximum and default may be null.
    virtual bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                            QVariant* maximum, QVariant* defaultValue);
    virtual bool setSetting(QString name, QVariant value);
    virtual QWidget* createSettingsWidget(QWidget* parent);

    virtual bool supportsReview();
    virtual bool openForReading(QString path);
    virtual bool closeReading();
    /// The last frame at or before the time.
    virtual bool frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                                   std::uint64_t* frameTime);
    virtual bool frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time);
    virtual Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber);
    virtual CameraDataList cameraData();
    virtual bool updateCameraData(CameraDataHandle camera);

    virtual bool supportsEventMarkers();
    virtual bool addEventMarker(const std::uint64_t& time, QString text);
    virtual bool removeEventMarker(const std::uint64_t& time);
    virtual bool removeEventMarkerNamed(QString text);
    virtual bool eventMarkers(EventMarkers& markers);

    /// Whether `setCameraData` is to be called before `createInstances`.
    virtual bool wantsCameraData();
    /// One element for each stream; an element is empty where frames aren't compressed.
    virtual bool setCameraData(boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> compressions);
    /// False when the format stores the times of frames alone.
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

/// The one export of a module, `qvOpenExportFilter`. The settings are what `saveSettings`
/// wrote earlier, or nothing.
using OpenExportFilter = ExportFilterHandle (*)(GenericFilter* host, QByteArray settings);

} // namespace Lumetra
