/*
 * Keeps the list of reviewable recordings and controls which one of them is open. Entries come
 * from background searches of the review directories, whose results `listFound` merges into the
 * map, and from recordings or exports that have just finished. The map and the active key are
 * shared with other threads. After construction they are written on the main thread with the mutex
 * locked, so main-thread code may read them without it. Functions that open, close, rename or
 * delete first ask `isFree` or `mayChange` whether the files are in use. Changes to files go
 * through `RecordingSearch::changeFiles` and then correct the list, and signals are emitted after
 * the lock has been released.
 */
#include "application/engine/library/recordings_manager.h"

#include "application/engine/configuration_file.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/open_recording.h"
#include "application/engine/library/recording_files.h"
#include "application/engine/library/recording_search.h"
#include "application/engine/library/review_folders.h"
#include "application/engine/name_check.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/memory_file_sink.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QDir>
#include <QScopedValueRollback>

#include <mutex>

namespace Ostrel {

namespace {

/// How long to wait for search results after the settings have changed. Later results are listed when they
/// arrive.
constexpr std::chrono::milliseconds searchTimeout(300);

} // namespace

// Members are destroyed in reverse order. `searches`, whose callback uses the list, the active key
// and the folders, must stay below them so that it is destroyed first.
struct RecordingsManager::Impl {
    explicit Impl(RecordingsManager& owner) : manager(owner) {}

    RecordingsManager& manager;

    // Mutable because the const lookup functions lock it too. A thread can't lock it twice, so no
    // signal may be emitted and no lookup function called while it is held.
    mutable std::mutex mutex;
    // Changed only on the main thread and with `mutex` locked
    RecordingMap recordings;
    // Empty if no recording is active. After the start it comes from the configuration and may
    // name a recording that isn't listed yet or no longer exists.
    RecordingKey activeKey;

    // Main thread only

    OpenRecording openRecording;
    /// True while a recording is being opened. If this takes long, events are processed.
    bool isOpening = false;
    /// Null if the format's module is missing. No recordings are found in that case.
    boost::shared_ptr<FileSink> nativeReader;
    // Filled on demand by `readerFor`; the keys are format names.
    std::map<QString, boost::shared_ptr<FileSink>> otherReaders;
    ReviewFolders folders;
    // `activeKey` is read when late results arrive, not when the callback is created. Whatever is
    // active at that moment keeps its entry.
    RecordingSearch searches{[this](const auto& late) { listFound(late, activeKey); }};
    /// Path of the only review directory whose recordings are listed; empty: all are listed.
    QString filter;
    bool isConnected = false;

    void restore();
    void save();

    // Has no side effects apart from the message. `mayChange` also stops a running review.
    bool isFree(const QString& whatChanges, MessageTopic topic = 0) const;
    void endReview() const;
    bool mayChange(const QString& whatChanges, MessageTopic topic = 0) const;
    bool isNeeded() const;
    bool isRecording() const;
    bool insert(const RecordingKey& key, const boost::shared_ptr<RecordingInfo>& recording);
    // Only takes the entry out of the map. The caller must deal with the active key and the
    // signals; `remove` does both.
    void erase(const RecordingKey& key);
    template <typename Condition>
    void eraseIf(const Condition& condition);
    void remove(const RecordingKey& key);
    /// Runs `change`, which changes the files of a recording. Its argument is the review directory that
    /// contains them.
    template <typename Change>
    auto changeFiles(const QString& what, const RecordingInfo& recording, Change change) {
        // Changes and searches are matched by this directory, so it has to be the review directory
        // and not the folder of the single file.
        const QString directory = folders.pathAround(recording.path);
        // The lambda holds copies because the change may still run after the user has canceled,
        // when this function has long returned.
        return searches.changeFiles(what + " \"" + recording.name + '"', directory,
                                    [change, directory] { return change(directory); });
    }

    void search(const QString& directory);
    void listFound(const RecordingSearch::Results& results, const RecordingKey& kept);
    void removeRecordingsOf(int directory);
    void onSettingsChanged();

