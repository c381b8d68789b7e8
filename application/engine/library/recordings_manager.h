#pragma once

#include "application/engine/recording/file_sink.h"
#include "application/engine/recording_info.h"

#include <boost/shared_ptr.hpp>

#include <QObject>
#include <QVector>

#include <chrono>
#include <map>
#include <memory>

namespace Ostrel {

class MemoryFileSink;
class RecordingSearch;

/// Lists all recordings that can be reviewed: those in the review directories and the one in memory. Also
/// opens, renames and deletes them. A recording is listed as soon as it has finished.
///
/// One recording at a time is open, see `OpenRecording`. Callers don't have to check what is running before
/// they open, rename or delete a recording: a running review is stopped first, and while a recording or an
/// export needs the files, the call is rejected with a message.
///
/// Owned by the application. Main thread only, except for the functions that any thread may call.
class RecordingsManager : public QObject {
    Q_OBJECT

public:
    using RecordingMap = std::map<RecordingKey, boost::shared_ptr<RecordingInfo>>;
    /// The numbers are those of `ReviewSettings::directoryTypes`.
    enum DirectoryKind : int { RecordDirectory = 0, ExportDirectory = 1, UserDirectory = 2 };
    struct ReviewDirectory {
        /// Not reused for another directory while the program is running.
        int index = 0;
        QVector<int> kinds;
    };
    /// Review directories by their paths.
    using ReviewDirectories = std::map<QString, ReviewDirectory>;

    RecordingsManager();
    ~RecordingsManager() override;

    /// Call this once all managers exist. Further calls have no effect.
    void connectSignals();
    /// Searches all review directories again. If a drive doesn't respond within `timeout`, its recordings are
    /// listed as soon as it does.
    void loadRecordings(std::chrono::milliseconds timeout = std::chrono::seconds(1));

    // Looking up recordings on any thread

    /// Returns null if there is no such recording.
    boost::shared_ptr<RecordingInfo> recordingInfo(const RecordingKey& key) const;
    boost::shared_ptr<RecordingInfo> activeRecordingInfo() const;
    RecordingKey activeRecordingKey() const;
    bool containsRecording(const RecordingKey& key) const;
    int recordingCount() const;
    QString recordingName(const RecordingKey& key) const;

    // Looking up recordings on the main thread

    const RecordingMap& recordingMap() const;
    RecordingKeySet recordingsInDirectory(int index) const;
    // These return the recording before or after `key` in the order of the keys, or a null string if there is
    // none.
    RecordingKey nextRecording(const RecordingKey& key) const;
    RecordingKey previousRecording(const RecordingKey& key) const;

    // Opening and closing. A running review is stopped first. During a recording or an export, these
    // functions show a message and return false.

    /// Makes this the active recording. If it is the active one already, it is opened again, unless a review
    /// or an export is using it.
    bool openRecording(const RecordingKey& key);
    bool closeActiveRecording();
    /// Asks the user before discarding the recording in memory. Returns false if the user keeps it.
    bool closeMemoryRecording();

    // Changing files. The same rules apply as for opening and closing.

    /// If the name isn't valid, a message is shown.
    bool renameRecording(const RecordingKey& key, const QString& newName);
    /// Returns the question to ask before a single recording is deleted. It contains the path of the file.
    QString deletionQuestion(const RecordingKey& key) const;
    /// Deletes the recordings and shows the progress. The user must have been asked before.
    bool deleteRecordings(const RecordingKeySet& keys);

    /// Other code that changes the files of recordings must use `RecordingSearch::changeFiles`.
    RecordingSearch& search();

    // Adding recordings

    /// Returns the reader for a format. There is only one for each format.
    boost::shared_ptr<FileSink> readerFor(const FileSink::Settings& format);
    /// Returns false if there is already a recording with this key. That one is kept.
    bool addRecording(const RecordingKey& key, const boost::shared_ptr<RecordingInfo>& recording);
    /// Adds a recording that has just finished. `path` is its file, or a folder whose recordings are all
    /// added. They replace others with the same name, unless they are only copies on another drive
    /// (`isCopy`). With `open`, the first one is opened.
    void addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader, bool open,
                      int directoryIndex, bool isCopy = false);
    /// Adds a finished recording once its drive responds, without waiting for it. If there is another
    /// recording with the same name by then, that one is kept. `directory` is the folder that the user has
    /// chosen for recordings or exports. It doesn't have to be a review directory.
    void addWhenDriveResponds(const QString& path, const boost::shared_ptr<FileSink>& reader,
                              const QString& directory);
    /// Adds an exported file in the native format, if it is in a review directory.
    void addExport(const QString& path);
    void addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& recording, Common::Timestamp start,
                            bool open);

    // Event markers of the active recording

    /// Adds an event marker. With `edit`, it gets the name `name`. Otherwise, the user is asked for a name if
    /// the settings say so.
    void addEvent(Common::Timestamp time, bool edit, const QString& name);
    void removeEvent(Common::Timestamp time);
    /// Returns false if there is no event at exactly this time.
    bool eventName(Common::Timestamp time, QString& name) const;

    // Review directories

    ReviewDirectories reviewDirectories() const;
    /// Returns -1 if `path` isn't a review directory.
    int reviewDirectoryIndex(const QString& path) const;
    QString reviewDirectoryPath(int index) const;
    /// Returns the index of the only directory whose recordings are listed, or -1 if all directories are
    /// listed.
    int reviewFilterIndex();
    void setReviewFilter(int index);

signals:
    // The first two signals aren't emitted before the application is initialized.
    void sigRecordingAdded(Ostrel::RecordingKey key);
    void sigRecordingMapChanged();
    void sigRecordingsDeleted(Ostrel::RecordingKeySet keys);
    /// An empty key means that no recording is open any more.
    void sigActiveRecordingChanged(Ostrel::RecordingKey key);
    void sigReviewDirsChanged();
    /// `directory` is the index of the only review directory whose recordings are listed, or -1 for all.
    void sigReviewFilterChanged(int directory);
    void sigNewEvent(QString name, Common::Timestamp time);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
