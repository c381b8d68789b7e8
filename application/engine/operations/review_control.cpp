/*
 * Plays the active recording back, with one playback for each camera stream and one clock that
 * creates and releases them all. `m_clock` marks a review in progress; it is made before the first
 * playback and dropped after the last. A playback that finishes by itself takes the same path
 * through `stop` as one ended from outside. Signals can lead back into this class, so the state is
 * updated before they go out and checked again afterwards.
 */
#include "application/engine/operations/review_control.h"

#include "application/engine/announce.h"
#include "application/engine/displays.h"
#include "application/engine/operations/operation_manager.h"

namespace Ostrel {

ReviewControl::ReviewControl(OperationManager& manager) : m_manager(manager) {}

bool ReviewControl::isReviewing(CameraKey camera) const {
    return camera == 0 ? !m_playbacks.empty() : m_playbacks.count(camera) > 0;
}

boost::shared_ptr<FrameSource> ReviewControl::playback(CameraKey camera) const {
    const auto found = m_playbacks.find(camera);
    return found == m_playbacks.end() ? nullptr : found->second;
}

// Each refusal throws before anything has changed, so a failed call leaves nothing to undo.
void ReviewControl::start(bool applyStartFromBeginning) {
    const auto refuse = [](const char* reason) {
        Common::raiseUnlogged(Common::text("Can't start review. The application is ", reason, '.'));
    };
    if (m_clock)
        refuse("already reviewing");
    if (m_manager.isRecording(0))
        refuse("recording");
    if (m_manager.isExporting(0))
        refuse("exporting");
    if (m_manager.isAcquiring(0))
        refuse("acquiring");
    Recordings& recordings = Recordings::instance();
    const auto recording = recordings.activeRecordingInfo();
    if (!recording)
        Common::raiseUnlogged("Cannot start review because no recording is selected.");
    const auto streams = recording->cameraData;
    if (!streams)
        Common::raiseUnlogged("Cannot start review because the recording has no cameras.");

    m_clock = recordings.createReviewClock(applyStartFromBeginning);
    recordings.setReviewing(true);
    // Whoever hears of one may serve events, and with them the end of all.
    for (const auto& stream : *streams)
        if (m_clock)
            play(stream);
    // All are there before the first one plays.
    for (const auto& [camera, playback] : std::map(m_playbacks))
        Displays::instance().showFrames(camera, *playback);
    // Reached when every stream failed or all playbacks have already ended; without this, the next
    // start would be refused as already reviewing.
    if (m_playbacks.empty()) {
        m_clock.reset();
        recordings.setReviewing(false);
    }
}

void ReviewControl::play(const Lumetra::ExportFilter::CameraDataHandle& stream) {
    // Streams count from 0, but camera 0 stands for any, so stream 0 becomes camera 1.
    const CameraKey camera = CameraKey(stream->stream) + 1;
    try {
        const boost::shared_ptr<Playback> playback = m_clock->createPlayback(camera, stream);
        QObject::connect(playback.get(), &Playback::sigFinished, &m_manager,
                         [this](CameraKey finished) { stop({finished}); });
        // Entered before the start signal, so that listeners already find the camera in review. A
        // stream that fails never gets here, and the others go on.
        m_playbacks[camera] = playback;
    } catch (...) {
        announce(Common::Log::Error,
                 Common::text("Review failed to start for camera ", stream->name.toStdString(), ". ",
                              Common::currentExceptionText()));
        return;
    }
    emit m_manager.sigStartOperation(Operation::Review, camera);
}

// Copies the keys first, because `stop` erases from the map.
void ReviewControl::stopAll() {
    std::set<CameraKey> cameras;
    for (const auto& [camera, playback] : m_playbacks)
        cameras.insert(camera);
    stop(cameras);
}

// Cameras without a playback are ignored. Key 0 needs its own check, since `isReviewing(0)`
// answers for any camera and `end` would find no playback under it.
void ReviewControl::stop(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> ended;
    for (const CameraKey camera : cameras)
        if (isReviewing(camera) && camera != 0)
            ended.insert(camera);
    if (ended.empty())
        return;
    // Displays are blocked before any playback is removed, while all of them still exist.
    for (const CameraKey camera : ended)
        for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
            if (display->isShown())
                display->blockFrames();
    // Each call overwrites the number, so only what the clock reports after the last removal
    // decides.
    int playing = 0;
    for (const CameraKey camera : ended)
        playing = end(camera);
    if (playing == 0) {
        // Those that are left nobody watches: they would never end.
        while (!m_playbacks.empty()) {
            const CameraKey camera = m_playbacks.begin()->first;
            ended.insert(camera);
            end(camera);
        }
        // Must follow the loop, because `end` still needs the clock.
        m_clock.reset();
    }
    for (const CameraKey camera : ended)
        emit m_manager.sigStopOperation(Operation::Review, camera);
    // Whoever heard of it may have started the next one.
    if (!m_clock)
        Recordings::instance().setReviewing(false);
}

// The camera must have a playback: `operator[]` would otherwise insert an empty pointer and
// dereference it. The displays are detached before the map lets go of the playback.
int ReviewControl::end(CameraKey camera) {
    for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
        m_playbacks[camera]->removeFrameListener(display);
    m_playbacks.erase(camera);
    return m_clock->removeCamera(camera);
}

} // namespace Ostrel
