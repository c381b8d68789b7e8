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

boost::shared_ptr<RecordingInfo> describe(const QFileInfo& file, const boost::shared_ptr<FileSink>& reader,
                                          int directoryIndex) {
    FileInfo description;
    description.name = description.key = file.baseName();
    description.size = file.size();
    description.path = file.absoluteFilePath();
    const auto recording = boost::make_shared<RecordingInfo>(description);
    recording->directoryIndex = directoryIndex;
    recording->reader = reader;
    return recording;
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
    /// In this pass of the event loop.
    RecordingKeySet justRecorded;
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
    QFileInfoList search(const QString& folder) const;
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

void RecordingsManager::loadRecordings() {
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
    // A recording before what was exported of it: both have its name, and the first one keeps it.
    for (const bool isForExports : {false, true}) {
        std::vector<std::pair<QFileInfo, int>> files;
        for (const auto& [path, folder] : m_impl->folders.all())
            if ((folder.kinds == QVector<int>{ExportDirectory}) == isForExports)
                for (const QFileInfo& file : m_impl->search(path))
                    files.emplace_back(file, folder.index);
        // And one that was listed before another of its name.
        std::ranges::stable_partition(files, [&former](const auto& file) {
            const auto known = former.find(file.first.baseName());
            return known != former.end() && known->second->path == file.first.absoluteFilePath();
        });
        for (const auto& [file, index] : files)
            addRecording(file.baseName(), describe(file, m_impl->nativeReader, index));
    }
    if (!containsRecording(activeKey))
        closeActiveRecording();
    else if (!isBusy)
        openRecording(activeKey);
    if (theApplication->isInitialized())
        emit sigRecordingMapChanged();
}

QFileInfoList RecordingsManager::Impl::search(const QString& folder) const {
    if (!nativeReader || !nativeReader->supportsReview())
        return {};
    // A network drive that is gone never answers; a sleeping one takes a while.
    constexpr std::chrono::seconds answerLimit(5);
    const auto isThere = Common::askInBackground([folder] { return QFileInfo::exists(folder); });
    if (isThere.wait_for(answerLimit) == std::future_status::ready)
        return findRecordingFiles(folder, *nativeReader);
    announce(Common::Log::Warning, "The drive of the review directory \"" + folder.toStdString() +
                                       "\" doesn't answer. Its recordings aren't listed.");
    return {};
}

void RecordingsManager::addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader,
                                     bool open, int directoryIndex, bool isLate) {
    if (!reader->supportsReview())
        return;
    const QFileInfo given(path);
    const QFileInfoList files =
        given.isFile() ? QFileInfoList{given}
                       : QDir(path).entryInfoList({reader->fileNamePattern()}, QDir::Files, QDir::Name);
    for (const QFileInfo& file : files) {
        const RecordingKey key = file.baseName();
        // Whoever has just recorded it looks for this one, not for an older one of its name. The formats of
        // one recording share theirs, and come together.
        if (m_impl->justRecorded.insert(key).second && !isLate)
            m_impl->remove(key);
        addRecording(key, describe(file, reader, directoryIndex));
    }
    QTimer::singleShot(0, this, [this] { m_impl->justRecorded.clear(); });
    if (open && !files.isEmpty())
        openRecording(files.front().baseName());
}

void RecordingsManager::addExport(const QString& path) {
    const QFileInfo file(path);
    const int index = reviewDirectoryIndex(file.path());
    if (index < 0 || !m_impl->nativeReader || !file.exists())
        return;
    const RecordingKey key = file.baseName();
    // Its file was replaced.
    if (const auto former = recordingInfo(key); former && former->path == file.absoluteFilePath())
        m_impl->remove(key);
    addRecording(key, describe(file, m_impl->nativeReader, index));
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
    const QString path =
        renameRecordingFile(recording->path, m_impl->folders.pathAround(recording->path), newName);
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
        if (recording && deleteRecordingFile(*recording, m_impl->folders.pathAround(recording->path))) {
            m_impl->erase(key);
            deleted.insert(key);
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
        for (const QFileInfo& file : search(path))
            manager.addRecording(file.baseName(), describe(file, nativeReader, folders.indexOf(path)));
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
