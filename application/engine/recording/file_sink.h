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
/// There is no lock. `start` is called on the main thread or, for a recording in memory, on the `Record`'s
/// thread. `writeFrame` and `stop` are called only on the `Record`'s thread, and `rename` on a background
/// thread after the `Record` was closed. The main thread and the threads of reviews and exports may read at
/// the same time.
class FileSink : public QObject {
    Q_OBJECT

public:
    /// A recording format as the user chose it.
    struct Settings {
        /// The format's label, "None" for none, or "MEMORY".
        QString format = "None";
        QString destination;
        /// Size limit in MB; 0: no limit. Stored, but not used.
        int sizeLimit = 0;
        bool applyConversion = false;
        bool oneFramePerFile = false;

        bool isValid() const { return format != "None" && !destination.isEmpty(); }
        bool operator==(const Settings&) const = default;
    };
    /// The format of recordings that stay in memory.
    static constexpr char memoryFormat[] = "MEMORY";

    /// Opens the format's filter, unless the format is `memoryFormat`. Throws if the filter can't be used or
    /// if there is no destination.
    FileSink(const Settings& settings, Operation operation);
    ~FileSink() override;

    QString format() const;
    const Settings& settings() const;
    bool oneFramePerFile() const;
    bool isNativeFormat() const;
    bool recordsSeveralCameras() const;
    /// Returns "*" followed by the extension, or an empty string without a filter.
    QString fileNamePattern() const;

    // Recording

    /// Converts a test image of each camera as the format needs it. This runs in the background, because
    /// conversions may read files from a sleeping drive. Getting the result throws if a conversion fails.
    /// Call this before `start`, because a recording ends with the first image that can't be converted.
    std::shared_future<void> tryConversions(const CameraDescriptions& cameras) const;
    /// Starts the recording in a new folder, and returns that folder. Throws on failure. Pass `compressors`
    /// only for the native format.
    QString start(const CameraDescriptions& cameras, Common::Timestamp startTime,
                  CameraCompressors compressors = {});
    /// Returns false if the format rejects the frame. Throws if the frame can't be converted.
    /// `CameraFrame::Preroll` frames are written only in the native format; other formats only decode them.
    bool writeFrame(const CameraFrame::Handle& frame);
    /// Closes the files. If one of them can't be completed, the others are still closed before an exception
    /// is thrown.
    void stop();
    /// Skips all further frames, and ends every wait for the user's answer about an existing file, so that
    /// the main thread can join the thread that writes.
    void cancelWriting();
    /// Returns true if no frame was written. In that case, also removes the recording's folder, unless there
    /// is something in it.
    bool removeEmpty();
    /// Renames the recording's folder and all its files. Returns the folder.
    QString rename(const QString& newName);
    QString defaultRecordingName() const;

    // The format's own settings

    bool hasSettings() const;
    /// Returns the filter's own settings widget or a form generated from its settings. It is owned by the
    /// caller.
    QWidget* settingsWidget();
    void configure(QWidget* parent);
    /// Saves the settings if they were shown in a form. Call this before opening the format for a recording,
    /// because not all filters report changes.
    void saveSettings();

    // Reading. Functions that need an open recording return false or null without one.

    virtual bool supportsReview();
    /// Creates another reader for the format, because this one may still be waiting for a drive. Returns null
    /// for a recording in memory.
    boost::shared_ptr<FileSink> createReader() const;
    /// This can be slow if the recording is damaged. Another thread can call `closeReading` to interrupt it.
    virtual bool openForReading(const QString& path);
    virtual bool closeReading();
    virtual bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                                   Common::Timestamp* frameTime);
    virtual bool frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time);
    /// If `frameNumber` is -1, returns the frame after the last one that was read.
    virtual Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber);
    virtual Lumetra::ExportFilter::CameraDataList cameraData();
    virtual bool updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& stream);

    // Event markers, while recording or reading

    virtual bool supportsEventMarkers();
    virtual bool addEventMarker(std::uint64_t time, const QString& text);
    virtual bool removeEventMarker(std::uint64_t time);
    virtual bool removeEventMarkerNamed(const QString& text);
    /// Adds the recording's markers to those already in `markers`.
    virtual bool eventMarkers(Lumetra::ExportFilter::EventMarkers& markers);

signals:
    /// Reports how many frames of the camera are written or held in memory. Emitted on the thread that
    /// writes. For a recording in memory, emitted on the acquisition thread while the `FrameRelay` holds its
    /// lock, so a directly connected slot must not wait for the main thread.
    void sigRecordStatus(Ostrel::CameraKey camera, std::uint64_t frames);
    /// Emitted when the camera's images have changed and can't be written any more, or when they can be
    /// written again. Emitted on the thread that writes.
    void sigCameraOmitted(Ostrel::CameraKey camera, bool isOmitted);

private:
    void openOutputs(const CameraDescriptions& cameras, Common::Timestamp startTime,
                     CameraCompressors compressors);
    bool writeImage(CameraKey camera, const Common::FrameHandle& image);

    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

// Store and load a format in the configuration file.
QDataStream& operator<<(QDataStream& stream, const FileSink::Settings& settings);
QDataStream& operator>>(QDataStream& stream, FileSink::Settings& settings);

} // namespace Ostrel

// The name of this type is stored with every format, so it must not change.
Q_DECLARE_METATYPE(Ostrel::FileSink::Settings)
