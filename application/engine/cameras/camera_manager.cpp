/*
 * Owns the live cameras, the review cameras and the camera groups, and stores the live cameras and
 * groups in the configuration file. Lookups from any thread lock one mutex and return handles or
 * copies, so the lock is released before a camera is called. Changes follow one pattern: alter the
 * map under the lock, release it, then save and emit a signal. Until the application is
 * initialized, changes are neither saved nor announced; `onApplicationStateChanged` announces the
 * maps afterwards. Entries that can't be read are kept aside and written back with the next save.
 */
#include "application/engine/cameras/camera_manager.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_settings.h"
#include "application/engine/configuration_file.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QTimer>

#include <algorithm>
#include <mutex>
#include <vector>

namespace Ostrel {

namespace {

using Cameras = std::map<CameraKey, CameraHandle>;

// These names identify the entries in the configuration file. If one is changed, entries stored
// under the old name are no longer found.
constexpr char storedGroup[] = "Cameras_And_Groups";
constexpr char storedCameras[] = "Local_Cameras";
constexpr char storedCameraGroups[] = "Local_Camera_Groups";

// Also false if there is no application object. The functions below use this to stay quiet while
// the stored cameras and groups are being restored.
bool isInitialized() {
    return theApplication && theApplication->isInitialized();
}

/// Returns a key that isn't in the map. Keys are based on the current time, so that none is ever used again.
template <typename Map>
std::uint64_t drawKey(const Map& taken) {
    std::uint64_t key = Common::Timestamp::now().ticks();
    // Handles keys drawn within the same tick. If the time is 1000 and both 1000 and 1001 are
    // taken, the result is 1002.
    while (taken.count(key) > 0)
        ++key;
    return key;
}

// Returns 0 if no camera has the name, so 0 can't be used as a camera's key. If several cameras
// share the name, the one with the lowest key is found.
CameraKey keyOfName(const Cameras& cameras, const QString& name) {
    const auto found = std::find_if(cameras.begin(), cameras.end(),
                                    [&](const auto& entry) { return entry.second->name() == name; });
    return found == cameras.end() ? 0 : found->first;
}

} // namespace

struct CameraManager::Impl {
    explicit Impl(CameraManager& manager) : manager(manager) {}

    CameraManager& manager;

    mutable std::mutex mutex;
    // Protected by `mutex`, and changed on the main thread only. Cameras are created and destroyed without
    // locking the mutex, because drivers can be slow and may look up a camera.
    Cameras cameras;
    Cameras reviewCameras;
    CameraGroups groups;

    // Main thread only

    /// Stored cameras that can't be read. They are written back unchanged, because they may be readable the
    /// next time the program starts.
    QVector<ConfigurationFile::Values> unreadableCameras;
    /// Stored groups that can't be read. They are kept until the user creates a new group.
    QVariant unreadableGroups;

    bool isModified = false;
    /// Saves the cameras half a second after the last change to their settings, because dragging a slider
    /// makes many changes per second.
    QTimer saveSoon;

    // Returns a reference to the map itself, so the caller must hold `mutex` for as long as it
    // uses the result.
    Cameras& map(bool review) { return review ? reviewCameras : cameras; }

    /// Creates a camera, but doesn't store it or emit a signal. Returns false if the camera can't be created,
    /// which is reported.
    bool makeCamera(const Camera::Settings& settings, CameraKey key);
    void cameraSettingsChanged();
    void groupsChanged();
    void connectGroup(const CameraGroup::Handle& group);