    bool dropMemoryRecording();
    void close();
    void activate(const RecordingKey& key);
};

// Restores the stored state and prepares the reader and the folders, but lists nothing.
// `loadRecordings` must be called for that, and `connectSignals` before changes of the settings
// have an effect.
RecordingsManager::RecordingsManager() : m_impl(new Impl(*this)) {
    m_impl->restore();
    FileSink::Settings format;
    format.format = ExportFilterManager::nativeFormatName();
    format.destination = Application::directory(Application::Docs);
    try {
        // If this throws, the pointer stays null and the manager still works, but `search` then
        // does nothing.
        m_impl->nativeReader = boost::make_shared<FileSink>(format, Operation::Review);
    } catch (...) {
        // The error was already logged.
    }
    // The returned changes are ignored, because `loadRecordings` searches all folders anyway.
    m_impl->folders.update(theApplication->settings());
}

// Defined here because `std::unique_ptr` needs the complete type `Impl` to delete it, and the
// header only declares it.
RecordingsManager::~RecordingsManager() = default;

void RecordingsManager::connectSignals() {
    // `std::exchange` sets the flag and returns its old value, so a second call ends here.
    // Connecting twice would run each slot twice per signal.
    if (std::exchange(m_impl->isConnected, true))
        return;
    const Application* application = theApplication.get();
    // Recordings that were added before the initialization were listed without a signal. Once the
    // application is initialized, a change of state makes the views catch up.
    connect(application, &Application::sigStateChanged, this, [this] {
        if (theApplication->isInitialized())
            emit sigRecordingMapChanged();
    });
    connect(application, &Application::sigSettingsChanged, this, [this] { m_impl->onSettingsChanged(); });
    // The active key may have been restored from the last session without its recording being
    // open. It is opened here, when the user enters the review perspective. If it isn't listed,
    // `openRecording` returns false and changes nothing.
    connect(application, &Application::sigPerspectiveChanged, this, [this] {
        if (theApplication->isReviewPerspective())
            openRecording(activeRecordingKey());
    });
}

// Stored state

void RecordingsManager::Impl::restore() {
    // Needs no lock, because only the constructor calls this, before another thread can know the
    // object.
    const ConfigurationFile file("RecordingsManager");
    activeKey = file.value("ActiveRecording").toString();
    filter = file.value("ReviewFilter").toString();
}

// Writes both values each time, so `restore` must have run before the first call. Otherwise the
// value that hasn't changed would be overwritten with an empty one.
void RecordingsManager::Impl::save() {
    ConfigurationFile file("RecordingsManager");
    file.setValue("ActiveRecording", activeKey);
    file.setValue("ReviewFilter", filter);
}

// The list of recordings

bool RecordingsManager::Impl::insert(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    // `emplace` leaves an existing entry alone and returns false in `second`. So the first
    // recording with a name wins, and to replace one, it must be removed before.
    const std::lock_guard lock(mutex);
    return recordings.emplace(key, recording).second;
}

void RecordingsManager::Impl::erase(const RecordingKey& key) {
    const std::lock_guard lock(mutex);
    recordings.erase(key);
}

// The condition is called with the mutex locked. It must not use `recordingInfo`,
// `containsRecording` or other functions that lock it, or the thread would block itself.
template <typename Condition>
void RecordingsManager::Impl::eraseIf(const Condition& condition) {
    const std::lock_guard lock(mutex);
    std::erase_if(recordings, [&](const auto& entry) { return condition(entry.first, *entry.second); });
}

// `insert` has released the mutex when the signal is emitted, so slots can look up the new
// recording at once.
bool RecordingsManager::addRecording(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    const bool isNew = m_impl->insert(key, recording);
    if (isNew && theApplication->isInitialized())
        emit sigRecordingAdded(key);
    return isNew;
}

// Returns a shared pointer, so the recording stays alive for the caller even if the main thread
// removes it from the list right afterwards.
boost::shared_ptr<RecordingInfo> RecordingsManager::recordingInfo(const RecordingKey& key) const {
    const std::lock_guard lock(m_impl->mutex);
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() ? nullptr : found->second;
}

// Locks twice, once for the key and once for the recording. On another thread, the active
// recording may change in between; the result is then the previous one, or null if that has been
// removed.
boost::shared_ptr<RecordingInfo> RecordingsManager::activeRecordingInfo() const {
    return recordingInfo(activeRecordingKey());
}

RecordingKey RecordingsManager::activeRecordingKey() const {
    const std::lock_guard lock(m_impl->mutex);
    return m_impl->activeKey;
}

bool RecordingsManager::containsRecording(const RecordingKey& key) const {
    return recordingInfo(key) != nullptr;
}

int RecordingsManager::recordingCount() const {
    const std::lock_guard lock(m_impl->mutex);
    return int(m_impl->recordings.size());
}

// An unlisted key still gives a text that can be shown: for the key `a` it is "[Recording Key:
// a]".
QString RecordingsManager::recordingName(const RecordingKey& key) const {
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    return recording ? recording->name : "[Recording Key: " + key + "]";
}

// Hands out the map itself without locking, hence main thread only. Don't hold iterators across
// calls that may remove recordings or process events.
const RecordingsManager::RecordingMap& RecordingsManager::recordingMap() const {
    return m_impl->recordings;
}

// Collects the keys in a new set, so the caller can erase recordings while going through it, as
// `removeRecordingsOf` does.
RecordingKeySet RecordingsManager::recordingsInDirectory(int index) const {
    RecordingKeySet keys;
    for (const auto& [key, recording] : m_impl->recordings)
        if (recording->directoryIndex == index)
            keys.insert(key);
    return keys;
}

// With the keys a, b and c, the result is c for b, and a null key for c. An unlisted key also
// gives a null key, even if it would sort between two others.
RecordingKey RecordingsManager::nextRecording(const RecordingKey& key) const {
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() || std::next(found) == m_impl->recordings.end()
               ? RecordingKey()
               : std::next(found)->first;
}

// The check for `begin` is needed because there is nothing valid before the first entry.
RecordingKey RecordingsManager::previousRecording(const RecordingKey& key) const {
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() || found == m_impl->recordings.begin() ? RecordingKey()
                                                                                    : std::prev(found)->first;
}

// Readers are shared by format name alone. If there is one already, the other settings in `format`
// are ignored.
boost::shared_ptr<FileSink> RecordingsManager::readerFor(const FileSink::Settings& format) {
    if (m_impl->nativeReader && m_impl->nativeReader->format() == format.format)
        return m_impl->nativeReader;
    // Inserts a null pointer for a new format. If creating the reader throws, the null stays, and
    // the next call tries again.
    auto& reader = m_impl->otherReaders[format.format];
    if (!reader)
        reader = boost::make_shared<FileSink>(format, Operation::Review);
    return reader;
}

// Searching

void RecordingsManager::loadRecordings(std::chrono::milliseconds timeout) {
    // Order matters here: entries without a directory are dropped first, then the search results
    // are merged, and only then is it decided what happens to the active recording.
    theApplication->showSplashMessage("Loading recordings", 0);
    const RecordingKey active = activeRecordingKey();
    // Kept to detect below whether the search has replaced the entry of the active recording by a
    // new object.
    const auto previous = activeRecordingInfo();
    // Keep the open recording in the list if a review or an export is using it. Also keep it while cameras
    // are being recorded, because no recording can be opened then.
    const bool isBusy = m_impl->isNeeded() || m_impl->isRecording();
    // If nothing is using the open recording, no key is kept, so that its entry can be renewed
    // like the others.
    const RecordingKey kept = isBusy && m_impl->openRecording.isOpen() ? active : RecordingKey();
    // Remove the recordings outside the review directories. They were only listed because they had just been
    // recorded.
    m_impl->eraseIf([&](const RecordingKey& key, const RecordingInfo& recording) {
        return key != kept && key != MEMORY_RECORDING_KEY &&
               reviewDirectoryPath(recording.directoryIndex).isEmpty();
    });
    // Searches of all folders are started before waiting for any, so the timeout applies to all of
    // them together and not to each one.
    for (const auto& [path, folder] : m_impl->folders.all())
        m_impl->search(path);
    m_impl->listFound(m_impl->searches.found(timeout), kept);
    // The active key must not name an unlisted recording, so it is cleared if the search didn't
    // find it. The pointers are compared rather than the keys: a new object under the same name
    // means that the file was searched again, so it is opened again from the new entry.
    if (!containsRecording(active))
        closeActiveRecording();
    else if (!isBusy && activeRecordingInfo() != previous)
        openRecording(active);
}

// Without a usable reader no search is started. There is no result then either, so `listFound`
// doesn't remove what is listed from the directory.
void RecordingsManager::Impl::search(const QString& directory) {
    if (nativeReader && nativeReader->supportsReview())
        searches.start(directory, nativeReader);
}

/// Lists the search results. They replace everything that was listed from the searched places, except for
/// `kept` and for what was marked as known during the search.
void RecordingsManager::Impl::listFound(const RecordingSearch::Results& results, const RecordingKey& kept) {
    // A copy, because the loop erases entries, but the sorting below must still know what was
    // listed before.
    const RecordingMap recordingsBefore = recordings;
    RecordingSearch::Recordings found;
    for (const RecordingSearch::Result& result : results) {
        // Looked up now rather than at the start of the search, because the settings may have
        // changed since. For a single recording outside the review directories this is -1, and it
        // is listed nevertheless.
        const int index = folders.indexOf(result.directory);
        const bool isDirectory = result.searched == result.directory;
        // The directory was removed from the settings during the search.
        if (isDirectory && index < 0)
            continue;
        // A search of a directory replaces the entries with its index, while a search for one
        // recording replaces only what is at or below its path. For `/rec/a`, that includes
        // `/rec/a/x` but not `/rec/ab`. If `kept` is found again, its old entry is still there and
        // the new one is rejected by `addRecording`.
        eraseIf([&](const RecordingKey& key, const RecordingInfo& listed) {
            return key != kept && !result.isKnown(listed.path) &&
                   (isDirectory ? listed.directoryIndex == index
                                : RecordingSearch::isIn(result.searched, listed.path));
        });
        for (const auto& recording : result.recordings) {
            if (result.isKnown(recording->path))
                continue;
            recording->directoryIndex = index;
            found.push_back(recording);
        }
    }
    // If several recordings have the same name, only the first one is listed. So put recordings before
    // exports, and those that were already listed before others.
    std::ranges::stable_sort(found, {}, [&](const auto& recording) {
        const auto known = recordingsBefore.find(recording->name);
        // False sorts before true. The order is therefore: recordings listed before, new
        // recordings, exports listed before, new exports. A recording counts as listed before only
        // if both name and path match. The sort is stable, so equal ones stay in the order of the
        // results.
        return std::pair(folders.isForExports(recording->directoryIndex),
                         known == recordingsBefore.end() || known->second->path != recording->path);
    });
    for (const auto& recording : found)
        manager.addRecording(recording->name, recording);
    if (!results.empty() && theApplication->isInitialized())
        emit manager.sigRecordingMapChanged();
}

void RecordingsManager::addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader,
                                     bool open, int directoryIndex, bool isCopy) {
    if (!reader->supportsReview())
        return;
    // Copies `path` and `reader` into the lambda, because it may go on running after the user has
    // canceled.
    const auto found = runWithProgress("Looking for the recording in \"" + path + '"', [path, reader] {
        return RecordingSearch::recordingsAt(path, reader);
    });
    // No value means that the user didn't want to wait. The recording is then listed when the
    // drive responds, but it isn't opened, because `open` isn't passed on.
    if (!found) {
        addWhenDriveResponds(path, reader, reviewDirectoryPath(directoryIndex));
        return;
    }
    // A directory search that is still running may have seen the unfinished file. Without this,
    // its result would replace the entries added below.
    m_impl->searches.markKnown(path);
    for (const auto& recording : *found) {
        const RecordingKey key = recording->name;
        // If `/a/run` is listed and the copy `/b/run` arrives, the paths differ, so nothing is
        // removed, and `addRecording` then rejects the copy. Without `isCopy`, `/b/run` takes the
        // place of `/a/run`.
        const auto previous = recordingInfo(key);
        // A search may have listed the file while it was still being written.
        if (!isCopy || (previous && previous->path == recording->path))
            m_impl->remove(key);
        recording->directoryIndex = directoryIndex;
        addRecording(key, recording);
    }
    // Opens by name. For a rejected copy, this is the recording that was kept.
    if (open && !found->empty())
        openRecording(found->front()->name);
}

