#include "application/engine/library/recordings_manager.h"

#include "application/engine/announce.h"
#include "application/engine/await_drive.h"
#include "application/engine/configuration_file.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/open_recording.h"
#include "application/engine/library/recording_files.h"
#include "application/engine/library/review_folders.h"
#include "application/engine/name_check.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/memory_file_sink.h"
#include "application/engine/settings.h"
#include "common/system/ask_in_background.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QDir>
#include <QScopedValueRollback>
#include <QTimer>

#include <chrono>
#include <mutex>

namespace Ostrel {

namespace {

using Found = std::vector<boost::shared_ptr<RecordingInfo>>;
using Clock = std::chrono::steady_clock;

/// What a drive tells by then is listed at once, the rest when it comes.
constexpr std::chrono::milliseconds shortPatience(300);
constexpr std::chrono::seconds beforeWarning(5);
/// For a recording that ends with nobody there.
constexpr std::chrono::seconds wakeUpLimit(12);

boost::shared_ptr<RecordingInfo> describe(const QFileInfo& file, const boost::shared_ptr<FileSink>& reader) {
    FileInfo description;
    description.name = description.key = file.baseName();
    description.size = file.size();
    description.path = file.absoluteFilePath();
    const auto recording = boost::make_shared<RecordingInfo>(description);
    recording->reader = reader;
    return recording;
}

Found describe(const QFileInfoList& files, const boost::shared_ptr<FileSink>& reader) {
    Found found;
    for (const QFileInfo& file : files)
        found.push_back(describe(file, reader));
    return found;
}

Found listedIn(const RecordingsManager::RecordingMap& recordings, int directory) {
    Found listed;
    for (const auto& [key, recording] : recordings)
        if (recording->directoryIndex == directory)
            listed.push_back(recording);
    return listed;
}

} // namespace

struct RecordingsManager::Impl {
    explicit Impl(RecordingsManager& owner) : manager(owner) {}

    RecordingsManager& manager;

    mutable std::mutex mutex;
    // Changed by the main thread under `mutex`.
    RecordingMap recordings;
    RecordingKey activeKey;

    // The main thread's own

    OpenRecording openRecording;
    /// That serves events when it takes long.
    bool isOpening = false;
    /// Empty when its module is missing: then nothing is found.
    boost::shared_ptr<FileSink> nativeReader;
    std::map<QString, boost::shared_ptr<FileSink>> otherReaders;
    ReviewFolders folders;
    /// In this pass of the event loop, or while one is being listed.
    RecordingKeySet justRecorded;
    bool isListing = false;
    /// In a review directory, or for one file of it.
    struct Search {
        QString directory;
        std::future<Found> found;
        Clock::time_point begin = Clock::now();
        /// It was waited for in vain.
        bool isLate = false;
        bool isTold = false;
    };
    /// By what is searched. What a silent drive owes is listed when it comes.
    std::map<QString, Search> searches;
    QTimer awaitsSearches;
    /// The path of one of them; empty: all.
    QString filter;
    bool isConnected = false;

    void restore();
    void save();

    bool isFree(const QString& whatChanges) const;
    void endReview() const;
    bool mayChange(const QString& whatChanges) const;
    bool isNeeded() const;
    bool isRecording() const;
    bool insert(const RecordingKey& key, const boost::shared_ptr<RecordingInfo>& recording);
    void erase(const RecordingKey& key);
    void remove(const RecordingKey& key);
    /// By directory: what was given up may still happen. Searches wait for it.
    std::map<QString, std::shared_future<void>> changes;
    /// Does something with a recording's files, which is given the review directory around them.
    template <typename Change>
    auto change(const QString& what, const RecordingInfo& recording, Change change) {
        const QString directory = folders.pathAround(recording.path);
        const auto end = std::make_shared<std::promise<void>>();
        const auto former = std::exchange(changes[directory], end->get_future().share());
        return awaitDrive(what + " \"" + recording.name + '"', [end, former, change, directory] {
            // One that was given up may still happen.
            if (former.valid())
                former.wait();
            return change(directory);
        });
    }

