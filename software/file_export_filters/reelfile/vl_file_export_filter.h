#pragma once

#include "interfaces/export_filter.h"
#include "software/file_export_filters/reelfile/whole_vl_file_reader.h"
#include "software/file_export_filters/reelfile/whole_vl_file_writer.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

/// The native recording format: one file for all cameras of a recording, which can also be reviewed. The
/// bytes of the file are described in file_layout.h.
///
/// An object of this class either writes one recording or reads one. Each call keeps the writer or reader
/// alive that it uses.
class VL_FileExportFilter : public Lumetra::ExportFilter {
public:
    VL_FileExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings);
    ~VL_FileExportFilter() override;

    const char* fileExtension() const override { return ".vl"; }
    int capabilities() override { return MultipleFramesPerFile | MultipleCameras | OneSizePerFile; }
    unsigned bytesPerFrame(Common::DataTypeHandle dataType) override;
    bool reserved25() override { return true; }

    bool wantsCameraData() override { return true; }
    bool setCameraData(boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> compressions) override;
    bool createInstances(const QString& path, const std::vector<Common::DataTypeHandle>& dataTypes,
                         const std::vector<Common::Conversion::Sequence>& conversions,
                         const std::vector<QString>& cameraNames,
                         const std::vector<FrameSpan>& spans) override;
    bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle dataType,
                      int instance) override;
    bool writeFrame(QString path, Common::FrameHandle frame, unsigned instance) override;
    bool closeInstance(int) override { return true; }
    bool clearInstances() override;

    bool supportsReview() override { return true; }
    bool openForReading(QString path) override;
    bool closeReading() override;
    bool frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                           std::uint64_t* frameTime) override;
    bool frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time) override;
    Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber) override;
    CameraDataList cameraData() override;
    bool updateCameraData(CameraDataHandle camera) override;

    bool supportsEventMarkers() override { return true; }
    bool addEventMarker(const std::uint64_t& time, QString text) override;
    bool removeEventMarker(const std::uint64_t& time) override;
    bool removeEventMarkerNamed(QString text) override;
    bool eventMarkers(EventMarkers& markers) override;

    void saveSettings(QByteArray* block) override;
    bool hasSettingsDialog() override { return true; }
    bool showSettingsDialog(QWidget* parent) override;
    QList<QString> settingNames() override;
    bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                    QVariant* maximum, QVariant* defaultValue) override;
    bool setSetting(QString name, QVariant value) override;

private:
    std::vector<RecordingStructure::Stream>
    describeStreams(const std::vector<Common::DataTypeHandle>& dataTypes,
                    const std::vector<Common::Conversion::Sequence>& conversions,
                    const std::vector<QString>& cameraNames);
    std::shared_ptr<WholeVLFileWriter> writer() const;
    std::shared_ptr<WholeVLFileReader> reader() const;
    bool changeMarkers(const std::function<bool(::EventMarkers&)>& change);
    /// Runs a step. If it throws, reports the error and returns false.
    bool attempt(const std::function<void()>& step);
    /// Does nothing if the text is empty.
    void report(Lumetra::GenericFilter::Severity severity, const std::string& text);

    Lumetra::GenericFilter* const m_host;
    std::atomic<int> m_cacheSize;
    std::atomic<int> m_writeSize;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    std::shared_ptr<WholeVLFileWriter> m_writer;
    std::shared_ptr<WholeVLFileReader> m_reader;
    /// The reader for the recording being opened, which can take a while.
    std::shared_ptr<WholeVLFileReader> m_openingReader;
    boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> m_compressions;
};