// Returns at once. The result reaches the list through `listFound`, either from the next call of
// `found` or from the callback for late results.
void RecordingsManager::addWhenDriveResponds(const QString& path, const boost::shared_ptr<FileSink>& reader,
                                             const QString& directory) {
    if (!path.isEmpty() && reader->supportsReview())
        m_impl->searches.start(directory, path, reader);
}

void RecordingsManager::addExport(const QString& path) {
    // The folder that contains the file: for `/exp/run` it is `/exp`. That folder itself must be a
    // review directory.
    const QString directory = QFileInfo(path).path();
    if (reviewDirectoryIndex(directory) >= 0 && m_impl->nativeReader)
        addWhenDriveResponds(path, m_impl->nativeReader, directory);
}

/// Removes a recording from the list. Its file isn't deleted.
void RecordingsManager::Impl::remove(const RecordingKey& key) {
    // The active recording is closed while it is still listed, so that the active key doesn't
    // point to a missing entry. Listeners hear of the closing first and of the removal second.
    if (!manager.containsRecording(key))
        return;
    if (key == manager.activeRecordingKey())
        close();
    erase(key);
    emit manager.sigRecordingsDeleted({key});
}

void RecordingsManager::addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& frames,
                                           Common::Timestamp start, bool open) {
    const auto recording = boost::make_shared<RecordingInfo>();
    // The name is only for display and saving; the entry is listed under the fixed key. So only
    // one memory recording can be listed, and a previous one must be removed before. A time such
    // as 10:20:30 becomes 10_20_30 in the name.
    recording->name = "MEMORY_RECORDING_" + QString::fromUtf8(start.toLocalString(0).c_str());
    recording->name.replace(' ', '_').replace(':', '_');
    recording->reader = frames;
    addRecording(MEMORY_RECORDING_KEY, recording);
    if (open)
        openRecording(MEMORY_RECORDING_KEY);
}

