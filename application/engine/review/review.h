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
    /// Waits for a frame that is being read.
    ~Review() override;
    /// Must be called before `destroyInBackground`: the review shows nothing more, and the clock no longer
    /// waits for its camera. Waits only for a receiver that is processing a frame.
    void requestStop();

    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;

signals:
    /// It has come to its end, or could not go on. Emitted in the main thread; a receiver may
    /// delete the review.
    void sigFinished(Ostrel::CameraKey camera);
    /// Emitted by the thread, at its end.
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
    /// The earliest of the recording.
    const Common::Timestamp m_firstTime;
    FrameReceivers m_receivers;
    bool m_isStopRequested = false;

    // The thread's own

    /// When the first camera began: later, if the clock was set back behind it.
    Common::Timestamp m_begin;
    /// The number of the frame after the last.
    std::uint64_t m_next = 0;
    /// What the turn of that frame lies behind its time.
    std::int64_t m_delay = 0;
    /// That frame, read while the last one is shown.
    Common::FrameHandle m_nextFrame;
    std::optional<Clock::time_point> m_shownAt;
    /// The numbers of frames that can't be read.
    std::set<std::uint64_t> m_damaged;

    /// The last member: it uses the others.
    std::jthread m_thread;
};

} // namespace Ostrel
