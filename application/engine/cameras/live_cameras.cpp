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

LiveCameras::Hold::Hold(LiveCameras& live, std::set<CameraKey> cameras)
    : m_live(live), m_cameras(std::move(cameras)) {
    m_live.m_holds.insert(this);
    std::set<CameraKey> held = m_live.acquiring();
    held.insert(m_live.m_prepared.begin(), m_live.m_prepared.end());
    std::erase_if(held, [this](CameraKey key) { return !m_live.isHeld(key); });
    m_live.stop(held);
}

LiveCameras::Hold::~Hold() {
    m_live.m_holds.erase(this);
    // Whatever has changed meanwhile may be what they lacked.
    std::erase_if(m_live.m_refused,
                  [this](CameraKey key) { return m_cameras.count(key) || m_cameras.count(0); });
    m_live.followDisplays(false);
}

LiveCameras::LiveCameras(OperationManager& manager) : m_manager(manager) {
    m_retry.setSingleShot(true);
    m_retry.setInterval(retryDelay);
    QObject::connect(&m_retry, &QTimer::timeout, &m_retry, [this] {
        m_refused.clear();
        followDisplays(true);
    });
}

LiveCameras::~LiveCameras() = default;

bool LiveCameras::isAcquiring(CameraKey camera) const {
    return camera == 0 ? !m_acquisitions.empty() : m_acquisitions.count(camera) > 0;
}

bool LiveCameras::isHeld(CameraKey camera) const {
    return std::any_of(m_holds.begin(), m_holds.end(), [camera](const Hold* hold) {
        return hold->m_cameras.count(camera) || hold->m_cameras.count(0);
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
    for (const Acquisition& ending : m_ending)
        if (ending.frames && ending.camera->key() == camera)
            ending.frames->removeFrameListener(receiver);
}

bool LiveCameras::start(const std::set<CameraKey>& keys, bool forRecording, bool quiet) {
    if (m_isClosed)
        return true;
    const QScopedValueRollback starting(m_stoppedMeanwhile, std::optional(std::set<CameraKey>()));
    std::map<CameraKey, CameraHandle> cameras = liveCameras();
    std::erase_if(cameras, [&](const auto& entry) {
        return !keys.count(entry.first) || isAcquiring(entry.first) || isHeld(entry.first);
    });

    for (const auto& [key, camera] : cameras)
        emit m_manager.sigStartOperation(Operation::Live, key);
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverBeforePrepare(forRecording);
    std::set<CameraKey> refused;
    for (const auto& [key, camera] : cameras)
        (camera->prepareAcquisition(forRecording, quiet) ? m_prepared : refused).insert(key);
    m_prepared.clear();
    m_refused.insert(refused.begin(), refused.end());
    if (!refused.empty() && !m_retry.isActive())
        m_retry.start();
    for (const auto& [key, camera] : cameras)
        if (m_stoppedMeanwhile->count(key) || isHeld(key))
            refused.insert(key);
    std::erase_if(cameras, [&](const auto& entry) { return refused.count(entry.first) > 0; });
    for (const auto& [key, camera] : cameras)
        camera->notifyDriverStarted(forRecording);

    for (const auto& [key, camera] : cameras)
        m_acquisitions[key] = {camera, boost::make_shared<Acquire>(camera, true)};
    for (const auto& [key, camera] : cameras)
        Displays::instance().showFrames(key, *m_acquisitions[key].frames);
    // A recording needs the first one: with H.264 nothing can be shown without it. One that can't begin
    // gets none.
    if ((refused.empty() || !forRecording) && m_attachRecordings)
        m_attachRecordings(keysOf(cameras));
    for (const auto& [key, camera] : cameras)
        m_acquisitions[key].frames->release();

    stop(refused);
    return refused.empty();
}

void LiveCameras::afterwards(std::function<void()> action) {
    if (!m_isClosed)
        m_afterwards.push_back(std::move(action));
}

void LiveCameras::doPostponed() {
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
    std::list<Acquisition> stopping;
    for (const CameraKey key : keys) {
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
        // Windows may close meanwhile.
        const auto ending = m_ending.insert(m_ending.end(), stopping.begin(), stopping.end());
        for (const Acquisition& acquisition : stopping)
            if (acquisition.frames)
                acquisition.frames->wait();
        for (const Acquisition& acquisition : stopping)
            acquisition.camera->endAcquisition();
        m_ending.erase(ending, std::next(ending, std::ptrdiff_t(stopping.size())));
    }

    for (const CameraKey key : keys)
        emit m_manager.sigStopOperation(Operation::Live, key);
    doPostponed();
}

void LiveCameras::followDisplays(bool quiet) {
    if (!theApplication || m_isClosed)
        return;
    if (isBusy()) {
        afterwards([this, quiet] { followDisplays(quiet); });
        return;
    }
    std::set<CameraKey> shown, wanted, unwanted = acquiring();
    if (theApplication->isRecordPerspective())
        shown = Displays::instance().visibleCameras();
    for (const auto& [key, camera] : liveCameras())
        if (shown.count(key) || m_manager.isRecording(key))
            wanted.insert(key);
    // A camera that was unwanted for a while is asked at once when it is wanted again.
    std::erase_if(m_refused, [&](CameraKey key) { return !wanted.count(key); });
    std::erase_if(unwanted, [&](CameraKey key) { return wanted.count(key) > 0; });
    std::erase_if(wanted, [this](CameraKey key) { return m_refused.count(key) > 0; });
    stop(unwanted);
    start(wanted, false, quiet);
}

} // namespace Ostrel
