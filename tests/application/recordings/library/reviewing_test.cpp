/*
 * Plays a small recording in the running program and compares the frames in the camera windows
 * with the position on the timeline. The operation manager starts and stops the review, the frame
 * locator sets position, visible range and selection, and the camera windows report the time of
 * the frame they display. Playback runs while events are processed, so the tests wait for a
 * condition instead of a fixed time and mostly check bounds rather than exact frames.
 */
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "tests/application/recordings/library/library_test.h"

using namespace Ostrel;
using namespace testing;

namespace {

/// Opens a recording of two seconds in the review perspective.
class ReviewingTest : public LibraryTest {
protected:
    ReviewingTest() {
        // Frames are 10 ms apart, so streams of 200 frames end at 199 * 10 = 1990 ms and the
        // third, with 100, ends at 990 ms.
        record("run.vl", {200, 200, 100});
        record("other.vl", {10});
        // Matches the recording's 100 frames per second.
        change([](Application::Settings& settings) { settings.Review.FrameRateLimit = 100; });
        recordings.loadRecordings();
        theApplication->setPerspective(Application::ReviewPerspective, false);
        recordings.openRecording("run");
    }

    /// Returns the time of the frame in a camera's window, in milliseconds, or -1 if there is none.
    int shown(CameraKey camera = 1) const {
        const auto time =
            program.control().rightPane()->videoArea()->cameraWindow(camera)->displayedTimestamp();
        // Multiplying before dividing keeps the milliseconds, which whole seconds would lose.
        return time ? int((*time - at(0)) * 1000 / Common::Timestamp::ticksPerSecond) : -1;
    }
    bool isReviewing() const { return operations.isReviewing(0); }

    FrameLocator& locator = *program.control().bottomPane()->frameLocator();
};

} // namespace

TEST_F(ReviewingTest, ResumesWhereItStoppedOrRestartsAfterTheEnd) {
    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return shown() >= 500; }));
    operations.stop(false);
    const Common::Timestamp stopped = *locator.currentTime();
    // The camera had reached 500 ms; the timeline may lag a little behind it.
    EXPECT_GE(stopped, at(450));

    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return *locator.currentTime() != stopped; }));
    EXPECT_GT(*locator.currentTime(), stopped);
    EXPECT_LT(*locator.currentTime(), at(1500));
    // The third stream ended long before.
    ASSERT_TRUE(waitFor([&] { return !isReviewing(); }));
    EXPECT_EQ(shown(1), 1990);
    EXPECT_EQ(shown(2), 1990);
    EXPECT_EQ(*locator.currentTime(), at(1990));

    // The position is at the end now, so this start has to begin again from the front.
    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return shown() >= 100 && shown() < 1000; }));
    // Changed during playback, the setting must not disturb the running review, which goes on to
    // 1200 ms. It takes effect at the next start.
    change([](Application::Settings& settings) { settings.Review.StartFromBeginning = true; });
    ASSERT_TRUE(waitFor([&] { return shown() >= 1200; }));
    operations.stop(false);
    operations.startReview(true);
    EXPECT_TRUE(waitFor([&] { return shown() < 1000; }));
}

TEST_F(ReviewingTest, ContinuesWhileWindowsAreResizedOrHidden) {
    // Looping keeps the review from ending during the waits below.
    change([](Application::Settings& settings) { settings.Review.Continuous = true; });
    operations.startReview(true);
    int size = 700;
    std::set<int> frames;
    ASSERT_TRUE(waitFor([&] {
        program.control().resize(size++, 600);
        // A set counts different frames. If resizing stalled the display, it would stop growing
        // and the wait would fail.
        frames.insert(shown());
        return frames.size() > 60;
    }));
    // Each camera continues when only its window is visible, even if it was hidden before.
    for (const CameraKey camera : {1, 2, 3}) {
        program.control().cameras()->hideAllCameras();
        program.control().cameras()->setCameraVisible(camera, true);
        const int before = shown(camera);
        EXPECT_TRUE(waitFor([&] { return shown(camera) != before; })) << camera;
    }
    EXPECT_TRUE(isReviewing());
    // If only one camera is visible, the review ends with its stream.
    change([](Application::Settings& settings) { settings.Review.Continuous = false; });
    EXPECT_TRUE(waitFor([&] { return !isReviewing(); }));
}

