#pragma once

#include "application/engine/cameras/camera_frame.h"
#include "application/engine/cameras/recorded_camera.h"
#include "application/engine/operation.h"

#include <QDataStream>
#include <QObject>
#include <QVector>

#include <future>
#include <memory>

namespace Ostrel {

/// One use of a recording format. A `FileSink` either names and writes the files of one recording, or reads
/// recorded files. While writing, each camera has a `RecordedStream` that prepares its frames for the format.
///
/// A `Record` owns the sink that it writes to. The `RecordingsManager` keeps those that read recordings, and
/// `RecordFormats` keeps one of each chosen format for its settings.
///
/// There is no lock. `writeFrame` is called only on the `Record`'s thread, and never at the same time as
/// `start`, `stop` or `rename`. The main thread and the threads of reviews and exports may read at the same
/// time.
class FileSink : public QObject {
    Q_OBJECT

public:
    /// A recording format as the user chose it.
    struct Settings {
        /// The format's label, "None" for none, or "MEMORY".
        QString format = "None";
        QString destination;
        /// In MB; 0: none. Stored only.
        int sizeLimit = 0;
        bool applyConversion = false;
        bool oneFramePerFile = false;

        bool isValid() const { return format != "None" && !destination.isEmpty(); }
        bool operator==(const Settings&) const = default;
    };
    /// The format of recordings that stay in memory.
    static constexpr char memoryFormat[] = "MEMORY";

    /// Opens the format's filter, unless the format is `memoryFormat`. Raises when it can't be
    /// used or there is no destination.
    FileSink(const Settings& settings, Operation operation);
    ~FileSink() override;

    QString format() const;
    const Settings& settings() const;
    bool oneFramePerFile() const;
    bool isNativeFormat() const;
    bool recordsSeveralCameras() const;
    /// "*" and the extension; empty without a filter.
    QString fileNamePattern() const;

    // Recording

    /// Converts a test image of each camera as the format needs it. This runs in the background, because
    /// conversions may read files from a sleeping drive. Getting the result throws if a conversion fails.
    /// Call this before `start`, because a recording ends with the first image that can't be converted.
    std::shared_future<void> tryConversions(const CameraDescriptions& cameras) const;
    /// Begins the recording in a folder of its own, which it returns. Raises when it can't. Only the
    /// native format compresses.
    QString start(const CameraDescriptions& cameras, Common::Timestamp startTime,
                  CameraCompressors compressors = {});
    /// Returns false if the format rejects the frame; raises if it can't be converted. `CameraFrame::Preroll`
    /// frames are written only in the native format; other formats only decode them.
    bool writeFrame(const CameraFrame::Handle& frame);
    /// Closes the files. Raises when one of them can't be completed, after closing the others.
    void stop();
    /// Ends every wait for the user's answer about an existing file, and skips all further
    /// frames, so that the main thread may join the thread that writes.
    void cancelWriting();
    /// True when no frame came. Then the recording's folder goes, unless something lies in it.
    bool removeEmpty();
    /// Gives the recording's folder, and all its files, another name. Returns the folder.
    QString rename(const QString& newName);
    QString defaultRecordingName() const;

    // The format's own settings

    bool hasSettings() const;
    /// The filter's widget, or the form generated from its settings; belongs to the caller.
    QWidget* settingsWidget();
    void configure(QWidget* parent);
    /// For the next one of this format: not all filters tell that theirs have changed.
    void saveSettings();

    // Reading; false or empty unless a recording is open

    virtual bool supportsReview();
    /// One more reader of the format, as this one may be waiting for a drive. None of what lies in memory.
    boost::shared_ptr<FileSink> createReader() const;
    /// May take its time with a damaged recording. `closeReading` ends that from another thread.
    virtual bool openForReading(const QString& path);
    virtual bool closeReading();
    virtual bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                                   Common::Timestamp* frameTime);
    virtual bool frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time);
    /// Number -1 stands for the frame after the one read last.
    virtual Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber);
    virtual Lumetra::ExportFilter::CameraDataList cameraData();
    virtual bool updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& stream);

    // Event markers, while recording or reading

    virtual bool supportsEventMarkers();
    virtual bool addEventMarker(std::uint64_t time, const QString& text);
    virtual bool removeEventMarker(std::uint64_t time);
    virtual bool removeEventMarkerNamed(const QString& text);
    /// Adds them to those that are in the map already.
    virtual bool eventMarkers(Lumetra::ExportFilter::EventMarkers& markers);

signals:
    /// Reports how many frames of the camera are written or held in memory. Emitted on the thread that
    /// writes. For a recording in memory, emitted on the acquisition thread while the `FrameRelay` holds its
    /// lock, so a directly connected slot must not wait for the main thread.
    void sigRecordStatus(Ostrel::CameraKey camera, std::uint64_t frames);
    /// The camera's images don't fit what is being written any more, or fit again. Emitted on the thread
    /// that writes.
    void sigCameraOmitted(Ostrel::CameraKey camera, bool isOmitted);

private:
    void openOutputs(const CameraDescriptions& cameras, Common::Timestamp startTime,
                     CameraCompressors compressors);
    bool writeImage(CameraKey camera, const Common::FrameHandle& image);

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

// How the configuration file stores a format.
QDataStream& operator<<(QDataStream& stream, const FileSink::Settings& settings);
QDataStream& operator>>(QDataStream& stream, FileSink::Settings& settings);

} // namespace Ostrel

// The name is stored with every format.
Q_DECLARE_METATYPE(Ostrel::FileSink::Settings)