    void restoreCameras(const ConfigurationFile& file);
    void askToRemoveUnreadable();
    void restoreGroups(const ConfigurationFile& file);
    void saveCameras(ConfigurationFile& file) const;
    void saveGroups(ConfigurationFile& file) const;
};

CameraManager::CameraManager() : m_impl(new Impl(*this)) {
    if (theApplication)
        theApplication->showSplashMessage("Initializing camera manager", 0);
    m_impl->saveSoon.setSingleShot(true);
    m_impl->saveSoon.setInterval(500);
    // Passing false writes the file only if a change is still waiting to be saved.
    connect(&m_impl->saveSoon, &QTimer::timeout, this, [this] { save(false); });
}

CameraManager::~CameraManager() {
    // Writes a change made in the last half second, for which the timer hasn't fired yet.
    save(false);
}

void CameraManager::connectSignals() {
    // `Qt::UniqueConnection` allows this function to be called repeatedly. Without it, a second
    // call would make each slot run twice per signal.
    const OperationManager* const operations = theApplication->operationManager();
    connect(operations, &OperationManager::sigStartOperation, this, &CameraManager::onStartOperation,
            Qt::UniqueConnection);
    connect(operations, &OperationManager::sigStopOperation, this, &CameraManager::onStopOperation,
            Qt::UniqueConnection);
    connect(operations, &OperationManager::sigPauseRecord, this, &CameraManager::onPauseRecord,
            Qt::UniqueConnection);
    connect(theApplication.get(), &Application::sigStateChanged, this,
            &CameraManager::onApplicationStateChanged, Qt::UniqueConnection);
}

// Storing

void CameraManager::restore() {
    theApplication->showSplashMessage("Restoring camera configuration", 0);
    const WaitCursor busy;
    // Declared outside the locked block, so that the old cameras and groups are destroyed after
    // the mutex has been released.
    Cameras removed;
    CameraGroups removedGroups;
    {
        const std::lock_guard lock(m_impl->mutex);
        removed.swap(m_impl->cameras);
        removedGroups.swap(m_impl->groups);
    }
    const ConfigurationFile file(storedGroup);
    m_impl->restoreCameras(file);
    const int count = cameraCount(false);
    theApplication->showSplashMessage(
        QStringLiteral("Created %1 camera%2").arg(count).arg(count == 1 ? "" : "s"), 0);
    // The groups are connected after they have been restored, because the signal handler belongs
    // to the manager and isn't stored with them.
    m_impl->restoreGroups(file);
    for (const auto& [key, group] : cameraGroups())
        m_impl->connectGroup(group);
}

void CameraManager::Impl::restoreCameras(const ConfigurationFile& file) {
    unreadableCameras.clear();
    for (const ConfigurationFile::Values& stored : file.list(storedCameras)) {
        // A missing or malformed key converts to 0, which is refused below.
        const CameraKey key = stored.value("Key").toULongLong();
        bool isRestored = false;
        try {
            const auto settings =
                Camera::Settings::fromArchive(stored.value("Settings").toString().toStdString());
            // The order matters: the camera, and with it the driver, is created only if the key is
            // usable. A second entry with the same key is treated like an unreadable one, so it
            // doesn't replace the first.
            isRestored = key != 0 && !manager.hasCamera(key) && makeCamera(settings, key);
        } catch (const std::exception&) {
        }
        if (isRestored)
            continue;
        unreadableCameras += stored;
        showMessage(Common::Log::Error,
                    Common::text("Failed to restore local camera (key: ", std::hex, key, ")"));
    }
    if (!unreadableCameras.isEmpty())
        askToRemoveUnreadable();
}

/// Asks whether to remove the cameras that can't be read. Otherwise, they would be reported each time the
/// program starts.
void CameraManager::Impl::askToRemoveUnreadable() {
    const int count = unreadableCameras.size();
    const QString text =
        count == 1 ? QStringLiteral("A stored camera could not be restored. Remove it?")
                   : QStringLiteral("%1 stored cameras could not be restored. Remove them?").arg(count);
    if (!Questions::instance().ask(QCoreApplication::applicationName(), text, false))
        return;
    unreadableCameras.clear();
    // Set here instead of by `cameraSettingsChanged`, which does nothing until the application is
    // initialized. Without this, the removed entries would stay in the file until some other
    // change is saved.
    isModified = true;
    saveSoon.start();
}

void CameraManager::Impl::restoreGroups(const ConfigurationFile& file) {
    // The stored value is put aside first and cleared only after it has been parsed. If parsing
    // throws, it is still there for `saveGroups` to write back.
    unreadableGroups = file.value(storedCameraGroups);
    if (unreadableGroups.isNull())
        return;
    try {
        CameraGroups restored = cameraGroupsFromArchive(unreadableGroups.toString().toStdString());
        unreadableGroups.clear();
        // Locked after the parsing, so that other threads wait just for the merge.
        const std::lock_guard lock(mutex);
        groups.merge(restored);
    } catch (...) {
        showMessage(Common::Log::Error, Common::text("Failed to restore locally-stored camera groups. ",
                                                     Common::currentExceptionText()));
    }
}

void CameraManager::Impl::cameraSettingsChanged() {
    if (!isInitialized())
        return;
    isModified = true;
    saveSoon.start();
}

void CameraManager::save(bool markModified) {
    // With true, the file is always written. With false, it is written only if an earlier change
    // hasn't been saved.
    m_impl->isModified |= markModified;
    if (!m_impl->isModified)
        return;
    // This save includes the changes the timer was waiting for, so a second one isn't needed.
    m_impl->saveSoon.stop();
    ConfigurationFile file(storedGroup);
    m_impl->saveCameras(file);
    m_impl->saveGroups(file);
    m_impl->isModified = false;
}

void CameraManager::Impl::saveCameras(ConfigurationFile& file) const {
    QVector<ConfigurationFile::Values> stored;
    // Read without the mutex. That works because the map is changed on the main thread only, and
    // saving happens there too.
    for (const auto& [key, camera] : cameras) {
        try {
            stored.push_back({{"Key", qulonglong(key)},
                              {"Settings", QString::fromStdString(camera->settings().toArchive())}});
        } catch (...) {
            showMessage(Common::Log::Error,
                        Common::text("Failed to save a local copy of the settings for camera ", key, ". ",
                                     Common::currentExceptionText()));
        }
    }
    // Added after the readable cameras, so one save can change the order of the entries. Their
    // keys keep them apart.
    stored += unreadableCameras;
    if (stored.isEmpty())
        file.remove(storedCameras);
    else
        file.setList(storedCameras, stored);
}

void CameraManager::Impl::saveGroups(ConfigurationFile& file) const {
    file.remove(storedCameraGroups);
    try {
        // The unreadable value takes precedence, but no group is lost by that: `groups` is empty
        // while it is set, because `addCameraGroup` clears it.
        file.setValue(storedCameraGroups, unreadableGroups.isNull()
                                              ? QString::fromStdString(toArchive(groups))
                                              : unreadableGroups);
    } catch (...) {
        showMessage(Common::Log::Error, Common::text("Failed to save a local copy of camera groups. ",
                                                     Common::currentExceptionText()));
    }
}

// Live cameras

CameraKey CameraManager::addCamera(const Camera::Settings& settings) {
    const CameraKey key = drawKey(cameras(false));
    // 0 tells the caller that the camera couldn't be created. The reason has already been shown by
    // `makeCamera`.
    return insertCamera(settings, key) ? key : 0;
}

bool CameraManager::insertCamera(const Camera::Settings& settings, CameraKey key) {
    // A key that is already present counts as success, but `settings` is ignored then. The
    // existing camera keeps its own.
    if (hasCamera(key))
        return true;
    if (!m_impl->makeCamera(settings, key))
        return false;
    if (isInitialized()) {
        emit sigCameraMapChanged();
        save(true);
    }
    return true;
}

bool CameraManager::Impl::makeCamera(const Camera::Settings& settings, CameraKey key) {
    CameraHandle camera;
    try {
        // Must run without the mutex, because `freeDeviceIndex` locks it and a `std::mutex` can't
        // be locked twice by the same thread.
        camera = boost::make_shared<Camera>(key, settings, manager.freeDeviceIndex());
    } catch (...) {
        showMessage(Common::Log::Warning, "Failed to load camera " + Common::currentExceptionText());
        return false;
    }
    // The camera's changes start the save timer instead of saving at once. They are connected
    // after construction, so signals emitted by the constructor don't count as changes.
    const auto noteChange = [this] { cameraSettingsChanged(); };
    connect(camera.get(), &Camera::sigChanged, &manager, noteChange);
    connect(camera.get(), &Camera::sigConversionChanged, &manager, noteChange);
    connect(camera.get(), &Camera::sigLiveSettingsChanged, &manager, noteChange);
    const std::lock_guard lock(mutex);
    cameras.emplace(key, camera);
    return true;
}

void CameraManager::deleteCameras(const std::set<CameraKey>& cameras) {
    // Holds the cameras until the function returns. Otherwise, the last handle could go away
    // inside the loop, and the driver would be closed with the mutex locked.
    std::vector<CameraHandle> removed;
    std::size_t removedGroups;
    {
        const std::lock_guard lock(m_impl->mutex);
        for (const CameraKey key : cameras)
            if (const auto node = m_impl->cameras.extract(key))
                removed.push_back(node.mapped());
        // Removes the cameras from the groups as well and drops the groups that are empty
        // afterwards. Deleting {1, 2} erases a group of {1, 2} and leaves {3} of a group of {2,
        // 3}. The groups must stay quiet here: `sigChanged` would run slots while the mutex is
        // locked, and a slot that looks up a camera would lock it again.
        removedGroups = std::erase_if(m_impl->groups, [&](const auto& entry) {
            entry.second->removeCameras(cameras, true);
            return entry.second->cameraKeys().empty();
        });
    }
    if (!isInitialized())
        return;
    // Saves once for all cameras and groups, before the signals let other objects react.
    save(true);
    for (const CameraHandle& camera : removed)
        dismissMessages(camera->key());
    if (removedGroups > 0)
        emit sigCameraGroupMapChanged();
    emit sigCameraMapChanged();
}

namespace {

[[noreturn]] void raiseInvalidCamera(CameraKey key) {
    Common::raiseUnlogged(Common::text("Invalid camera (key:", std::hex, key, ")"));
}

} // namespace

CameraHandle CameraManager::camera(CameraKey key) const {
    const std::lock_guard lock(m_impl->mutex);
    // Searches the live cameras first, then the review cameras. `raiseInvalidCamera` is
    // `[[noreturn]]`, so the function needs no return value after it.
    for (const Cameras* cameras : {&m_impl->cameras, &m_impl->reviewCameras})
        if (const auto found = cameras->find(key); found != cameras->end())
            return found->second;
    raiseInvalidCamera(key);
}

bool CameraManager::hasCamera(CameraKey key) const {
    const std::lock_guard lock(m_impl->mutex);
    // Looks at live cameras only. The key of a review camera gives false here, although `camera`
    // finds it.
    return m_impl->cameras.count(key) > 0;
}

int CameraManager::cameraCount(bool review) const {
    const std::lock_guard lock(m_impl->mutex);
    return static_cast<int>(m_impl->map(review).size());
}

std::map<CameraKey, CameraHandle> CameraManager::cameras(bool review) const {
    const std::lock_guard lock(m_impl->mutex);
    // Returns a copy. Callers can loop over it and call the cameras without the lock, and its
    // handles keep the cameras alive if they are deleted meanwhile.
    return m_impl->map(review);
}

CameraKey CameraManager::findCamera(const QString& name) const {
    return keyOfName(cameras(false), name);
}

bool CameraManager::isCameraNameUnique(const CameraHandle& camera, const QString& name) const {
    const Cameras all = cameras(false);
    return std::none_of(all.begin(), all.end(), [&](const auto& entry) {
        // The camera itself is left out, so keeping its present name is allowed.
        return entry.second != camera && entry.second->name() == name;
    });
}

QString CameraManager::uniqueCameraName(const QString& base) const {
    QString name = base;
    // If "Cam" and "Cam_2" are taken, the result is "Cam_3". A free base name is returned
    // unchanged.
    for (int n = 2; findCamera(name) != 0; ++n)
        name = base + '_' + QString::number(n);
    return name;
}

std::set<CameraKey> CameraManager::liveCamerasWithDriverFlag() const {
    std::set<CameraKey> keys;
    for (const auto& [key, camera] : cameras(false))
        if (camera->driverFlag())
            keys.insert(key);
    return keys;
}

int CameraManager::freeDeviceIndex() const {
    std::set<int> taken;
    for (const auto& [key, camera] : cameras(false))
        taken.insert(camera->deviceIndex());
    // Finds the lowest index not in use: with 0, 1 and 3 taken, the result is 2. The index of a
    // deleted camera is therefore used again.
    int index = 0;
    while (taken.count(index))
        ++index;
    return index;
}

void CameraManager::onStartOperation(Operation operation, CameraKey key) {
    // Both kinds of cameras are told, whatever `key` is. The key of the operation is passed on,
    // not the camera's own key from the map.
    for (const bool review : {false, true})
        for (const auto& [own, camera] : cameras(review))
            camera->onStartOperation(operation, key);
}

void CameraManager::onStopOperation(Operation operation, CameraKey key) {
    for (const bool review : {false, true})
        for (const auto& [own, camera] : cameras(review))
            camera->onStopOperation(operation, key);
}

void CameraManager::onPauseRecord(CameraKey key, bool paused) {
    // Review cameras are left out, because pausing concerns recording, which only live cameras do.
    for (const auto& [own, camera] : cameras(false))
        camera->onPauseRecord(key, paused);
}

void CameraManager::onApplicationStateChanged() {
    if (!isInitialized())
        return;
    // Makes up for the signals that were held back during the start. They are also emitted at
    // later state changes, so receivers must cope with maps that haven't changed.
    emit sigCameraMapChanged();
    emit sigReviewCameraMapChanged();
    emit sigCameraGroupMapChanged();
}

// Review cameras

CameraKey CameraManager::addReviewCamera(const Lumetra::ExportFilter::CameraDataHandle& stream,
                                         const boost::shared_ptr<FileSink>& reader) {
    const CameraHandle camera = boost::make_shared<Camera>(stream, reader);
    {
        const std::lock_guard lock(m_impl->mutex);
        m_impl->reviewCameras.emplace(camera->key(), camera);
    }
    // Emitted after the lock is released, because a slot that reads the cameras locks the same
    // mutex.
    emit sigReviewCameraMapChanged();
    return camera->key();
}

void CameraManager::clearReviewCameras() {
    // Keeps the cameras alive until the signal has been handled, so receivers can let go of them
    // first.
    Cameras removed;
    {
        const std::lock_guard lock(m_impl->mutex);
        removed.swap(m_impl->reviewCameras);
    }
    emit sigReviewCameraMapChanged();
}

CameraHandle CameraManager::reviewCamera(CameraKey key) const {
    const std::lock_guard lock(m_impl->mutex);
    // Unlike `camera`, this refuses the key of a live camera.
    const auto found = m_impl->reviewCameras.find(key);
    if (found == m_impl->reviewCameras.end())
        raiseInvalidCamera(key);
    return found->second;
}

CameraKey CameraManager::findReviewCamera(const QString& name) const {
    return keyOfName(cameras(true), name);
}

// Groups

void CameraManager::Impl::groupsChanged() {
    if (!isInitialized())
        return;
    manager.save(true);
    emit manager.sigCameraGroupMapChanged();
}

void CameraManager::Impl::connectGroup(const CameraGroup::Handle& group) {
    connect(group.get(), &CameraGroup::sigChanged, &manager, [this] {
        // A change within a group is only saved. `sigCameraGroupMapChanged` is for groups that are
        // added or removed.
        if (isInitialized())
            manager.save(true);
    });
}

std::uint64_t CameraManager::addCameraGroup(const QString& name, const std::set<CameraKey>& cameras) {
    const auto group = boost::make_shared<CameraGroup>(name);
    // Filled before it is connected, so that the `sigChanged` from `addCameras` doesn't cause a
    // save while the group isn't in the map yet.
    group->addCameras(cameras);
    m_impl->connectGroup(group);
    std::uint64_t key;
    {
        const std::lock_guard lock(m_impl->mutex);
        // The key is drawn under the same lock as the insertion, so it is still free when
        // `emplace` uses it.
        key = drawKey(m_impl->groups);
        m_impl->groups.emplace(key, group);
    }
    // Must come before `groupsChanged`. Its save would otherwise write the old unreadable value
    // instead of the new group.
    m_impl->unreadableGroups.clear();
    m_impl->groupsChanged();
    return key;
}

bool CameraManager::removeCameraGroup(std::uint64_t key) {
    bool wasThere;
    {
        const std::lock_guard lock(m_impl->mutex);
        // Removes the group only; its cameras stay in the manager.
        wasThere = m_impl->groups.erase(key) > 0;
    }
    if (wasThere)
        m_impl->groupsChanged();
    return wasThere;
}

CameraGroup::Handle CameraManager::cameraGroup(std::uint64_t key) const {
    const std::lock_guard lock(m_impl->mutex);
    const auto found = m_impl->groups.find(key);
    if (found == m_impl->groups.end())
        Common::raiseUnlogged(Common::text("Invalid camera group (Key:", key, ")"));
    return found->second;
}

CameraGroups CameraManager::cameraGroups() const {
    const std::lock_guard lock(m_impl->mutex);
    return m_impl->groups;
}

std::optional<std::uint64_t> CameraManager::findCameraGroup(const QString& name) const {
    // Loops over a copy of the map, so the mutex isn't held while the names are compared. If names
    // are repeated, the group with the lowest key is returned.
    for (const auto& [key, group] : cameraGroups())
        if (group->name() == name)
            return key;
    return {};
}

QString CameraManager::newCameraGroupName() const {
    // Takes the first free number: if groups 1 and 3 exist, the name is "Camera Group 2". The loop
    // ends because the number of groups is finite.
    for (int n = 1;; ++n) {
        const QString name = QStringLiteral("Camera Group %1").arg(n);
        if (!findCameraGroup(name))
            return name;
    }
}

} // namespace Ostrel
