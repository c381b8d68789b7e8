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

/// Uses an export filter for one purpose: a recording, a review, an export, or only its settings. Stores the
/// filter's settings for this purpose in the configuration file, and asks the user before overwriting an
/// existing file.
///
/// Any thread may write, but only one thread at a time may write to the same output. Settings are for the
/// main thread only. No lock is held during calls to the filter. Must be held by a `Handle`.
class ExportFilterWrapper : public QObject, public boost::enable_shared_from_this<ExportFilterWrapper> {
    Q_OBJECT

public:
    using Handle = boost::shared_ptr<ExportFilterWrapper>;

    /// Throws if the module can't be used, but doesn't write the error to the log. For `Operation::None`,
    /// settings are loaded but never saved.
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

    // Writing: call `createInstances` for all streams, then `addInstance` for each of them. Then write, and
    // close the outputs. If a filter reports why it failed, its message is thrown as an exception.

    /// Describes a stream to the filter before anything is written.
    struct Stream {
        QString name;
        Common::DataTypeHandle dataType;
        Common::Conversion::Sequence conversion;
        /// Null if the frames aren't compressed.
        Common::CompressionInfoHandle compression = {};
        /// All 0 for a recording, because its frames aren't known yet.
        Lumetra::ExportFilter::FrameSpan span = {};
    };
    /// The index of a stream in the list is the number of its output.
    bool createInstances(const QString& path, const std::vector<Stream>& streams);
    bool clearInstances();

    /// Adds an output, which replaces an earlier one with the same number. Unless there is one file per
    /// frame, the user is asked before an existing file is overwritten. Returns false if the user keeps that
    /// file.
    bool addInstance(const QString& path, bool oneFilePerFrame, int instance);
    /// Writes a frame, and opens the output if this is its first frame. If `path` is empty, the output's own
    /// path is used. Otherwise, the user is asked before an existing file is overwritten. Returns true also
    /// for frames that are skipped because of the user's answer.
    bool writeFrame(const QString& path, const Common::FrameHandle& frame, int instance);
    bool writeTimestamp(const QString& path, std::uint64_t timestamp, int instance);
    /// Returns false if the filter couldn't complete the output.
    bool closeInstance(int instance);

    /// Forgets the user's answers about existing files, and allows writing again after `cancelWriting`. Call
    /// this at the start of an operation.
    void resetOverwriteAnswers();
    /// Skips all further frames, and ends every wait for the user's answer. Call this at the end of an
    /// operation, so that the main thread can join a thread that is waiting for an answer.
    void cancelWriting();

    // Reading

    bool supportsReview() const { return m_filter->supportsReview(); }
    bool openForReading(const QString& path);
    bool closeReading();
    // These functions return false or null unless a recording is open.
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
    /// Returns the filter's own settings widget, which is owned by the caller.
    QWidget* createSettingsWidget();
    /// Returns a new form generated from the filter's settings, for the caller to add to a window, or null if
    /// the filter has no settings.
    QWidget* settingsForm(bool hideApply);
    /// Lets the user edit the settings. Returns true if the user accepts them; otherwise they don't change.
    bool configure(QWidget* parent);
    /// Saves the settings if a form was shown. This is needed because not all filters report the changes that
    /// the user makes in a form.
    void saveFormSettings();
    /// For forms, which read and change single settings.
    const Lumetra::ExportFilterHandle& filter() const { return m_filter; }

public slots:
    void saveSettings();

signals:
    /// The user canceled the operation when asked about a file.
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
    /// Returns true if there is no file at `path` or the user agrees to overwrite it. The main thread asks
    /// the user, and other threads wait for the answer.
    bool mayWriteTo(const QString& path);
    bool askInMainThread(const QString& path);
    std::optional<bool> rememberedAnswer();
    bool isAnswered(const std::optional<bool>& answer);

    const QString m_label;
    const Operation m_operation;
    Lumetra::ExportFilterHandle m_filter;
    bool m_isFormShown = false;
    std::atomic<bool> m_reading = false;

    /// Locked by a thread that is waiting for the user's answer, but never by the main thread.
    std::mutex m_askMutex;

    /// Locked after `m_askMutex`. Protects the following fields.
    std::mutex m_mutex;
    std::condition_variable m_answered;
    std::map<int, std::shared_ptr<Instance>> m_instances;
    bool m_yesToAll = false;
    bool m_noToAll = false;
    bool m_canceled = false;
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::ExportFilterWrapper::Handle)
