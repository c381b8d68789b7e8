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

/// The clock of a review. It alone decides when each `Review` shows its next frame: in the order in which all
/// frames were recorded, or in real time. So all cameras show the same moment, even if one of them is slow.
///
/// When the user moves the time line, or a loop starts again, the clock sends all streams to the new time. It
/// reports the current time of the review, and `ReviewTimeLine` connects it to the time line and the windows.
///
/// Lives in the main thread. The threads of the reviews call it, too.
class ReviewManager : public QObject {
    Q_OBJECT

public:
    using Clock = std::chrono::steady_clock;
    /// What is reviewed, and where that begins.
    struct Span {
        Common::Timestamp start;
        Common::Timestamp stop;
        Common::Timestamp current;
    };

    explicit ReviewManager(const Span& span);

    /// The user has moved the time line: all go on from there.
    void onFrameLocatorChanged(Common::Timestamp time);
    /// The user has moved to another part of the recording: that is reviewed from now on.
    void setSpan(Common::Timestamp start, Common::Timestamp stop);

    // For the reviews

    /// Which frame a camera shows now.
    struct Turn {
        enum Kind {
            /// The one after the last. Those that others have followed by that time are skipped.
            Next,
            /// The one that belongs to the time, or the first one within the span.
            From,
            /// The one that belongs to the time.
            At
        };
        Kind kind = Next;
        Common::Timestamp time{};
        /// From the last frame to this one, at least.
        std::chrono::nanoseconds interval{};
    };

    /// Somebody watches it: from now on the others keep in step with it.
    void addCamera(CameraKey camera);
    /// Nobody does any more.
    void removeCamera(CameraKey camera);
    /// Whether somebody watches any.
    bool isWatched() const;
    /// Waits until the next frame is due, and for a camera that nobody watches until somebody does.
    /// Nothing once it is told to stop.
    std::optional<Turn> waitForTurn(CameraKey camera, const std::stop_token& stop);
    /// A frame's time, and when it is its turn. These differ where the clock was set back during the
    /// recording: the review's goes on.
    struct Moment {
        Common::Timestamp time;
        Common::Timestamp turn;
    };
    /// With the turn of the camera's next frame.
    void frameDelivered(CameraKey camera, const Moment& frame, Common::Timestamp next);
    /// There is no next frame. True when the camera is to wait for its turn in a loop.
    bool cameraReachedEnd(CameraKey camera);
    Span span() const;

signals:
    /// All cameras have come so far. Emitted in the main thread, at most once in a pass of its events.
    void sigReviewTimeChanged(Common::Timestamp time);
    /// Makes the main thread emit `sigReviewTimeChanged`. Emitted while `m_mutex` is locked, which is safe
    /// because its only connection is queued.
    void sigReviewTimeNew(QPrivateSignal);

private:
    struct Camera {
        /// Where it has to go first.
        std::optional<Turn> jump;
        /// The turn of its next frame; nothing before the first one, and after a jump.
        Common::OptTimestamp next;
        bool hasEnded = false;
    };

    // With `m_mutex` held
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
    // Guarded by `m_mutex`.
    Span m_span;
    unsigned m_changes = 0;
    Application::ReviewSettings m_settings;
    /// Those that somebody watches.
    std::map<CameraKey, Camera> m_cameras;
    /// In real time: where the recording was at that moment. It stands still until a frame is shown.
    Common::Timestamp m_anchorTime;
    std::optional<Clock::time_point> m_anchor;
    /// When any camera showed a frame last.
    Clock::time_point m_lastFrame;
    /// Since the loop began. One without any would turn at full speed.
    bool m_hasFrames = false;
    Common::Timestamp m_reviewTime;
    /// The turn of the frame with that time.
    Common::Timestamp m_latestTurn;
    /// It is still to be told.
    bool m_isReviewTimeNew = false;
};

} // namespace Ostrel
