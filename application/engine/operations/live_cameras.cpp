/*
 * Starts and stops live acquisitions and keeps the running ones in a map by camera.
 * `followDisplays` compares that map with the cameras that windows show, stops what nobody needs
 * and starts what is missing, with a timer for another attempt after a refusal. Events can come in
 * while drivers start or stop, so `start` notes what is stopped meanwhile, and work that has to
 * wait is run later from the event loop.
 */
#include "application/engine/operations/live_cameras.h"

#include "application/engine/application.h"
#include "application/engine/displays.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/operation_manager.h"

#include <boost/make_shared.hpp>

#include <QScopedValueRollback>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds retryDelay(2500);

std::map<CameraKey, CameraHandle> liveCameras() {
    CameraManager* const cameras = theApplication ? theApplication->cameraManager() : nullptr;
    return cameras ? cameras->cameras(false) : std::map<CameraKey, CameraHandle>();
}

} // namespace

LiveCameras::LiveCameras(OperationManager& manager) : m_manager(manager) {
    // Each failed attempt in `followDisplays` starts it anew, so the attempts end once no camera
    // refuses.
    m_retry.setSingleShot(true);
    m_retry.setInterval(retryDelay);
    QObject::connect(&m_retry, &QTimer::timeout, &m_retry, [this] { followDisplays(true); });
}

LiveCameras::~LiveCameras() = default;

bool LiveCameras::isAcquiring(CameraKey camera) const {
    return camera == 0 ? !m_acquisitions.empty() : m_acquisitions.count(camera) > 0;
}

boost::shared_ptr<FrameSource> LiveCameras::acquisition(CameraKey camera) const {
    const auto found = m_acquisitions.find(camera);
    return found == m_acquisitions.end() ? nullptr : found->second.frames;
}

bool LiveCameras::hasKeyFrame(CameraKey camera) const {
    const auto found = m_acquisitions.find(camera);
    return found != m_acquisitions.end() && found->second.frames->hasKeyFrame();
}

bool LiveCameras::start(const std::set<CameraKey>& keys, bool forRecording,
                        const std::set<CameraKey>& quiet) {
    // Not reported as a refusal, which would have `followDisplays` start the retry timer.
    if (m_isClosed)
        return true;
    // Makes `isBusy` true up to the return, and gives `stop` a place to note cameras that it is
    // asked to stop in between.
    const QScopedValueRollback starting(m_stoppedMeanwhile, std::optional(std::set<CameraKey>()));
    std::map<CameraKey, CameraHandle> cameras = liveCameras();
    std::erase_if(cameras,
                  [&](const auto& entry) { return !keys.count(entry.first) || isAcquiring(entry.first); });

    // Every camera announced here is later either running or among the refused, for which `stop`
    // emits the matching signal.
    for (const auto& [key, camera] : cameras)
        emit m_manager.sigStartOperation(Operation::Live, key);
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverBeforePrepare(forRecording);
    std::set<CameraKey> refused;
    for (const auto& [key, camera] : cameras)
        if (!camera->prepareAcquisition(forRecording, quiet.count(key) > 0))
            refused.insert(key);
    // A camera may have been prepared and then stopped by an event while another one was being
    // prepared. With 1 and 2 starting and 1 stopped meanwhile, 1 counts as refused, 2 runs and the
    // result is false.
    for (const auto& [key, camera] : cameras)
        if (m_stoppedMeanwhile->count(key))
            refused.insert(key);
    std::erase_if(cameras, [&](const auto& entry) { return refused.count(entry.first) > 0; });
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverStarted(forRecording);

    // Displays and recording are attached between here and `release()`, so that they are in place
    // for the first frame.
    for (const auto& [key, camera] : cameras)
        m_acquisitions[key] = {camera, boost::make_shared<Acquire>(camera, true)};
    for (const auto& [key, camera] : cameras)
        Displays::instance().showFrames(key, *m_acquisitions[key].frames);
    // A recording needs the first one: with H.264 nothing can be shown without it.
    if (refused.empty() && m_attachRecordings)
        m_attachRecordings(keysOf(cameras));
    for (const auto& [key, camera] : cameras)
        m_acquisitions[key].frames->release();

    // Also ends cameras that were prepared but have no `Acquire` yet.
    stop(refused);
    return refused.empty();
}