    void search(const QString& folder);
    std::optional<Found> found(const QString& searched, Clock::time_point until);
    void listLate();
    void removeRecordingsOf(int directory);
    void onSettingsChanged();

    bool dropMemoryRecording();
    void close();
    void activate(const RecordingKey& key);
};

RecordingsManager::RecordingsManager() : m_impl(new Impl(*this)) {
    m_impl->restore();
    FileSink::Settings format;
    format.format = ExportFilterManager::nativeFormatName();
    format.destination = Application::directory(Application::Docs);
    try {
        m_impl->nativeReader = boost::make_shared<FileSink>(format, Operation::Review);
    } catch (...) {
        // The log has it.
    }
    m_impl->folders.follow(theApplication->settings());
    m_impl->awaitsSearches.setInterval(100);
    connect(&m_impl->awaitsSearches, &QTimer::timeout, this, [this] { m_impl->listLate(); });
}

RecordingsManager::~RecordingsManager() = default;

void RecordingsManager::connectSignals() {
    if (std::exchange(m_impl->isConnected, true))
        return;
    const Application* application = theApplication.get();
    connect(application, &Application::sigStateChanged, this, [this] {
        if (theApplication->isInitialized())
            emit sigRecordingMapChanged();
    });
    connect(application, &Application::sigSettingsChanged, this, [this] { m_impl->onSettingsChanged(); });
    connect(application, &Application::sigPerspectiveChanged, this, [this] {
        if (theApplication->isReviewPerspective())
            openRecording(activeRecordingKey());
    });
}

// What is stored

void RecordingsManager::Impl::restore() {
    const ConfigurationFile file("RecordingsManager");
    activeKey = file.value("ActiveRecording").toString();
    filter = file.value("ReviewFilter").toString();
}

void RecordingsManager::Impl::save() {
    ConfigurationFile file("RecordingsManager");
    file.setValue("ActiveRecording", activeKey);
    file.setValue("ReviewFilter", filter);
}

// The registry

bool RecordingsManager::Impl::insert(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    const std::lock_guard lock(mutex);
    return recordings.emplace(key, recording).second;
}

void RecordingsManager::Impl::erase(const RecordingKey& key) {
    const std::lock_guard lock(mutex);
    recordings.erase(key);
}

bool RecordingsManager::addRecording(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    const bool isNew = m_impl->insert(key, recording);
    if (isNew && theApplication->isInitialized())
        emit sigRecordingAdded(key);
    return isNew;
}

boost::shared_ptr<RecordingInfo> RecordingsManager::recordingInfo(const RecordingKey& key) const {
    const std::lock_guard lock(m_impl->mutex);
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() ? nullptr : found->second;
}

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

QString RecordingsManager::recordingName(const RecordingKey& key) const {
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    return recording ? recording->name : "[Recording Key: " + key + "]";
}

const RecordingsManager::RecordingMap& RecordingsManager::recordingMap() const {
    return m_impl->recordings;
}

RecordingKeySet RecordingsManager::recordingsInDirectory(int index) const {
    RecordingKeySet keys;
    for (const auto& [key, recording] : m_impl->recordings)
        if (recording->directoryIndex == index)
            keys.insert(key);
    return keys;
}

RecordingKey RecordingsManager::nextRecording(const RecordingKey& key) const {
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() || std::next(found) == m_impl->recordings.end()
               ? RecordingKey()
               : std::next(found)->first;
}

RecordingKey RecordingsManager::previousRecording(const RecordingKey& key) const {
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() || found == m_impl->recordings.begin() ? RecordingKey()
                                                                                    : std::prev(found)->first;
}

boost::shared_ptr<FileSink> RecordingsManager::readerOf(const FileSink::Settings& format) {
    if (m_impl->nativeReader && m_impl->nativeReader->format() == format.format)
        return m_impl->nativeReader;
    auto& reader = m_impl->otherReaders[format.format];
    if (!reader)
        reader = boost::make_shared<FileSink>(format, Operation::Review);
    return reader;
}

// The search

void RecordingsManager::loadRecordings(std::chrono::milliseconds patience) {
    theApplication->showSplashMessage("Loading recordings", 0);
    const RecordingKey activeKey = activeRecordingKey();
    const RecordingMap former = m_impl->recordings;
    // What runs needs the one that it plays, and while cameras are recorded none can be opened.
    const bool isBusy = m_impl->isNeeded() || m_impl->isRecording();
    {
        // The one in memory is nowhere else.
        const bool isKept = m_impl->openRecording.isOpen() && isBusy;
        const std::lock_guard lock(m_impl->mutex);
        std::erase_if(m_impl->recordings, [&](const auto& entry) {
            return entry.first != MEMORY_RECORDING_KEY && !(isKept && entry.first == activeKey);
        });
    }
    for (const auto& [path, folder] : m_impl->folders.all())
        m_impl->search(path);
    const Clock::time_point end = Clock::now() + patience;
    // A recording before what was exported of it: both have its name, and the first one keeps it.
    for (const bool isForExports : {false, true}) {
        Found all;
        for (const auto& [path, folder] : m_impl->folders.all())
            if ((folder.kinds == QVector<int>{ExportDirectory}) == isForExports) {
                const auto found = m_impl->found(path, end);
                // Until its drive answers, it has what it had.
                for (const auto& recording : found ? *found : listedIn(former, folder.index))
                    all.push_back(recording);
            }
        // And one that was listed before another of its name.
        std::ranges::stable_partition(all, [&former](const auto& recording) {
            const auto known = former.find(recording->name);
            return known != former.end() && known->second->path == recording->path;
        });
        for (const auto& recording : all)
            addRecording(recording->name, recording);
    }
    if (!containsRecording(activeKey))
        closeActiveRecording();
    else if (const auto known = former.find(activeKey);
             !isBusy && (known == former.end() || known->second != activeRecordingInfo()))
        openRecording(activeKey);
    if (theApplication->isInitialized())
        emit sigRecordingMapChanged();
}

void RecordingsManager::Impl::search(const QString& folder) {
    const std::shared_future<void> change = changes[QDir(folder).absolutePath()];
    // One that runs already would list what is about to go.
    const bool isChanging =
        change.valid() && change.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    if (!nativeReader || !nativeReader->supportsReview() || (searches.contains(folder) && !isChanging))
        return;
    searches[folder] = {folder, Common::askInBackground([folder, change, reader = nativeReader] {
                            if (change.valid())
                                change.wait();
                            return describe(findRecordingFiles(folder, *reader), reader);
                        })};
}

/// None when the drive is late.
std::optional<Found> RecordingsManager::Impl::found(const QString& searched, Clock::time_point until) {
    const auto search = searches.find(searched);
    if (search == searches.end())
        return Found();
    if (search->second.found.wait_until(search->second.isLate ? Clock::now() : until) !=
        std::future_status::ready) {
        search->second.isLate = true;
        awaitsSearches.start();
        return {};
    }
    Search ended = std::move(searches.extract(search).mapped());
    const int index = folders.indexOf(ended.directory);
    if (index < 0)
        return Found();
    Found recordings = ended.found.get();
    for (const auto& recording : recordings)
        recording->directoryIndex = index;
    return recordings;
}

void RecordingsManager::Impl::listLate() {
    std::vector<QString> late;
    for (const auto& [searched, search] : searches)
        late.push_back(searched);
    bool isNew = false;
    for (const QString& searched : late) {
        const std::optional<Found> found = this->found(searched, {});
        if (!found)
            continue;
        isNew = true;
        // One of a file alone has no index.
        for (const auto& recording : listedIn(recordings, folders.indexOf(searched)))
            if (recording->directoryIndex >= 0 && recording->name != manager.activeRecordingKey())
                erase(recording->name);
        for (const auto& recording : *found)
            manager.addRecording(recording->name, recording);
    }
    if (searches.empty())
        awaitsSearches.stop();
    for (auto& [searched, search] : searches)
        if (Clock::now() > search.begin + beforeWarning && !std::exchange(search.isTold, true))
            announce(Common::Log::Warning, "The drive of the review directory \"" +
                                               search.directory.toStdString() +
                                               "\" doesn't answer. Its recordings are listed when it does.");
    if (isNew && theApplication->isInitialized())
        emit manager.sigRecordingMapChanged();
}

void RecordingsManager::addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader,
                                     bool open, int directoryIndex, bool isLate) {
    if (!reader->supportsReview())
        return;
    const QScopedValueRollback listing(m_impl->isListing, true);
    const auto find = [path, reader] {
        const QFileInfo given(path);
        return describe(given.isFile()
                            ? QFileInfoList{given}
                            : QDir(path).entryInfoList({reader->fileNamePattern()}, QDir::Files, QDir::Name),
                        reader);
    };
    const QString what = "Looking for the recording in \"" + path + '"';
    const Found found = isLate ? awaitDriveUnseen(what, find, wakeUpLimit) : awaitDrive(what, find);
    for (const auto& recording : found) {
        const RecordingKey key = recording->name;
        // Whoever has just recorded it looks for this one, not for an older one of its name. The formats of
        // one recording share theirs, and come together.
        const bool isFirst = m_impl->justRecorded.insert(key).second;
        const auto former = recordingInfo(key);
        // A search may have found the file while it grew.
        if ((isFirst && !isLate) || (former && former->path == recording->path))
            m_impl->remove(key);
        recording->directoryIndex = directoryIndex;
        addRecording(key, recording);
    }
    QTimer::singleShot(0, this, [this] {
        if (!m_impl->isListing)
            m_impl->justRecorded.clear();
    });
    if (open && !found.empty())
        openRecording(found.front()->name);
}

