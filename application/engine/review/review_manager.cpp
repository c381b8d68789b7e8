#include "application/engine/review/review_manager.h"

#include <algorithm>

namespace Ostrel {

namespace {

constexpr Common::Timestamp noTime{};

using Ticks = std::chrono::duration<double, std::ratio<1, Common::Timestamp::ticksPerSecond>>;

} // namespace

ReviewManager::ReviewManager(const Span& span)
    : m_span(span),
      m_settings(theApplication->reviewSettings()),
      m_reviewTime(span.current),
      m_latestTurn(span.current) {
    connect(theApplication.get(), &Application::sigSettingsChanged, this, &ReviewManager::onSettingsChanged);
    connect(this, &ReviewManager::sigReviewTimeNew, this, &ReviewManager::notifyReviewTime,
            Qt::QueuedConnection);
}

// Cameras with receivers

void ReviewManager::addCamera(CameraKey camera) {
    const std::lock_guard lock(m_mutex);
    if (m_cameras.empty()) {
        standAt(m_reviewTime);
        m_latestTurn = m_reviewTime;
    }
    m_cameras[camera] = {Turn{Turn::From, currentTime()}, {}, false};
    wakeAll();
}

void ReviewManager::removeCamera(CameraKey camera) {
    {
        const std::lock_guard lock(m_mutex);
        m_cameras.erase(camera);
        restartIfAllEnded();
        wakeAll();
    }
    // Report the time, so that the time line shows where the review was stopped.
    notifyReviewTime();
}

bool ReviewManager::isWatched() const {
    const std::lock_guard lock(m_mutex);
    return !m_cameras.empty();
}

// Turns

std::optional<ReviewManager::Turn> ReviewManager::waitForTurn(CameraKey key, const std::stop_token& stop) {
    std::unique_lock lock(m_mutex);
    while (!stop.stop_requested()) {
        std::chrono::nanoseconds interval{};
        if (isInTurns() && m_settings.FrameRateLimit > 0)
            interval = std::chrono::nanoseconds(std::chrono::seconds(1)) / m_settings.FrameRateLimit;

        const auto found = m_cameras.find(key);
        Clock::time_point wakeUp = Clock::time_point::max();
        if (found != m_cameras.end()) {
            Camera& camera = found->second;
            if (camera.jump) {
                const Turn turn = *std::exchange(camera.jump, std::nullopt);
                return Turn{turn.kind, turn.time, interval};
            }
            // A camera that was waiting at the end of a loop continues if the loop was switched off. Its
            // review then ends.
            if (camera.hasEnded ? !m_settings.Continuous : isInTurns() && isFirst(camera))
                return Turn{Turn::Next, {}, interval};
            if (!camera.hasEnded && !isInTurns()) {
                skipGap();
                wakeUp = dueTime(camera);
                const Clock::time_point now = Clock::now();
                if (now >= wakeUp)
                    return Turn{Turn::Next, currentTime(), interval};
                // Wake up at the end of a gap to skip it. After that time, another camera is already showing
                // the next frame, and wakes this thread afterwards.
                if (m_settings.LimitDelay && now < gapEnd())
                    wakeUp = std::min(wakeUp, gapEnd());
            }
        }
        wait(lock, stop, wakeUp);
    }
    return {};
}

void ReviewManager::wait(std::unique_lock<std::mutex>& lock, const std::stop_token& stop,
                         Clock::time_point until) {
    const auto hasChanged = [this, changes = m_changes] { return changes != m_changes; };
    if (until == Clock::time_point::max())
        m_changed.wait(lock, stop, hasChanged);
    else
        m_changed.wait_until(lock, stop, until, hasChanged);
}

void ReviewManager::wakeAll() {
    ++m_changes;
    m_changed.notify_all();
}

/// Returns true if no other camera can have an earlier frame to show. Until a camera has shown its first
/// frame after a jump, the time of its next frame is unknown, so the others wait for it. Frames without a
/// time are shown immediately, and other cameras don't wait for them.
bool ReviewManager::isFirst(const Camera& camera) const {
    return camera.next == noTime || std::ranges::all_of(m_cameras, [&](const auto& entry) {
               const Camera& other = entry.second;
               return other.hasEnded || other.next == noTime || (other.next && *other.next >= *camera.next);
           });
}

Common::OptTimestamp ReviewManager::earliestTime() const {
    Common::OptTimestamp earliest;
    for (const auto& [key, camera] : m_cameras)
        if (!camera.hasEnded && camera.next && camera.next != noTime)
            earliest = std::min(earliest.value_or(*camera.next), *camera.next);
    return earliest;
}

// Real time

void ReviewManager::standAt(Common::Timestamp time) {
    m_anchorTime = time;
    m_anchor.reset();
}

void ReviewManager::runFrom(Common::Timestamp time) {
    m_anchorTime = time;
    m_anchor = m_lastFrame = Clock::now();
}

Common::Timestamp ReviewManager::currentTime() const {
    if (isInTurns())
        return m_latestTurn;
    if (!m_anchor)
        return m_anchorTime;
    const Ticks elapsed = (Clock::now() - *m_anchor) * speed();
    return std::min(m_anchorTime + std::int64_t(elapsed.count()), m_span.stop);
}

ReviewManager::Clock::time_point ReviewManager::dueTime(const Camera& camera) const {
    const Ticks distance(double(*camera.next - m_anchorTime) / speed());
    constexpr Ticks maxDistance = std::chrono::years(1);
    return *m_anchor + std::chrono::duration_cast<Clock::duration>(std::min(distance, maxDistance));
}

ReviewManager::Clock::time_point ReviewManager::gapEnd() const {
    return m_lastFrame + std::chrono::seconds(m_settings.TimeToDelay);
}

/// If no camera has shown a frame for longer than the user's limit, continues with the next frame.
void ReviewManager::skipGap() {
    if (!m_settings.LimitDelay || Clock::now() < gapEnd())
        return;
    if (const Common::OptTimestamp next = earliestTime(); next && *next > currentTime())
        runFrom(*next);
}

// Progress

void ReviewManager::frameDelivered(CameraKey key, const Moment& frame, Common::Timestamp next) {
    const std::lock_guard lock(m_mutex);
    const auto camera = m_cameras.find(key);
    // If the review has jumped in the meantime, the frame belongs to the previous position.
    if (camera == m_cameras.end() || camera->second.jump)
        return;
    const bool isAfterJump = !std::exchange(camera->second.next, next);
    m_lastFrame = Clock::now();
    if (!m_anchor)
        runFrom(m_anchorTime);
    m_hasFrames = true;
    // After a jump, keep the time to which the review has jumped. In real-time mode, a frame may be slightly
    // late, and the time must not go back.
    if (!isAfterJump && frame.time != noTime && (isInTurns() || frame.turn > m_latestTurn)) {
        m_latestTurn = frame.turn;
        setReviewTime(frame.time);
    }
    wakeAll();
}

bool ReviewManager::cameraReachedEnd(CameraKey key) {
    const std::lock_guard lock(m_mutex);
    const auto camera = m_cameras.find(key);
    if (camera == m_cameras.end() || camera->second.jump)
        return true;
    camera->second.hasEnded = true;
    restartIfAllEnded();
    wakeAll();
    return m_settings.Continuous;
}

void ReviewManager::restartIfAllEnded() {
    const bool haveAllEnded =
        std::ranges::all_of(m_cameras, [](const auto& entry) { return entry.second.hasEnded; });
    if (m_settings.Continuous && !m_cameras.empty() && haveAllEnded && std::exchange(m_hasFrames, false))
        jump({Turn::At, m_span.start, {}});
}

void ReviewManager::onFrameLocatorChanged(Common::Timestamp time) {
    const std::lock_guard lock(m_mutex);
    jump({Turn::At, time, {}});
    wakeAll();
}

void ReviewManager::setSpan(Common::Timestamp start, Common::Timestamp stop) {
    const std::lock_guard lock(m_mutex);
    m_span.start = start;
    m_span.stop = stop;
}

ReviewManager::Span ReviewManager::span() const {
    const std::lock_guard lock(m_mutex);
    return m_span;
}

void ReviewManager::jump(const Turn& turn) {
    for (auto& [key, camera] : m_cameras)
        camera = {turn, {}, false};
    standAt(turn.time);
    m_latestTurn = turn.time;
    setReviewTime(turn.time);
}

void ReviewManager::setReviewTime(Common::Timestamp time) {
    m_reviewTime = time;
    if (!std::exchange(m_isReviewTimeNew, true))
        emit sigReviewTimeNew({});
}

void ReviewManager::notifyReviewTime() {
    Common::Timestamp time;
    {
        const std::lock_guard lock(m_mutex);
        if (!std::exchange(m_isReviewTimeNew, false))
            return;
        time = m_reviewTime;
    }
    emit sigReviewTimeChanged(time);
}

void ReviewManager::onSettingsChanged() {
    const std::lock_guard lock(m_mutex);
    // If the speed has changed, continue from the current time.
    const Common::Timestamp time = currentTime();
    m_anchor ? runFrom(time) : standAt(time);
    m_settings = theApplication->reviewSettings();
    wakeAll();
}

double ReviewManager::speed() const {
    return std::max(m_settings.SpeedFactor, 1) / 100.0;
}

} // namespace Ostrel