// Opening and closing

/// Returns true if a review or an export is reading the open recording.
bool RecordingsManager::Impl::isNeeded() const {
    // The manager of operations may be null, in which case nothing is running. The same goes for
    // the functions below.
    const OperationManager* operations = theApplication->operationManager();
    return operations && (operations->isReviewing(0) || operations->isExporting(0));
}

bool RecordingsManager::Impl::isRecording() const {
    const OperationManager* operations = theApplication->operationManager();
    return operations && operations->isRecording(0);
}

/// Returns false and shows a message while a recording or an export needs the files.
bool RecordingsManager::Impl::isFree(const QString& whatChanges, MessageTopic topic) const {
    // A running review doesn't count as an obstacle here, because `mayChange` can stop it.
    const OperationManager* operations = theApplication->operationManager();
    if (!operations || !(operations->isRecording(0) || operations->isExporting(0)))
        return true;
    showMessage(Common::Log::Warning,
                whatChanges.toStdString() + (operations->isExporting(0)
                                                 ? " while a recording is being exported."
                                                 : " while the cameras are recorded."),
                topic);
    return false;
}

void RecordingsManager::Impl::endReview() const {
    OperationManager* operations = theApplication->operationManager();
    if (operations && operations->isReviewing(0))
        operations->stop(false);
}