void RecordingsManager::addExport(const QString& path) {
    const QFileInfo file(path);
    if (reviewDirectoryIndex(file.path()) < 0 || !m_impl->nativeReader)
        return;
    // Its file was replaced.
    const RecordingKey key = file.baseName();
    if (const auto former = recordingInfo(key); former && former->path == file.absoluteFilePath())
        m_impl->remove(key);
    m_impl->searches[path] = {file.path(), Common::askInBackground([path, reader = m_impl->nativeReader] {
                                  const QFileInfo file(path);
                                  return describe(file.exists() ? QFileInfoList{file} : QFileInfoList(),
                                                  reader);
                              })};
    for (const auto& recording : m_impl->found(path, Clock::now() + shortPatience).value_or(Found()))
        addRecording(recording->name, recording);
}

/// The file stays.
void RecordingsManager::Impl::remove(const RecordingKey& key) {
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
    recording->name = "MEMORY_RECORDING_" + QString::fromUtf8(start.toLocalString(0).c_str());
    recording->name.replace(' ', '_').replace(':', '_');
    recording->reader = frames;
    addRecording(MEMORY_RECORDING_KEY, recording);
    if (open)
        openRecording(MEMORY_RECORDING_KEY);
}

// What is open

/// A review or an export reads the open recording.
bool RecordingsManager::Impl::isNeeded() const {
    const OperationManager* operations = theApplication->operationManager();
    return operations && (operations->isReviewing(0) || operations->isExporting(0));
}

