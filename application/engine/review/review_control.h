#pragma once

#include "application/engine/review/review.h"

#include <future>
#include <map>
#include <set>

namespace Ostrel {

class OperationManager;

/// Starts and ends the review of the open recording, as a part of the `OperationManager`. Each stream is
/// played by a `Review`, and one `ReviewManager` keeps them in step. Main thread only.
class ReviewControl {
public:
    explicit ReviewControl(OperationManager& manager);
    ReviewControl(const ReviewControl&) = delete;
    ReviewControl& operator=(const ReviewControl&) = delete;

    /// Key 0 stands for any camera.
    bool isReviewing(CameraKey camera) const;
    /// Returns null if the camera isn't being reviewed.
    boost::shared_ptr<FrameSource> playback(CameraKey camera) const;

    /// See `OperationManager::startReview`.
    void start(bool applyStartFromBeginning);
    void stop(const std::set<CameraKey>& cameras);
    void stopAll();

private:
    void play(const Lumetra::ExportFilter::CameraDataHandle& stream);
    std::future<void> end(CameraKey camera);

    OperationManager& m_manager;
    /// Exists as long as a camera is being played.
    boost::shared_ptr<ReviewManager> m_clock;
    std::map<CameraKey, boost::shared_ptr<Review>> m_playbacks;
};

} // namespace Ostrel
