#include "application/engine/review/review_control.h"

#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/review_time_line.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

namespace {

/// Returns true if a camera has a frame later than `time` and not later than `stop`.
bool hasFrameBetween(const std::map<CameraKey, CameraHandle>& cameras, Common::Timestamp time,
                     Common::Timestamp stop) {
    return std::ranges::any_of(cameras, [&](const auto& entry) {
        std::uint64_t number = 0;
        Common::Timestamp next;
        if (!entry.second->frameNumberAtTime(time, &number, &next))
            return false;
        while (next <= time && entry.second->frameTime(++number, &next)) {
        }
        return next > time && next <= stop;
    });
}

/// Returns true if there is a frame after the current time, or nothing if the user cancels.
std::optional<bool> hasFrameAhead(const ReviewManager::Span& span) {
    const auto cameras = theApplication->cameraManager()->cameras(true);
    return runWithProgress("Starting the review",
                           [=] { return hasFrameBetween(cameras, span.current, span.stop); });
}

} // namespace

ReviewControl::ReviewControl(OperationManager& manager) : m_manager(manager) {}

bool ReviewControl::isReviewing(CameraKey camera) const {
    return camera == 0 ? !m_playbacks.empty() : m_playbacks.count(camera) > 0;
}

boost::shared_ptr<FrameSource> ReviewControl::playback(CameraKey camera) const {
    const auto found = m_playbacks.find(camera);
    return found == m_playbacks.end() ? nullptr : found->second;
}

void ReviewControl::start(bool applyStartFromBeginning) {
    const auto raiseBusy = [](const char* reason) {
        Common::raiseUnlogged(Common::text("Can't start review. The application is ", reason, '.'));
    };
    if (m_clock)
        raiseBusy("already reviewing");
    if (m_manager.isRecording(0))
        raiseBusy("recording");
    if (m_manager.isExporting(0))
        raiseBusy("exporting");
    if (m_manager.isAcquiring(0))
        raiseBusy("acquiring");
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    if (!recording)
        Common::raiseUnlogged("Cannot start review because no recording is selected.");
    const auto streams = recording->cameraData;
    if (!streams)
        Common::raiseUnlogged("Cannot start review because the recording has no cameras.");

    ReviewTimeLine& timeLine = ReviewTimeLine::instance();
    ReviewManager::Span span = timeLine.span();
    const bool fromBeginning = applyStartFromBeginning && theApplication->reviewSettings().StartFromBeginning;
    const std::optional<bool> isAhead = fromBeginning ? false : hasFrameAhead(span);
    if (!isAhead)
        return;
    if (!*isAhead)
        span.current = span.start;
    if (m_clock || theApplication->recordingsManager()->activeRecordingInfo() != recording)
        return;
    m_clock = boost::make_shared<ReviewManager>(span);
    timeLine.attachClock(*m_clock);
    // A slot connected to `sigStartOperation` may process events, and the whole review may end in the
    // meantime.
    for (const auto& stream : *streams)
        if (m_clock)
            play(stream);
    // Add the displays only now, because a stream starts to play as soon as it has a receiver, and all
    // streams must exist by then.
    for (const auto& [camera, playback] : std::map(m_playbacks))
        Displays::instance().showFrames(camera, *playback);
    if (m_playbacks.empty()) {
        m_clock.reset();
        timeLine.reviewStopped();
    }
}

void ReviewControl::play(const Lumetra::ExportFilter::CameraDataHandle& stream) {
    const CameraKey camera = reviewCameraKey(*stream);
    try {
        const auto playback = boost::make_shared<Review>(
            m_clock, theApplication->cameraManager()->reviewCamera(camera), stream);
        QObject::connect(playback.get(), &Review::sigFinished, &m_manager,
                         [this](CameraKey finished) { stop({finished}); });
        m_playbacks[camera] = playback;
    } catch (...) {
        showMessage(Common::Log::Error,
                    Common::text("Review failed to start for camera ", stream->name.toStdString(), ". ",
                                 Common::currentExceptionText()));
        return;
    }
    emit m_manager.sigStartOperation(Operation::Review, camera);
}

void ReviewControl::stopAll() {
    std::set<CameraKey> cameras;
    for (const auto& [camera, playback] : m_playbacks)
        cameras.insert(camera);
    stop(cameras);
}

void ReviewControl::stop(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> ended;
    for (const CameraKey camera : cameras)
        if (isReviewing(camera) && camera != 0)
            ended.insert(camera);
    if (ended.empty())
        return;
    for (const CameraKey camera : ended)
        for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
            if (display->isShown())
                display->blockFrames();
    std::vector<std::future<void>> ends;
    for (const CameraKey camera : ended)
        ends.push_back(end(camera));
    if (!m_clock->isWatched()) {
        // No display shows the remaining streams. They would never end, so stop them, too.
        while (!m_playbacks.empty()) {
            const CameraKey camera = m_playbacks.begin()->first;
            ended.insert(camera);
            ends.push_back(end(camera));
        }
        // The clock may exist longer than the application and its windows.
        theApplication->disconnect(m_clock.get());
        ReviewTimeLine::instance().detachClock(*m_clock);
        destroyInBackground(std::exchange(m_clock, nullptr));
    }
    // Wait for a moment. Most reviews end immediately, and their threads no longer read the recording then.
    const auto latest = std::chrono::steady_clock::now() + std::chrono::milliseconds(100);
    for (const std::future<void>& isEnded : ends)
        isEnded.wait_until(latest);
    for (const CameraKey camera : ended)
        emit m_manager.sigStopOperation(Operation::Review, camera);
    // A slot connected to this signal may have started the next review.
    if (!m_clock)
        ReviewTimeLine::instance().reviewStopped();
}

std::future<void> ReviewControl::end(CameraKey camera) {
    boost::shared_ptr<Review> playback = std::move(m_playbacks.extract(camera).mapped());
    playback->requestStop();
    return destroyInBackground(std::move(playback));
}

} // namespace Ostrel
