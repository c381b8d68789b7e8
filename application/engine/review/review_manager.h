#pragma once

#include "application/engine/settings.h"

#include <QObject>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>

namespace Ostrel {

/// The clock of a review. Only this class decides when each `Review` shows its next frame: in the order in
/// which all frames were recorded, or in real time. So all cameras show the same moment, even if one of them
/// is slow.
///
/// When the user moves the time line, or a loop starts again, the clock sends all streams to the new time. It
/// reports the current time of the review, and `ReviewTimeLine` connects it to the time line and the windows.
///
/// Lives in the main thread. The threads of the reviews call it, too.
class ReviewManager : public QObject {
    Q_OBJECT

public:
    using Clock = std::chrono::steady_clock;
    /// The part of the recording to review, and the time at which the review starts.
    struct Span {
        Common::Timestamp start;
        Common::Timestamp stop;
        Common::Timestamp current;
    };

    explicit ReviewManager(const Span& span);

    /// Called when the user has moved the time line. All cameras continue from there.
    void onFrameLocatorChanged(Common::Timestamp time);
    /// Called when the time line has moved to another part of the recording. That part is reviewed from now
    /// on.
    void setSpan(Common::Timestamp start, Common::Timestamp stop);

    // Called by the reviews

    /// Says which frame a camera shows next.
    struct Turn {
        enum Kind {
            /// The frame after the last one. If `time` is set, skips frames that are followed by another one
            /// by that time.
            Next,
            /// The frame that belongs to `time`, but not one before the start of the span.
            From,
            /// The frame that belongs to `time`.
            At
        };
        Kind kind = Next;
        Common::Timestamp time{};
        /// Minimum time between the last frame and this one.
        std::chrono::nanoseconds interval{};
    };

    /// Called when the camera gets its first receiver. From now on, the other cameras keep in step with it.
    void addCamera(CameraKey camera);
    /// Called when the camera has lost its last receiver.
    void removeCamera(CameraKey camera);
    /// Returns true if at least one camera has receivers.
    bool isWatched() const;
    /// Waits until the camera's next frame is due and the camera has receivers. Returns nothing if `stop` was
    /// requested.
    std::optional<Turn> waitForTurn(CameraKey camera, const std::stop_token& stop);
    /// The time of a frame, and the time at which it is due. These differ if the clock was set back during
    /// the recording, because the review's time still moves forward.
    struct Moment {
        Common::Timestamp time;
        Common::Timestamp turn;
    };
    /// Called after a frame was shown. `next` is the time at which the camera's next frame is due.
    void frameDelivered(CameraKey camera, const Moment& frame, Common::Timestamp next);
    /// Called when the camera has no next frame. Returns true if the camera must wait for another turn,
    /// because the review is repeated in a loop.
    bool cameraReachedEnd(CameraKey camera);
    Span span() const;

signals:
    /// Reports the time that the review has reached. Emitted on the main thread, at most once in each pass of
    /// its event loop.
    void sigReviewTimeChanged(Common::Timestamp time);
    /// Makes the main thread emit `sigReviewTimeChanged`. Emitted while `m_mutex` is locked, which is safe
    /// because its only connection is queued.
    void sigReviewTimeNew(QPrivateSignal);

private:
    struct Camera {
        /// The frame to which the camera must jump before it continues.
        std::optional<Turn> jump;
        /// The time at which the camera's next frame is due. Empty before the first frame and after a jump.
        Common::OptTimestamp next;
        bool hasEnded = false;
    };

    // Called with `m_mutex` locked
    void wait(std::unique_lock<std::mutex>& lock, const std::stop_token& stop, Clock::time_point until);
    void wakeAll();
    void jump(const Turn& turn);
    void standAt(Common::Timestamp time);
    void runFrom(Common::Timestamp time);
    Common::Timestamp currentTime() const;
    double speed() const;
    Clock::time_point dueTime(const Camera& camera) const;
    Clock::time_point gapEnd() const;
    void skipGap();
    bool isInTurns() const { return m_settings.Mode != Application::ReviewSettings::RealTime; }
    bool isFirst(const Camera& camera) const;
    Common::OptTimestamp earliestTime() const;
    void restartIfAllEnded();
    void setReviewTime(Common::Timestamp time);

    void notifyReviewTime();
    void onSettingsChanged();

    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    // Protected by `m_mutex`
    Span m_span;
    unsigned m_changes = 0;
    Application::ReviewSettings m_settings;
    /// The cameras that have receivers.
    std::map<CameraKey, Camera> m_cameras;
    /// In real-time mode, the recording was at `m_anchorTime` at the moment `m_anchor`. While `m_anchor` is
    /// empty, the time stands still until a frame is shown.
    Common::Timestamp m_anchorTime;
    std::optional<Clock::time_point> m_anchor;
    /// When a camera last showed a frame.
    Clock::time_point m_lastFrame;
    /// True if a frame was shown since the loop started. A loop without any frame isn't repeated, because it
    /// would run at full speed.
    bool m_hasFrames = false;
    Common::Timestamp m_reviewTime;
    /// The time at which the frame with the time `m_reviewTime` was due.
    Common::Timestamp m_latestTurn;
    /// True if `m_reviewTime` must still be reported.
    bool m_isReviewTimeNew = false;
};

} // namespace Ostrel