// Checks before it stops the review, so that a rejected call doesn't interrupt anything. As
// success ends the review, call this after all other reasons to give up have been checked.
bool RecordingsManager::Impl::mayChange(const QString& whatChanges, MessageTopic topic) const {
    if (!isFree(whatChanges, topic))
        return false;
    endReview();
    return true;
}

bool RecordingsManager::openRecording(const RecordingKey& key) {
    const RecordingKey active = activeRecordingKey();
    // This pointer keeps the recording alive if it is removed from the list while events are
    // processed.
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    if (!recording)
        return false;
    // Opening it again would stop the review that is using it.
    if (key == active && m_impl->isNeeded())
        return true;
    // Another recording that has just finished must not replace the one being opened.
    if (m_impl->isOpening)
        return false;
    if (!m_impl->mayChange("Another recording can't be opened", openRecordingTopic))
        return false;
    // Continue regardless of the answer: if the user keeps the recording in memory, it can be opened again.
    if (active == MEMORY_RECORDING_KEY && key != active)
        m_impl->dropMemoryRecording();
    const WaitCursor wait;
    try {
        bool isOpen = false;
        {
            // Reset when the scope ends, also after an exception. Otherwise one failure would
            // block all later calls.
            const QScopedValueRollback opening(m_impl->isOpening, true);
            // A running search would otherwise replace the entry while its recording is being
            // opened.
            m_impl->searches.markKnown(recording->path);
            isOpen = m_impl->openRecording.open(recording);
        }
        if (isOpen) {
            m_impl->activate(key);
            dismissMessages(openRecordingTopic);
            return true;
        }
    } catch (...) {
        showMessage(Common::Log::Error, Common::currentExceptionText(), openRecordingTopic);
    }
    // Reached if `open` returned false and also after an exception. No recording is active then,
    // not even the one that was open before.
    m_impl->close();
    return false;
}

