/*
 * Compares the cameras that should acquire with those that do, stops the surplus ones and starts
 * the missing ones. Drivers may process events during both steps, so a new request can arrive in
 * the middle of another. An update that comes then is put on a list and run later from the event
 * loop, while a stop takes effect at once and is noted, so that the start under way leaves those
 * cameras out. The retry timer and the end of a suspension both lead back to the same comparison.
 */
#include "application/engine/cameras/live_cameras.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/operation_manager.h"

#include <boost/make_shared.hpp>

#include <QScopedValueRollback>

#include <algorithm>
#include <iterator>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds retryDelay(2500);

std::map<CameraKey, CameraHandle> liveCameras() {
    CameraManager* const cameras = theApplication ? theApplication->cameraManager() : nullptr;
    return cameras ? cameras->cameras(false) : std::map<CameraKey, CameraHandle>();
}

} // namespace

LiveCameras::Suspension::Suspension(LiveCameras& live, std::set<CameraKey> cameras)
    : m_live(live), m_cameras(std::move(cameras)) {
    // Register the suspension before stopping anything. A start that is under way then finds it
    // through `isSuspended`, even for a camera that isn't armed yet.
    m_live.m_suspensions.insert(this);
    std::set<CameraKey> suspended = m_live.acquiring();
    suspended.insert(m_live.m_prepared.begin(), m_live.m_prepared.end());
    std::erase_if(suspended, [this](CameraKey key) { return !m_live.isSuspended(key); });
    m_live.stop(suspended);
}

LiveCameras::Suspension::~Suspension() {
    m_live.m_suspensions.erase(this);
    // Try the cameras that failed to start again: the change for which they were suspended may have fixed the
    // cause.
    std::erase_if(m_live.m_failedCameras,
                  [this](CameraKey key) { return m_cameras.count(key) || m_cameras.count(0); });
    m_live.updateAcquisitions(false);
}

LiveCameras::LiveCameras(OperationManager& manager) : m_manager(manager) {
    m_retry.setSingleShot(true);
    m_retry.setInterval(retryDelay);
    // The timer is single-shot and runs again only after another failure. Clearing the set is what
    // lets `updateAcquisitions` try these cameras again.
    QObject::connect(&m_retry, &QTimer::timeout, &m_retry, [this] {
        m_failedCameras.clear();
        updateAcquisitions(true);
    });
}

LiveCameras::~LiveCameras() = default;

bool LiveCameras::isAcquiring(CameraKey camera) const {
    return camera == 0 ? !m_acquisitions.empty() : m_acquisitions.count(camera) > 0;
}

bool LiveCameras::isSuspended(CameraKey camera) const {
    return std::any_of(m_suspensions.begin(), m_suspensions.end(), [camera](const Suspension* suspension) {
        return suspension->m_cameras.count(camera) || suspension->m_cameras.count(0);
    });
}

boost::shared_ptr<FrameSource> LiveCameras::acquisition(CameraKey camera) const {
    const auto found = m_acquisitions.find(camera);
    return found == m_acquisitions.end() ? nullptr : found->second.frames;
}

bool LiveCameras::hasKeyFrame(CameraKey camera) const {
    const auto found = m_acquisitions.find(camera);
    return found != m_acquisitions.end() && found->second.frames->hasKeyFrame();
}

void LiveCameras::removeFrameListener(CameraKey camera, NotifyCameraFrame* receiver) {
    if (const auto running = acquisition(camera))
        running->removeFrameListener(receiver);
    // `acquisition` no longer finds a camera that is being stopped. `frames` is null if the camera
    // had no running acquisition, for example because its driver was only armed.
    for (const Acquisition& ending : m_ending)
        if (ending.frames && ending.camera->key() == camera)
            ending.frames->removeFrameListener(receiver);
}

bool LiveCameras::start(const std::set<CameraKey>& keys, bool forRecording, bool quiet) {
    if (m_isClosed)
        return true;
    const QScopedValueRollback starting(m_stoppedDuringStart, std::optional(std::set<CameraKey>()));
    std::map<CameraKey, CameraHandle> cameras = liveCameras();
    std::erase_if(cameras, [&](const auto& entry) {
        return !keys.count(entry.first) || isAcquiring(entry.first) || isSuspended(entry.first);
    });

    for (const auto& [key, camera] : cameras)
        emit m_manager.sigStartOperation(Operation::Live, key);
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverBeforePrepare(forRecording);
    std::set<CameraKey> notStarted;
    // An event that is processed in `prepareAcquisition` may create a suspension. It finds the
    // cameras armed so far in `m_prepared` and stops them.
    for (const auto& [key, camera] : cameras)
        (camera->prepareAcquisition(forRecording, quiet) ? m_prepared : notStarted).insert(key);
    m_prepared.clear();
    // Only cameras that couldn't be prepared count as failed. Those that were stopped or suspended
    // in the meantime join `notStarted` further down, so they aren't held back as failed later.
    m_failedCameras.insert(notStarted.begin(), notStarted.end());
    // A running timer isn't restarted, so further failures don't delay the retry: if one camera
    // fails at 0 s and another at 1 s, both are tried again at 2.5 s.
    if (!notStarted.empty() && !m_retry.isActive())
        m_retry.start();
    for (const auto& [key, camera] : cameras)
        if (m_stoppedDuringStart->count(key) || isSuspended(key))
            notStarted.insert(key);
    std::erase_if(cameras, [&](const auto& entry) { return notStarted.count(entry.first) > 0; });
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverStarted(forRecording);

    for (const auto& [key, camera] : cameras)
        m_acquisitions[key] = {camera, boost::make_shared<Acquire>(camera, true)};
    for (const auto& [key, camera] : cameras)
        Displays::instance().showFrames(key, *m_acquisitions[key].frames);
    // The recording must get the first frame, because with H.264, later frames can't be decoded without it.
    // If one of its cameras failed to start, the recording can't start either, so it gets no frames.
    if ((notStarted.empty() || !forRecording) && m_startCallback)
        m_startCallback(keysOf(cameras));
    for (const auto& [key, camera] : cameras)
        m_acquisitions[key].frames->release();

    // These cameras were announced with `sigStartOperation`, so they need the stop signal, too.
    // Even with an empty set, this call schedules the actions that were postponed during the
    // start.
    stop(notStarted);
    return notStarted.empty();
}

