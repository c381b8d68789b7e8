/*
 * Offers numbered frames to a DisplayQueue and checks which of them come out again: from a full
 * queue, with review frames and under a rate limit. No second thread is involved, because each
 * test takes the wake-ups that offer() asks for and passes a number of them to show(), which does
 * the taking. The frame number is the identity of a frame, so the expected lists tell both what
 * was dropped and in which order the rest appeared.
 */
#include "application/cameras/display_queue.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

CameraFrame::Handle frame(int number, CameraFrame::Source source = CameraFrame::Live) {
    return CameraFrame::Handle(new CameraFrame(
        source, Common::Frame::create({}, {}, Common::Timestamp(), std::uint64_t(number)), 1));
}

struct Queue : DisplayQueue {
    Queue() { unblock(); }
    /// Does the work of the main thread after this number of wake-ups. Returns the numbers of the displayed
    /// frames.
    std::vector<int> show(int wakeUps) {
        std::vector<int> numbers;
        for (; wakeUps > 0; --wakeUps) {
            bool again = false;
            if (const CameraFrame::Handle next = take(&again))
                numbers.push_back(int(next->frame()->getFrameNumber()));
            // One wake-up can stand for several frames: when take() sets `again`, the loop runs
            // once more.
            wakeUps += again;
        }
        return numbers;
    }
};

} // namespace

TEST(DisplayQueue, DropsOldLiveFramesWhenFull) {
    Queue queue;
    int wakeUps = 0;
    for (int number = 0; number < 7; ++number) {
        const DisplayQueue::OfferResult result = queue.offer(frame(number));
        EXPECT_TRUE(result.isTaken);
        wakeUps += result.wakesUp;
    }
    EXPECT_EQ(wakeUps, 2);
    // Two wake-ups deliver three frames. Newer frames have pushed out 0 to 3.
    EXPECT_THAT(queue.show(wakeUps), ElementsAre(4, 5, 6));
    EXPECT_TRUE(queue.offer(frame(7)).wakesUp);
    // The queue is emptied while a wake-up is pending.
    queue.block();
    EXPECT_THAT(queue.show(1), ElementsAre());
    EXPECT_TRUE(queue.offer(frame(8)).isTaken);
    EXPECT_THAT(queue.show(1), ElementsAre());
}

TEST(DisplayQueue, RejectsReviewFramesUntilThePreviousOneIsShown) {
    Queue queue;
    queue.offer(frame(1));
    const DisplayQueue::OfferResult first = queue.offer(frame(2, CameraFrame::Review));
    EXPECT_TRUE(first.isTaken && first.wakesUp);
    // Review frame 2 has replaced live frame 1 and keeps out further review frames until it is
    // taken.
    EXPECT_FALSE(queue.offer(frame(3, CameraFrame::Review)).isTaken);
    EXPECT_THAT(queue.show(1), ElementsAre(2));
    EXPECT_TRUE(queue.offer(frame(3, CameraFrame::Review)).isTaken);
    queue.offer(frame(4));
    EXPECT_THAT(queue.show(2), ElementsAre(4));
}

TEST(DisplayQueue, SkipsFramesAboveTheDisplayRateLimit) {
    const struct {
        double cameraRate, limit;
        // About 60 * limit / cameraRate: 45 to 30 gives 40, and 1000 to 30 gives 1.8. A limit of 0
        // means no limit.
        int shownOf60;
    } cases[] = {{30, 10, 20}, {30, 30, 60}, {30, 0, 60}, {1, 30, 60}, {1000, 30, 2}, {45, 30, 40}};
    for (const auto& [cameraRate, limit, shownOf60] : cases) {
        Queue queue;
        queue.setRates(cameraRate, limit);
        int shown = 0;
        for (int number = 0; number < 60; ++number)
            shown += int(queue.show(queue.offer(frame(number)).wakesUp).size());
        EXPECT_NEAR(shown, shownOf60, 1) << cameraRate << " to " << limit;
        // A camera slower than the limit doesn't build up credit: after the rates have changed, the new limit
        // applies at once.
        queue.setRates(30, 15);
        shown = 0;
        for (int number = 0; number < 60; ++number)
            shown += int(queue.show(queue.offer(frame(number)).wakesUp).size());
        EXPECT_GE(shown, 15) << cameraRate << " to " << limit;
        EXPECT_LE(shown, 31) << cameraRate << " to " << limit;
    }
}