/// Closes the open recording, so that none is active.
void RecordingsManager::Impl::close() {
    // Also clears and saves the active key if nothing was open, and emits the signal in that case
    // too.
    openRecording.close();
    activate({});
}

// The inner scope releases the mutex before the signal, because slots may ask for the active key,
// which locks it again.
void RecordingsManager::Impl::activate(const RecordingKey& key) {
    {
        const std::lock_guard lock(mutex);
        activeKey = key;
    }
    save();
    emit manager.sigActiveRecordingChanged(key);
}

bool RecordingsManager::closeActiveRecording() {
    // If nothing is open, no check is needed and a running operation doesn't matter, but a key
    // left from the last session is still cleared.
    if (m_impl->openRecording.isOpen() && !m_impl->mayChange("The recording can't be closed"))
        return false;
    m_impl->close();
    return true;
}

bool RecordingsManager::closeMemoryRecording() {
    // Uses `isFree` rather than `mayChange`, so that a review isn't stopped before the user has
    // agreed to lose the data.
    return !containsRecording(MEMORY_RECORDING_KEY) ||
           (m_impl->isFree("The recording in memory can't be closed") && m_impl->dropMemoryRecording());
}

bool RecordingsManager::Impl::dropMemoryRecording() {
    if (!Questions::instance().ask(QCoreApplication::applicationName(),
                                   "You are about to close the memory recording. If you continue this data "
                                   "will be lost. Continue anyway?",
                                   false))
        return false;
    // A review reads the open recording, so it only has to end if that is the one in memory.
    if (manager.activeRecordingKey() == MEMORY_RECORDING_KEY)
        endReview();
    remove(MEMORY_RECORDING_KEY);
    return true;
}

// Changing files

