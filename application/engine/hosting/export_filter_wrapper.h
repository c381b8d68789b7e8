#pragma once

#include "application/engine/operation.h"
#include "interfaces/export_filter.h"

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include <QObject>
#include <QString>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

namespace Ostrel {

/// An export filter in one use: a recording, a review, an export, or its settings alone.
/// Keeps the filter's settings for that use in the configuration file, and asks the user
/// before an existing file is overwritten.
///
/// Outputs may be written from any thread, each from one at a time; settings belong to the
/// main thread. Must be held by a `Handle`. No lock is held while the filter works.
class ExportFilterWrapper : public QObject, public boost::enable_shared_from_this<ExportFilterWrapper> {
    Q_OBJECT

public:
    using Handle = boost::shared_ptr<ExportFilterWrapper>;

    /// Raises, without a record in the log, when the module can't be used. Settings are read
    /// but never saved for `Operation::None`.
    ExportFilterWrapper(const QString& label, const QString& modulePath, Lumetra::GenericFilter* host,
                        Operation operation);
    ~ExportFilterWrapper() override;

    // The format

    const QString& label() const { return m_label; }
    QString fileExtension() const { return QString::fromLatin1(m_filter->fileExtension()); }
    QString fileNamePattern() const { return '*' + fileExtension(); }
    int capabilities() const { return m_filter->capabilities(); }
    bool needsImageData() const { return m_filter->needsImageData(); }
    bool canCalculateRequiredSpace() const { return m_filter->canCalculateRequiredSpace(); }
    unsigned bytesPerFrame(const Common::DataTypeHandle& dataType) const;

    // Writing: prepare all streams, add an output for each, write, close. What a filter has told of its
    // failure is raised.

    /// What the filter is told of a stream before it writes.
    struct Stream {
        QString name;
        Common::DataTypeHandle dataType;
        Common::Conversion::Sequence conversion;
        /// Empty where frames aren't compressed.
        Common::CompressionInfoHandle compression = {};
        /// Unknown of a recording.
        Lumetra::ExportFilter::FrameSpan span = {};
    };
    /// Their places in the list are the numbers of the outputs.
    bool createInstances(const QString& path, const std::vector<Stream>& streams);
    bool clearInstances();

    /// Without a file for each frame, an existing file is asked about here: false when the user
    /// keeps it. Takes the place of an earlier output of that number.
    bool addInstance(const QString& path, bool oneFilePerFrame, int instance);
    /// Opens the output with its first frame. An empty path stands for the output's own; a file
    /// that exists at any other is asked about. True for frames that the user's answer skips.
    bool writeFrame(const QString& path, const Common::FrameHandle& frame, int instance);
    bool writeTimestamp(const QString& path, std::uint64_t timestamp, int instance);
    /// False when the filter could not finish the output.
    bool closeInstance(int instance);

    /// For the start of an operation.
    void resetOverwriteAnswers();
    /// For its end: skips all further frames, and ends every wait for the user's answer, so that
    /// the main thread may join a thread that is asking.
    void cancelWriting();

    // Reading

    bool supportsReview() const { return m_filter->supportsReview(); }
    bool openForReading(const QString& path);
    bool closeReading();
    // False or empty unless a recording is open.
    bool frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                           std::uint64_t* frameTime);
    bool frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time);
    Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber);
    Lumetra::ExportFilter::CameraDataList cameraData();
    bool updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& camera);

    bool supportsEventMarkers() const { return m_filter->supportsEventMarkers(); }
    bool addEventMarker(std::uint64_t time, const QString& text);
    bool removeEventMarker(std::uint64_t time) { return m_filter->removeEventMarker(time); }
    bool removeEventMarkerNamed(const QString& text) { return m_filter->removeEventMarkerNamed(text); }
    bool eventMarkers(Lumetra::ExportFilter::EventMarkers& markers);

    // Settings

    bool hasSettingsDialog() const { return m_filter->hasSettingsDialog(); }
    QList<QString> settingNames() const { return m_filter->settingNames(); }
    /// The filter's own; belongs to the caller.
    QWidget* createSettingsWidget();
    /// A new form made from the filter's settings, for the caller to place; null when it has none.
    QWidget* settingsForm(bool hideApply);
    /// Lets the user edit the settings; true when they were accepted, else they stay as they were.
    bool configure(QWidget* parent);
    /// What the user has changed in a form: not all filters tell that.
    void saveFormSettings();
    /// For forms, which read and change single settings.
    const Lumetra::ExportFilterHandle& filter() const { return m_filter; }

public slots:
    void saveSettings();

signals:
    /// The user cancelled the operation when asked about a file.
    void sigCancel();

private:
    struct Instance {
        QString path;
        bool oneFilePerFrame = false;
        bool isOpen = false;
    };
    using Write = std::function<bool(const QString& path)>;

    QMap<QString, QVariant> settingValues();
    bool write(const QString& path, const Common::DataTypeHandle& dataType, int instance, const Write& write);
    /// Asks the user when there is a file at the path; waits for the main thread to do so.
    bool mayWriteTo(const QString& path);
    bool askInMainThread(const QString& path);
    std::optional<bool> rememberedAnswer();
    bool isAnswered(const std::optional<bool>& answer);

    const QString m_label;
    const Operation m_operation;
    Lumetra::ExportFilterHandle m_filter;
    bool m_isFormShown = false;
    std::atomic<bool> m_reading = false;

    /// Held by a thread that waits for the user, never by the main thread.
    std::mutex m_askMutex;

    /// Taken after `m_askMutex`; guards what follows.
    std::mutex m_mutex;
    std::condition_variable m_answered;
    std::map<int, std::shared_ptr<Instance>> m_instances;
    bool m_yesToAll = false;
    bool m_noToAll = false;
    bool m_canceled = false;
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::ExportFilterWrapper::Handle)
