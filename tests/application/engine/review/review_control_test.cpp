/*
 * Tests how a review is started, ended and refused for a whole recording, through the calls that
 * the user interface would make on `operations`. Each test adds streams to the active recording,
 * chooses the visible windows and starts the review. It then checks the frames that reached the
 * windows, the reported operation changes and the state of a fake time line. Playback continues in
 * the background, so the tests wait for a state before they check what follows from it.
 */
#include "application/engine/review_time_line.h"
#include "tests/application/engine/recording/active_recording.h"
#include "tests/raised_text.h"

using namespace Ostrel;
using namespace testing;

namespace {

class ReviewControlTest : public ActiveRecordingTest {
protected:
    // Supplies the range to play from `shown`, which a test can replace before it starts a review,
    // and records in `isReviewing` whether it was last attached or stopped.
    struct TimeLine : ReviewTimeLine {
        ReviewManager::Span span() override { return shown; }
        void attachClock(ReviewManager&) override { isReviewing = true; }
        void reviewStopped() override { isReviewing = false; }

        ReviewManager::Span shown{at(0), at(1000), at(0)};
        bool isReviewing = false;
    };

    void SetUp() override {
        ActiveRecordingTest::SetUp();
        // The `unique_ptr` takes ownership. `timeLine` only observes the object and must not be
        // used after `TearDown` has replaced it.
        ReviewTimeLine::install(std::unique_ptr<ReviewTimeLine>(timeLine = new TimeLine));
    }
    void TearDown() override {
        // The base class cleans up first, so a review that is still running finds the time line
        // installed.
        ActiveRecordingTest::TearDown();
        ReviewTimeLine::install(nullptr);
    }
    static Common::Timestamp at(std::uint64_t frame) { return RecordedFrames::timeOf(frame); }
    /// Waits until a window has shown at least `count` frames, and returns the numbers of all its frames.
    std::vector<int> shown(CameraKey camera, std::size_t count) {
        std::vector<int> numbers;
        for (const std::uint32_t word : displays->displays[camera].waitForFrames(count))
            numbers.push_back(int(word & 0xff));
        return numbers;
    }