void LiveCameras::postponeAction(std::function<void()> action) {
    if (!m_isClosed)
        m_postponedActions.push_back(std::move(action));
}

void LiveCameras::runPostponedActions() {
    // The exchange empties the list before the first action runs, so an action that is postponed
    // again goes into the new list, not the one being iterated. With `m_retry` as the context,
    // nothing runs once this object is destroyed.
    if (!m_postponedActions.empty())
        QTimer::singleShot(0, &m_retry, [this] {
            // If cameras are being started or stopped by then, the action is postponed again.
            for (const auto& action : std::exchange(m_postponedActions, {}))
                action();
        });
}

void LiveCameras::stop(const std::set<CameraKey>& keys) {
    if (m_stoppedDuringStart)
        m_stoppedDuringStart->insert(keys.begin(), keys.end());
    const std::map<CameraKey, CameraHandle> cameras = liveCameras();
    std::list<Acquisition> stopping;
    for (const CameraKey key : keys) {
        // Once the entry is out of the map, `isAcquiring` returns false for code that runs in
        // events during the wait. A camera that is only armed has no entry, but its driver must
        // still be ended.
        if (const auto running = m_acquisitions.extract(key))
            stopping.push_back(running.mapped());
        else if (const auto camera = cameras.find(key); camera != cameras.end())
            stopping.push_back({camera->second, nullptr});
    }
    // Tell all drivers to stop before waiting for any of them. This way, the wait only takes as long as the
    // slowest driver.
    for (const Acquisition& acquisition : stopping)
        if (acquisition.frames)
            acquisition.frames->requestStop();
    for (const Acquisition& acquisition : stopping)
        acquisition.camera->abortDriverWait();
    {
        const QScopedValueRollback rollback(m_isStopping, true);
        // Windows may close while this function waits. They can then still be removed from these
        // acquisitions.
        const auto ending = m_ending.insert(m_ending.end(), stopping.begin(), stopping.end());
        for (const Acquisition& acquisition : stopping)
            if (acquisition.frames)
                acquisition.frames->wait();
        for (const Acquisition& acquisition : stopping)
            acquisition.camera->endAcquisition();
        // A nested `stop` may have added and removed its own entries during the wait. Iterators of
        // a list stay valid then, so this removes exactly the entries of this call.
        m_ending.erase(ending, std::next(ending, std::ptrdiff_t(stopping.size())));
    }

    for (const CameraKey key : keys)
        emit m_manager.sigStopOperation(Operation::Live, key);
    runPostponedActions();
}

void LiveCameras::updateAcquisitions(bool quiet) {
    if (!theApplication || m_isClosed)
        return;
    if (isBusy()) {
        postponeAction([this, quiet] { updateAcquisitions(quiet); });
        return;
    }
    std::set<CameraKey> shown, wanted, unwanted = acquiring();
    if (theApplication->isRecordPerspective())
        shown = Displays::instance().visibleCameras();
    for (const auto& [key, camera] : liveCameras())
        if (shown.count(key) || m_manager.isRecording(key))
            wanted.insert(key);
    // Remove the cameras that aren't wanted at the moment. They are then tried immediately when they are
    // wanted again.
    std::erase_if(m_failedCameras, [&](CameraKey key) { return !wanted.count(key); });
    // This must come before the failed cameras are taken out of `wanted`. Otherwise, a camera that
    // failed earlier but was then started directly would be stopped.
    std::erase_if(unwanted, [&](CameraKey key) { return wanted.count(key) > 0; });
    std::erase_if(wanted, [this](CameraKey key) { return m_failedCameras.count(key) > 0; });
    stop(unwanted);
    // For example, if 1 and 2 are acquiring, 2, 3 and 4 are wanted and 4 has failed, `stop` gets
    // 1, and `start` gets 2 and 3 but only starts 3.
    start(wanted, false, quiet);
}

} // namespace Ostrel