void LiveCameras::afterwards(std::function<void()> action) {
    if (!m_isClosed)
        m_afterwards.push_back(std::move(action));
}

void LiveCameras::doPostponed() {
    // Runs from the event loop, after the current `start` or `stop` has returned. Emptying the
    // list first lets an action call `afterwards` without changing the vector that is being walked
    // through.
    if (!m_afterwards.empty())
        QTimer::singleShot(0, &m_retry, [this] {
            // Each is postponed again when cameras are being started or stopped once more.
            for (const auto& action : std::exchange(m_afterwards, {}))
                action();
        });
}

void LiveCameras::stop(const std::set<CameraKey>& keys) {
    if (m_stoppedMeanwhile)
        m_stoppedMeanwhile->insert(keys.begin(), keys.end());
    const std::map<CameraKey, CameraHandle> cameras = liveCameras();
    std::vector<Acquisition> stopping;
    for (const CameraKey key : keys) {
        // Out of the map before the wait, so `isAcquiring` is false for events served meanwhile. A
        // live camera without an entry, such as one refused in `start`, gets no frames to wait for
        // but is still aborted and ended.
        if (const auto running = m_acquisitions.extract(key))
            stopping.push_back(running.mapped());
        else if (const auto camera = cameras.find(key); camera != cameras.end())
            stopping.push_back({camera->second, nullptr});
    }
    // All are told before anybody is waited for: together they take the time of the slowest.
    for (const Acquisition& acquisition : stopping)
        if (acquisition.frames)
            acquisition.frames->requestStop();
    for (const Acquisition& acquisition : stopping)
        acquisition.camera->abortDriverWait();
    {
        const QScopedValueRollback rollback(m_isStopping, true);
        for (const Acquisition& acquisition : stopping)
            if (acquisition.frames)
                acquisition.frames->wait();
        // Only after every wait above, when no acquisition is using its driver any more.
        for (const Acquisition& acquisition : stopping)
            acquisition.camera->endAcquisition();
    }

    // Emitted for all requested keys, even those that didn't run.
    for (const CameraKey key : keys)
        emit m_manager.sigStopOperation(Operation::Live, key);
    doPostponed();
}

void LiveCameras::followDisplays(bool quiet) {
    if (!theApplication)
        return;
    if (isBusy()) {
        afterwards([this, quiet] { followDisplays(quiet); });
        return;
    }
    std::set<CameraKey> needed, unneeded;
    // In any other perspective nothing is needed, so all acquisitions but those being recorded are
    // stopped.
    if (theApplication->isRecordPerspective())
        needed = Displays::instance().visibleCameras();
    const std::map<CameraKey, CameraHandle> cameras = liveCameras();
    // `cameras.at` below relies on this: it would throw for a key without a live camera.
    std::erase_if(needed, [&](CameraKey key) { return !cameras.count(key); });
    // Erasing does two things: it tells that a running camera is still needed and takes it off the
    // list of those to start. With 1 and 2 running, 2 and 3 shown and nothing recorded, 1 is
    // stopped and 3 started.
    for (const auto& [key, acquisition] : m_acquisitions)
        if (!needed.erase(key) && !m_manager.isRecording(key))
            unneeded.insert(key);
    stop(unneeded);
    std::erase_if(needed, [this](CameraKey key) { return m_manager.isRecording(key); });
    // One act of the user leads here more than once: who is tried again has told his reason.
    std::set<CameraKey> silent = needed;
    if (!quiet)
        std::erase_if(silent, [&](CameraKey key) {
            return !m_retry.isActive() || cameras.at(key)->refusal().isEmpty();
        });
    // No retry is scheduled during a recording, and a pending one isn't put off by starting its
    // timer again.
    if (!start(needed, false, silent) && !m_manager.isRecording(0) && !m_retry.isActive())
        m_retry.start();
}

} // namespace Ostrel