bool RecordingsManager::Impl::isRecording() const {
    const OperationManager* operations = theApplication->operationManager();
    return operations && operations->isRecording(0);
}

/// False, with a message, while a recording or an export needs the files.
bool RecordingsManager::Impl::isFree(const QString& whatChanges) const {
    const OperationManager* operations = theApplication->operationManager();
    if (!operations || !(operations->isRecording(0) || operations->isExporting(0)))
        return true;
    announce(Common::Log::Warning,
             whatChanges.toStdString() + (operations->isExporting(0) ? " while a recording is being exported."
                                                                     : " while the cameras are recorded."));
    return false;
}

void RecordingsManager::Impl::endReview() const {
    OperationManager* operations = theApplication->operationManager();
    if (operations && operations->isReviewing(0))
        operations->stop(false);
}

bool RecordingsManager::Impl::mayChange(const QString& whatChanges) const {
    if (!isFree(whatChanges))
        return false;
    endReview();
    return true;
}

bool RecordingsManager::openRecording(const RecordingKey& key) {
    const RecordingKey active = activeRecordingKey();
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    if (!recording)
        return false;
    if (key == active && m_impl->isNeeded())
        return true;
    // One that has just ended would take its place.
    if (m_impl->isOpening)
        return false;
    if (!m_impl->mayChange("Another recording can't be opened"))
        return false;
    // Whatever the answer: who keeps the one in memory can open it again.
    if (active == MEMORY_RECORDING_KEY && key != active)
        m_impl->dropMemoryRecording();
    const WaitCursor wait;
    try {
        {
            const QScopedValueRollback opening(m_impl->isOpening, true);
            m_impl->openRecording.open(recording);
        }
        m_impl->activate(key);
        settle(openingOfRecording);
        return true;
    } catch (const GivenUp&) {
        // Without a limit only the user does that.
    } catch (...) {
        announce(Common::Log::Error, Common::currentExceptionText(), openingOfRecording);
    }
    m_impl->close();
    return false;
}