bool RecordingsManager::renameRecording(const RecordingKey& key, const QString& newName) {
    dismissMessages(renameTopic);
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    // Remove spaces at the end of the name, because other systems can't read such file names.
    const QString name = newName.trimmed();
    // An unchanged name isn't an error and shows no message. The comparison comes after trimming,
    // so adding spaces around a name changes nothing.
    if (!recording || name == recording->name)
        return false;
    if (!isValidName(name)) {
        showMessage(
            Common::Log::Warning,
            "Failed to rename file \"" + recording->path.toStdString() +
                "\". Recording names must only contain numbers, letters, spaces, underscores, or dashes.",
            renameTopic);
        return false;
    }
    // Compares names instead of keys, because the key of the memory recording differs from its
    // name.
    if (std::ranges::any_of(recordingMap(), [&](const auto& entry) { return entry.second->name == name; })) {
        showMessage(Common::Log::Warning,
                    "Failed to rename file. There is already a recording with that name.", renameTopic);
        return false;
    }
    // Comes after the checks of the name, because it stops a running review.
    if (!m_impl->mayChange("A recording can't be renamed", renameTopic))
        return false;

    // Must be determined before `close`, which clears the active key.
    const bool wasActive = key == activeRecordingKey();
    if (wasActive)
        m_impl->close();
    // There are three outcomes: no value if the user has canceled, an empty list if renaming
    // failed, or the recording as read again from its new path. The reading is part of the change
    // because it waits for the drive.
    const auto renamed =
        m_impl->changeFiles("Renaming", *recording, [recording, name](const QString& directory) {
            const QString path = renameRecordingFile(recording->path, directory, name);
            return path.isEmpty() ? RecordingSearch::Recordings()
                                  : RecordingSearch::recordingsAt(path, recording->reader);
        });
    // `{}` is a timeout of zero. The new search waits for the pending change, so its late result
    // shows whichever name the file has in the end.
    if (!renamed) {
        // The user has canceled, but the file may still be renamed.
        loadRecordings({});
        return false;
    }
    if (renamed->empty()) {
        if (wasActive)
            openRecording(key);
        return false;
    }
    // The old entry goes first, then both paths are marked: a search that is still running may
    // have found the file under the old name or the new one, and either result could be outdated.
    m_impl->remove(key);
    m_impl->searches.markKnown(recording->path);
    m_impl->searches.markKnown(renamed->front()->path);
    // The newly read recording doesn't know its directory yet, so it takes the index of the old
    // entry.
    renamed->front()->directoryIndex = recording->directoryIndex;
    addRecording(name, renamed->front());
    if (wasActive)
        openRecording(name);
    return true;
}

RecordingSearch& RecordingsManager::search() {
    return m_impl->searches;
}

QString RecordingsManager::deletionQuestion(const RecordingKey& key) const {
    const QString question =
        "Are you absolutely sure that you want to delete recording \"" + recordingName(key) + "\"?";
    // The recording may have been removed in the meantime.
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    // If the recording is gone, the question is still returned, with the substitute name and
    // without a path.
    return recording ? question + "\n\n" + recording->path : question;
}

bool RecordingsManager::deleteRecordings(const RecordingKeySet& keys) {
    if (keys.empty() || !m_impl->mayChange("Recordings can't be deleted"))
        return false;
    // One of the two stays alive until the function returns: a wait cursor for a single recording,
    // or a progress dialog with a cancel button for several.
    std::optional<WaitCursor> wait;
    std::unique_ptr<Questions::Progress> progress;
    if (keys.size() == 1)
        wait.emplace();
    else
        progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Cancel");

    RecordingKeySet deleted;
    int handled = 0;
    for (const RecordingKey& key : keys) {
        // The progress dialog processes events, so the recording may no longer exist.
        const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
        // Closed before its file is deleted. It stays closed even if the deletion fails.
        if (recording && key == activeRecordingKey())
            m_impl->close();
        const auto remove = [recording](const QString& directory) {
            return deleteRecordingFile(*recording, directory);
        };
        if (recording) {
            // No value means canceled, false means that the file wasn't deleted. In the second
            // case the entry stays and the loop goes on.
            const std::optional<bool> isDeleted = m_impl->changeFiles("Deleting", *recording, remove);
            if (!isDeleted) {
                // The user has canceled, but the file may still be deleted.
                loadRecordings({});
                break;
            }
            if (*isDeleted) {
                m_impl->searches.markKnown(recording->path);
                // Uses `erase` and not `remove`, so that one signal after the loop reports all
                // deleted recordings.
                m_impl->erase(key);
                deleted.insert(key);
            }
        }
        if (!progress)
            continue;
        // Recordings that have vanished are counted too, so that the progress reaches the end.
        progress->update("Deleting recordings ...", ++handled, int(keys.size()));
        if (progress->isCanceled())
            break;
    }
    // Also emitted after a cancellation, for those that were deleted until then.
    if (!deleted.empty())
        emit sigRecordingsDeleted(deleted);
    // True only if each requested recording was deleted here. If one of three had already
    // vanished, two are deleted and the result is false.
    return deleted.size() == keys.size();
}