    TimeLine* timeLine = nullptr;
};

TEST_F(ReviewControlTest, PlaysCamerasInTheirWindowsEvenIfOneCannotStart) {
    addStream("Cam 1", 1000);
    addStream("Cam 2", 1000);
    // Added without `addStream`, so the recording lists a third camera for which the test has
    // supplied no frames. Stream 2 corresponds to camera key 3.
    const auto unknown = boost::make_shared<Lumetra::ExportFilter::CameraData>();
    unknown->stream = 2;
    unknown->name = "Cam 3";
    recording->cameraData->push_back(unknown);
    displays->visible = {1};
    operations->startReview(false);
    EXPECT_THAT(application.messages(), ElementsAre(Truly([](const QString& message) {
                    return message.startsWith("Review failed to start for camera Cam 3. ");
                })));
    EXPECT_TRUE(timeLine->isReviewing);
    EXPECT_TRUE(operations->isReviewing(2));
    EXPECT_FALSE(operations->isReviewing(3));
    EXPECT_THAT(shown(1, 2), Contains(1));
    // A count of 0 means that there is nothing to wait for. Camera 2 is being reviewed, but no
    // window has asked for its frames yet.
    EXPECT_THAT(shown(2, 0), IsEmpty());
    // Open another window during the review.
    operations->addFrameListener(2, static_cast<CameraDisplay*>(&displays->displays[2]));
    displays->visible = {1, 2};
    // Called only to wait until the new window has received a frame.
    shown(2, 1);

    operations->stop(false);
    EXPECT_TRUE(operations->isIdle(0));
    EXPECT_FALSE(timeLine->isReviewing);
    // The order is checked too: both cameras start before either stops. Camera 3 must not appear
    // at all, not even with a stop.
    EXPECT_THAT(operationChanges, ElementsAre(OperationChange{Operation::Review, 1, true},
                                              OperationChange{Operation::Review, 2, true},
                                              OperationChange{Operation::Review, 1, false},
                                              OperationChange{Operation::Review, 2, false}));
}

TEST_F(ReviewControlTest, EndsWhenTheLastVisibleCameraHasFinished) {
    addStream("Cam 1", 2);
    addStream("Cam 2", 20);
    addStream("Unwatched", 10);
    displays->visible = {1, 2};
    operations->startReview(false);
    // With 2 frames against 20, the first camera ends well before the second, which must keep the
    // review alive.
    ASSERT_TRUE(waitFor([this] { return !operations->isReviewing(1); }));
    EXPECT_TRUE(operations->isReviewing(2));
    EXPECT_TRUE(timeLine->isReviewing);
    ASSERT_TRUE(waitFor([this] { return !operations->isReviewing(0); }));
    EXPECT_FALSE(timeLine->isReviewing);
    // The hidden camera 3 doesn't prolong the review, but its end is reported too, after those of
    // the visible ones. The extra parentheses keep the macro from splitting its argument at the
    // commas in the braces.
    EXPECT_EQ(operationChanges.back(), (OperationChange{Operation::Review, 3, false}));
}

TEST_F(ReviewControlTest, StartsAtTheCurrentTimeIfFramesRemain) {
    addStream("Cam 1", 100);
    reader->firstMissing = 100;
    displays->visible = {1};
    // The range starts at frame 20. Playback begins at `current` for 50 and 59, which lie before
    // the stop at 60. It returns to 20 if `current` is the stop itself, if it is 99, the last
    // frame of the stream, although the range extends to 200, or if the setting demands it.
    struct {
        std::uint64_t current, stop;
        bool fromBeginning;
        int first;
    } const cases[] = {
        {50, 60, false, 50},  {59, 60, false, 59}, {60, 60, false, 20},
        {99, 200, false, 20}, {50, 60, true, 20},
    };
    // The window keeps the frames of all rounds, so this count is the index of the first frame of
    // the next round.
    std::size_t before = 0;
    for (const auto& [current, stop, fromBeginning, first] : cases) {
        changeSettings([=](auto& settings) { settings.Review.StartFromBeginning = fromBeginning; });
        timeLine->shown = {at(20), at(stop), at(current)};
        operations->startReview(true);
        // The round must be over before its frames are counted, or late ones would be taken for
        // the start of the next round.
        ASSERT_TRUE(waitFor([this] { return !operations->isReviewing(0); }));
        const std::vector<int> numbers = shown(1, before + 1);
        EXPECT_EQ(numbers[before], first) << current;
        before = numbers.size();
    }
}

TEST_F(ReviewControlTest, ReportsWhyItCannotStart) {
    // Tries to start a review and returns the text of the error. The steps below build on each
    // other: each one removes the previous obstacle and creates the next.
    const auto startError = [this] { return raisedText([this] { operations->startReview(false); }); };
    recordings->closeActiveRecording();
    EXPECT_EQ(startError(), "Cannot start review because no recording is selected.");
    recordings->openRecording(recording->name);
    // Keeps the streams while the recording has none, so that they can be put back for the later
    // steps.
    const auto streams = std::exchange(recording->cameraData, nullptr);
    EXPECT_EQ(startError(), "Cannot start review because the recording has no cameras.");
    recording->cameraData = streams;
    addStream("Cam 1", 10);

    addCamera(7);
    displays->show(displays->selected);
    EXPECT_EQ(startError(), "Can't start review. The application is acquiring.");
    operations->startRecording();
    EXPECT_EQ(startError(), "Can't start review. The application is recording.");
    // Closing the windows and stopping the recording are both needed before the application can
    // become idle.
    displays->show({});
    operations->stop(true);
    ASSERT_TRUE(waitFor([this] { return !operations->isRecording(0); }));
    application->setPerspective(Application::ReviewPerspective, false);
    ASSERT_TRUE(waitFor([this] { return operations->isIdle(0); }));
    operations->startExport(request({1}));
    // Must directly follow the start of the export, which runs in the background and could
    // otherwise have ended.
    EXPECT_EQ(startError(), "Can't start review. The application is exporting.");
    ASSERT_TRUE(waitFor([this] { return operations->isIdle(0); }));
    operations->startReview(false);
    EXPECT_EQ(startError(), "Can't start review. The application is already reviewing.");
}

} // namespace
