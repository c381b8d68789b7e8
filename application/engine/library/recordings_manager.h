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
        /// Never given to another one while the program runs.
        int index = 0;
        QVector<int> kinds;
    };
    /// By path.
    using ReviewDirectories = std::map<QString, ReviewDirectory>;

    RecordingsManager();
    ~RecordingsManager() override;

    /// Once all managers are there; further calls change nothing.
    void connectSignals();
    /// Searches all review directories anew. What a drive hasn't told by then is listed when it does.
    void loadRecordings(std::chrono::milliseconds timeout = std::chrono::seconds(1));

    // Who is there: from any thread

    /// Empty when there is none.
    boost::shared_ptr<RecordingInfo> recordingInfo(const RecordingKey& key) const;
    boost::shared_ptr<RecordingInfo> activeRecordingInfo() const;
    RecordingKey activeRecordingKey() const;
    bool containsRecording(const RecordingKey& key) const;
    int recordingCount() const;
    QString recordingName(const RecordingKey& key) const;

    // Who is there: in the main thread

    const RecordingMap& recordingMap() const;
    RecordingKeySet recordingsInDirectory(int index) const;
    // In the order of the keys; a null string beyond the last one.
    RecordingKey nextRecording(const RecordingKey& key) const;
    RecordingKey previousRecording(const RecordingKey& key) const;

    // Opening and closing. A running review is stopped first. During a recording or an export, these
    // functions show a message and return false.

    /// Makes it the active one, anew if it is that already, unless something runs.
    bool openRecording(const RecordingKey& key);
    bool closeActiveRecording();
    /// Asks before it drops the recording in memory; false when the user keeps it.
    bool closeMemoryRecording();

    // What is on the disk: as above

    /// A name that can't be is told to the user.
    bool renameRecording(const RecordingKey& key, const QString& newName);
    /// For one recording. It tells which file goes.
    QString deletionQuestion(const RecordingKey& key) const;
    /// Shows how far it is. The user was asked.
    bool deleteRecordings(const RecordingKeySet& keys);

    /// Whoever else changes recordings' files does so through it.
    RecordingSearch& search();

    // New ones

    /// The one reader of a format.
    boost::shared_ptr<FileSink> readerFor(const FileSink::Settings& format);
    /// The first one of a name keeps it: false when there is one already.
    bool addRecording(const RecordingKey& key, const boost::shared_ptr<RecordingInfo>& recording);
    /// What was just recorded, a file or all of a folder, takes the place of others of its name. A copy of it
    /// on another drive doesn't.
    void addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader, bool open,
                      int directoryIndex, bool isCopy = false);
    /// The same for one that nobody waits for: it is listed when its drive tells of it, unless its name is
    /// taken. The directory is the one that it was recorded to.
    void addWhenDriveResponds(const QString& path, const boost::shared_ptr<FileSink>& reader,
                              const QString& directory);
    /// A file in the native format; only in a review directory.
    void addExport(const QString& path);
    void addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& recording, Common::Timestamp start,
                            bool open);

    // Event markers of the active recording

    /// Asks for a name, if the user wants names; one that is edited has it already.
    void addEvent(Common::Timestamp time, bool edit, const QString& name);
    void removeEvent(Common::Timestamp time);
    /// False when there is none at exactly that time.
    bool eventName(Common::Timestamp time, QString& name) const;

    // Review directories

    ReviewDirectories reviewDirectories() const;
    /// -1: it is none.
    int reviewDirectoryIndex(const QString& path) const;
    QString reviewDirectoryPath(int index) const;
    /// The one whose recordings alone are listed; -1: all.
    int reviewFilterIndex();
    void setReviewFilter(int index);

signals:
    // The first two not before the application is initialised.
    void sigRecordingAdded(Ostrel::RecordingKey key);
    void sigRecordingMapChanged();
    void sigRecordingsDeleted(Ostrel::RecordingKeySet keys);
    /// Empty: no recording is open any more.
    void sigActiveRecordingChanged(Ostrel::RecordingKey key);
    void sigReviewDirsChanged();
    /// -1: all.
    void sigReviewFilterChanged(int directory);
    void sigNewEvent(QString name, Common::Timestamp time);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
