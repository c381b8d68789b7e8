#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/frame_receivers.h"
#include "application/engine/cameras/frame_source.h"
#include "application/engine/review/review_manager.h"

#include <optional>
#include <set>
#include <thread>

namespace Ostrel {

/// Plays one stream of the open recording, as long as it has receivers. Lives in the main thread.
///
/// A thread of its own reads the frames and delivers each of them when the `ReviewManager` says so. While a
/// frame is shown, it already reads the next one. A frame that a receiver rejects is offered again until it
/// is taken.
class Review : public QObject, public FrameSource {
    Q_OBJECT

public:
    Review(const boost::shared_ptr<ReviewManager>& clock, const CameraHandle& camera,
           const Lumetra::ExportFilter::CameraDataHandle& stream);
    /// If a frame is being read, waits until that is done.
    ~Review() override;
    /// Must be called before `destroyInBackground`: the review shows nothing more, and the clock no longer
    /// waits for its camera. Waits only for a receiver that is processing a frame.
    void requestStop();

    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;

signals:
    /// Emitted when the review has reached the end or can't continue. Emitted on the main thread. A connected
    /// slot may delete the review.
    void sigFinished(Ostrel::CameraKey camera);
    /// Emitted by the review's thread when it ends.
    void sigEnded(QPrivateSignal);

private:
    using Clock = ReviewManager::Clock;

    void run(const std::stop_token& stop);
    bool play(const ReviewManager::Turn& turn, const std::stop_token& stop);
    std::uint64_t frameNumber(const ReviewManager::Turn& turn);
    std::uint64_t lastInTurn(Common::Timestamp turn);
    std::uint64_t frameAt(Common::Timestamp time) const;
    std::uint64_t firstFrameFrom(Common::Timestamp time) const;
    Common::Timestamp timeOf(std::uint64_t number) const;
    Common::FrameHandle takeFrame(std::uint64_t number);
    void readAhead();

    const boost::shared_ptr<ReviewManager> m_clock;
    const CameraHandle m_camera;
    const std::uint64_t m_frameCount;
    /// Earliest time in the recording.
    const Common::Timestamp m_firstTime;
    FrameReceivers m_receivers;
    bool m_isStopRequested = false;

    // Used only on the review's thread

    /// When the first camera started recording. This is later than `m_firstTime` if the clock was set back
    /// afterwards.
    Common::Timestamp m_begin;
    /// Number of the frame after the last one that was shown.
    std::uint64_t m_next = 0;
    /// How much later than its timestamp the next frame is due, in ticks. This isn't 0 if the clock was set
    /// back during the recording.
    std::int64_t m_delay = 0;
    /// The next frame, which is read while the last one is shown.
    Common::FrameHandle m_nextFrame;
    std::optional<Clock::time_point> m_shownAt;
    /// Numbers of the frames that can't be read.
    std::set<std::uint64_t> m_damaged;

    /// Declared last, because the thread uses the other members.
    std::jthread m_thread;
};

} // namespace Ostrel