/// Nothing is open any more.
void RecordingsManager::Impl::close() {
    openRecording.close();
    activate({});
}

void RecordingsManager::Impl::activate(const RecordingKey& key) {
    {
        const std::lock_guard lock(mutex);
        activeKey = key;
    }
    save();
    emit manager.sigActiveRecordingChanged(key);
}

bool RecordingsManager::closeActiveRecording() {
    if (m_impl->openRecording.isOpen() && !m_impl->mayChange("The recording can't be closed"))
        return false;
    m_impl->close();
    return true;
}

bool RecordingsManager::closeMemoryRecording() {
    return !containsRecording(MEMORY_RECORDING_KEY) ||
           (m_impl->isFree("The recording in memory can't be closed") && m_impl->dropMemoryRecording());
}

bool RecordingsManager::Impl::dropMemoryRecording() {
    if (!Questions::instance().ask(QCoreApplication::applicationName(),
                                   "You are about to close the memory recording. If you continue this data "
                                   "will be lost. Continue anyway?",
                                   false))
        return false;
    if (manager.activeRecordingKey() == MEMORY_RECORDING_KEY)
        endReview();
    remove(MEMORY_RECORDING_KEY);
    return true;
}

// What is on the disk

bool RecordingsManager::renameRecording(const RecordingKey& key, const QString& newName) {
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    if (!recording || newName == recording->name)
        return false;
    if (!isValidName(newName)) {
        announce(Common::Log::Warning, "Failed to rename file \"" + recording->path.toStdString() +
                                           "\". Recording names must only contain numbers, letters, "
                                           "spaces, underscores, or dashes.");
        return false;
    }
    if (std::ranges::any_of(recordingMap(),
                            [&](const auto& entry) { return entry.second->name == newName; })) {
        announce(Common::Log::Warning, "Failed to rename file. There is already a recording with that name.");
        return false;
    }
    if (!m_impl->mayChange("A recording can't be renamed"))
        return false;

    const bool wasActive = key == activeRecordingKey();
    if (wasActive)
        m_impl->close();
    QString path;
    try {
        path = m_impl->change("Renaming", *recording, [recording, newName](const QString& directory) {
            return renameRecordingFile(recording->path, directory, newName);
        });
    } catch (const GivenUp&) {
        // It may still happen.
        loadRecordings({});
        return false;
    }
    if (path.isEmpty()) {
        if (wasActive)
            openRecording(key);
        return false;
    }
    m_impl->remove(key);
    addRecording(path, recording->reader, wasActive, recording->directoryIndex);
    return true;
}