// Event markers

void RecordingsManager::addEvent(Common::Timestamp time, bool edit, const QString& name) {
    // Without `edit`, `name` is ignored and no name is passed on. If no value comes back, no
    // signal is emitted.
    const std::optional<QString> added =
        m_impl->openRecording.addEvent(time, edit ? std::optional(name) : std::nullopt);
    if (added)
        emit sigNewEvent(*added, time);
}

void RecordingsManager::removeEvent(Common::Timestamp time) {
    m_impl->openRecording.removeEvent(time);
}

bool RecordingsManager::eventName(Common::Timestamp time, QString& name) const {
    const std::optional<QString> found = m_impl->openRecording.eventName(time);
    // Leaves `name` unchanged if there is no event at this time.
    name = found.value_or(name);
    return found.has_value();
}

// Review directories

RecordingsManager::ReviewDirectories RecordingsManager::reviewDirectories() const {
    return m_impl->folders.all();
}

int RecordingsManager::reviewDirectoryIndex(const QString& path) const {
    return m_impl->folders.indexOf(path);
}

QString RecordingsManager::reviewDirectoryPath(int index) const {
    return m_impl->folders.pathOf(index);
}

// The filter is stored as a path, which may no longer be a review directory. In that case it is
// reset, so this lookup can save the configuration and emit a signal.
int RecordingsManager::reviewFilterIndex() {
    const int index = reviewDirectoryIndex(m_impl->filter);
    if (index < 0)
        setReviewFilter(-1);
    return index;
}

void RecordingsManager::setReviewFilter(int index) {
    const QString path = reviewDirectoryPath(index);
    // Compares paths, so that choosing the current filter again neither writes the configuration
    // nor emits a signal.
    if (path == m_impl->filter)
        return;
    m_impl->filter = path;
    m_impl->save();
    emit sigReviewFilterChanged(index);
}

void RecordingsManager::Impl::onSettingsChanged() {
    const ReviewFolders::Changes changes = folders.update(theApplication->settings());
    // Removed directories come first: their recordings would otherwise occupy names, and
    // recordings with the same names in the added directories wouldn't be listed.
    for (const int index : changes.removed)
        removeRecordingsOf(index);
    for (const QString& path : changes.added)
        search(path);
    // Blocks the main thread for at most `searchTimeout`. The active recording keeps its entry.
    if (!changes.added.empty())
        listFound(searches.found(searchTimeout), activeKey);
    // Most settings have nothing to do with directories; no signal is needed for those.
    if (changes.removed.empty() && changes.added.empty())
        return;
    emit manager.sigReviewDirsChanged();
    if (theApplication->isInitialized())
        emit manager.sigRecordingMapChanged();
}

/// Removes the recordings of a review directory from the list. Their files aren't deleted.
void RecordingsManager::Impl::removeRecordingsOf(int directory) {
    // If the active recording can't be closed now, it stays listed although its directory is gone.
    // A later `loadRecordings` removes it once it is no longer in use. There is no signal for the
    // single recordings, as the caller reports the change of the whole list.
    for (const RecordingKey& key : manager.recordingsInDirectory(directory))
        if (key != manager.activeRecordingKey() || manager.closeActiveRecording())
            erase(key);
}

} // namespace Ostrel