TEST_F(ReviewingTest, JumpsToTheTimelinePositionWhilePlayingOrStopped) {
    locator.setCurrentTime(at(1234), true);
    // No frame lies at 1234 ms, so the last one before it is shown, at 1230 ms.
    EXPECT_TRUE(waitFor([&] { return shown() == 1230 && shown(2) == 1230; }));
    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return shown() > 1300; }));
    locator.setCurrentTime(at(200), true);
    // Playback was beyond 1300 ms, so a frame below 600 ms can only come from the jump.
    EXPECT_TRUE(waitFor([&] { return shown() >= 200 && shown() < 600; }));
    EXPECT_TRUE(isReviewing());
}

TEST_F(ReviewingTest, ContinuesAfterJumpingOutsideTheVisibleRange) {
    for (const int mode : {0, 1}) {
        change([mode](Application::Settings& settings) { settings.Review.Mode = mode; });
        locator.setRange(at(0), at(500));
        locator.setCurrentTime(at(100), true);
        operations.startReview(true);
        ASSERT_TRUE(waitFor([&] { return shown() > 150; }));
        // This lies behind the visible end of 500 ms, so playing past 1100 ms shows that the old
        // end no longer limits the review.
        locator.setCurrentTime(at(1005), true);
        EXPECT_TRUE(waitFor([&] { return shown() > 1100; })) << mode;
        EXPECT_TRUE(waitFor([&] { return !isReviewing(); }));
        // The review continues to the end of the range that is visible now. In real time, its last frames may
        // be skipped.
        EXPECT_LE(shown(), 1500) << mode;
    }
}

TEST_F(ReviewingTest, LeavesAllCamerasAtTheTimelinePositionWhenStopped) {
    for (const bool isLoop : {false, true}) {
        change([&](Application::Settings& settings) { settings.Review.Continuous = isLoop; });
        locator.setCurrentTime(at(300), true);
        operations.startReview(false);
        ASSERT_TRUE(waitFor([&] { return shown() > 500; }));
        operations.stop(false);
        QCoreApplication::processEvents();
        // Same conversion as in shown(), so that both values can be compared exactly.
        const int now = int((*locator.currentTime() - at(0)) * 1000 / Common::Timestamp::ticksPerSecond);
        EXPECT_GT(now, 400);
        for (const CameraKey camera : {1, 2})
            EXPECT_EQ(shown(camera), now);
    }
}

TEST_F(ReviewingTest, StaysWithinTheSelection) {
    locator.setSelection(at(200), at(1800));
    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return shown() > 250; }));
    // A position outside the selection is refused, and the review goes on from where it was.
    EXPECT_FALSE(locator.setCurrentTime(at(1900), true));
    const int before = shown();
    EXPECT_TRUE(waitFor([&] { return shown() > before; }));
    EXPECT_TRUE(locator.setCurrentTime(at(1700), true));
    EXPECT_TRUE(waitFor([&] { return !isReviewing(); }));
    // The end of the selection is included: the frame at 1800 ms is the last one shown.
    EXPECT_EQ(shown(), 1800);
}

TEST_F(ReviewingTest, StopsWhenAnotherRecordingIsOpened) {
    operations.startReview(true);
    // Opening the same recording again doesn't stop the review.
    EXPECT_TRUE(recordings.openRecording("run"));
    recordings.loadRecordings();
    EXPECT_TRUE(isReviewing());
    ASSERT_TRUE(waitFor([&] { return shown() > 100; }));
    EXPECT_TRUE(recordings.openRecording("other"));
    // Checked without waiting, because opening another recording has to stop the review before the
    // call returns.
    EXPECT_FALSE(isReviewing());
    EXPECT_TRUE(recordings.renameRecording("other", "another"));
    // The open recording stays open under its new key.
    EXPECT_EQ(recordings.activeRecordingKey(), "another");
    EXPECT_TRUE(messages.empty()) << messages.join('\n').toStdString();
}