bool RecordingsManager::deleteRecordings(const RecordingKeySet& keys) {
    if (keys.empty() || !m_impl->mayChange("Recordings can't be deleted"))
        return false;
    std::optional<WaitCursor> wait;
    std::unique_ptr<Questions::Progress> progress;
    if (keys.size() == 1)
        wait.emplace();
    else
        progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Cancel");

    RecordingKeySet deleted;
    int handled = 0;
    for (const RecordingKey& key : keys) {
        // Progress serves events: what was there a moment ago may be gone.
        const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
        if (recording && key == activeRecordingKey())
            m_impl->close();
        const auto remove = [recording](const QString& directory) {
            return deleteRecordingFile(*recording, directory);
        };
        try {
            if (recording && m_impl->change("Deleting", *recording, remove)) {
                m_impl->erase(key);
                deleted.insert(key);
            }
        } catch (const GivenUp&) {
            // It may still happen.
            loadRecordings({});
            break;
        }
        if (!progress)
            continue;
        progress->update("Deleting recordings ...", ++handled, int(keys.size()));
        if (progress->isCancelled())
            break;
    }
    if (!deleted.empty())
        emit sigRecordingsDeleted(deleted);
    return deleted.size() == keys.size();
}

// Event markers

void RecordingsManager::addEvent(Common::Timestamp time, bool edit, const QString& name) {
    try {
        const std::optional<QString> added =
            m_impl->openRecording.addEvent(time, edit ? std::optional(name) : std::nullopt);
        if (added)
            emit sigNewEvent(*added, time);
    } catch (const GivenUp&) {
        // The drive may take it later.
    }
}

void RecordingsManager::removeEvent(Common::Timestamp time) {
    try {
        m_impl->openRecording.removeEvent(time);
    } catch (const GivenUp&) {
        // The drive may take it later.
    }
}

bool RecordingsManager::eventName(Common::Timestamp time, QString& name) const {
    const std::optional<QString> found = m_impl->openRecording.eventName(time);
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

int RecordingsManager::reviewFilterIndex() {
    const int index = reviewDirectoryIndex(m_impl->filter);
    if (index < 0)
        setReviewFilter(-1);
    return index;
}

void RecordingsManager::setReviewFilter(int index) {
    const QString path = reviewDirectoryPath(index);
    if (path == m_impl->filter)
        return;
    m_impl->filter = path;
    m_impl->save();
    emit sigReviewFilterChanged(index);
}

void RecordingsManager::Impl::onSettingsChanged() {
    const ReviewFolders::Changes changes = folders.follow(theApplication->settings());
    for (const int index : changes.removed)
        removeRecordingsOf(index);
    for (const QString& path : changes.added)
        search(path);
    const Clock::time_point end = Clock::now() + shortPatience;
    for (const QString& path : changes.added)
        for (const auto& recording : found(path, end).value_or(Found()))
            manager.addRecording(recording->name, recording);
    if (changes.removed.empty() && changes.added.empty())
        return;
    emit manager.sigReviewDirsChanged();
    if (theApplication->isInitialized())
        emit manager.sigRecordingMapChanged();
}

/// The files stay.
void RecordingsManager::Impl::removeRecordingsOf(int directory) {
    for (const RecordingKey& key : manager.recordingsInDirectory(directory))
        if (key != manager.activeRecordingKey() || manager.closeActiveRecording())
            erase(key);
}

} // namespace Ostrel
