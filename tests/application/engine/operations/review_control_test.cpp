/*
 * Tests the review of a recording with a simulated clock and simulated playbacks. Starting a
 * review makes the engine fetch a clock from the installed library and a playback for each camera
 * that has frames, to which it adds the windows as receivers. The tests hold the clock and the
 * playbacks only by weak pointers, so they can tell that the engine has released them. A test ends
 * a playback by emitting its signal, and the clock then tells how many watched ones remain.
 */
#include "common/system/raise.h"
#include "tests/application/engine/operations/active_recording.h"
#include "tests/raised_text.h"

using namespace Ostrel;
using namespace testing;

namespace {

struct TestPlayback : Playback {
    void addFrameListener(NotifyCameraFrame* receiver) override { receivers.insert(receiver); }
    void removeFrameListener(NotifyCameraFrame* receiver) override { receivers.erase(receiver); }

    std::set<NotifyCameraFrame*> receivers;
};

/// Counts those that play: nobody plays unwatched.
struct TestClock : ReviewClock {
    boost::shared_ptr<Playback>
    createPlayback(CameraKey camera, const Lumetra::ExportFilter::CameraDataHandle& stream) override {
        // The raised text becomes the end of the message that the engine shows for this camera.
        // The other cameras still play.
        if (stream->frameCount == 0)
            Common::raiseUnlogged("It has no frames.");
        const auto playback = boost::make_shared<TestPlayback>();
        playbacks[camera] = playback;
        return playback;
    }
    // The engine must have released the playback before this call. The result counts the remaining
    // playbacks with a receiver: with 1 and 2 watched and 3 not, removing 1 returns 1 and removing
    // 2 returns 0. The remaining playbacks must still be alive, because their receivers are read.
    int removeCamera(CameraKey camera) override {
        EXPECT_TRUE(playbacks.at(camera).expired()) << "not ended";
        playbacks.erase(camera);
        return int(std::count_if(playbacks.begin(), playbacks.end(),
                                 [](const auto& entry) { return !entry.second.lock()->receivers.empty(); }));
    }

    std::map<CameraKey, boost::weak_ptr<TestPlayback>> playbacks;
};

class ReviewControlTest : public ActiveRecordingTest {
protected:
    struct PlayableLibrary : TestRecordings {
        boost::shared_ptr<ReviewClock> createReviewClock(bool) override {
            const auto created = boost::make_shared<TestClock>();
            clock = created;
            return created;
        }
        void setReviewing(bool reviewing) override { isReviewing = reviewing; }

        boost::weak_ptr<TestClock> clock;
        bool isReviewing = false;
    };

    void SetUp() override {
        ActiveRecordingTest::SetUp();
        auto installed = std::make_unique<PlayableLibrary>();
        playable = installed.get();
        install(std::move(installed));
    }
    // Requires a running review and a playback of this camera. Don't keep the result beyond the
    // end of the playback, or removeCamera finds it alive.
    boost::shared_ptr<TestPlayback> playback(CameraKey camera) const {
        return playable->clock.lock()->playbacks.at(camera).lock();
    }
    /// The playback is gone when this returns.
    void finish(CameraKey camera) const {
        // The shared pointer is a temporary that ends with this line. Held during the signal, it
        // would keep the playback alive and fail the check in removeCamera.
        Playback* const ending = playback(camera).get();
        emit ending->sigFinished(camera);
    }
    // The cast selects the receiver that belongs to the CameraDisplay base, the type that
    // displaysOf hands to the engine, so the addresses can be compared.
    NotifyCameraFrame* window(CameraKey camera) const {
        return static_cast<CameraDisplay*>(&displays->displays[camera]);
    }

    PlayableLibrary* playable = nullptr;
};

TEST_F(ReviewControlTest, PlaysWhatItCanToTheWindowsThatShowIt) {
    addStream("Cam 1", 10);
    addStream("Cam 2", 0);
    addStream("Cam 3", 10);
    displays->visible = {1};
    operations->startReview(false);
    EXPECT_THAT(application.messages(),
                ElementsAre("Review failed to start for camera Cam 2. It has no frames."));
    EXPECT_TRUE(playable->isReviewing);
    EXPECT_TRUE(operations->isReviewing(3));
    EXPECT_FALSE(operations->isReviewing(2));
    EXPECT_THAT(playback(1)->receivers, ElementsAre(window(1)));
    EXPECT_THAT(playback(3)->receivers, IsEmpty());
    // A window that opens meanwhile.
    operations->addFrameListener(3, window(3));
    EXPECT_THAT(playback(3)->receivers, SizeIs(1));

    operations->stop(false);
    EXPECT_TRUE(operations->isIdle(0));
    EXPECT_FALSE(playable->isReviewing);
    EXPECT_TRUE(playable->clock.expired());
    EXPECT_THAT(announced, ElementsAre(Announcement{Operation::Review, 1, true},
                                       Announcement{Operation::Review, 3, true},
                                       Announcement{Operation::Review, 1, false},
                                       Announcement{Operation::Review, 3, false}));
}

TEST_F(ReviewControlTest, EndsWithTheLastCameraThatSomebodyWatches) {
    for (const char* name : {"Cam 1", "Cam 2", "Unwatched"})
        addStream(name, 10);
    displays->visible = {1, 2};
    operations->startReview(false);
    finish(1);
    EXPECT_FALSE(operations->isReviewing(1));
    EXPECT_TRUE(operations->isReviewing(2));
    EXPECT_TRUE(playable->isReviewing);
    // Camera 3 still plays but has no receiver, so the clock returns 0 and the whole review ends,
    // camera 3 last.
    finish(2);
    EXPECT_FALSE(operations->isReviewing(0));
    EXPECT_FALSE(playable->isReviewing);
    EXPECT_EQ(announced.back(), (Announcement{Operation::Review, 3, false}));
}

TEST_F(ReviewControlTest, RefusesWhileSomethingElseRuns) {
    const auto refusal = [this] { return raisedText([this] { operations->startReview(false); }); };
    // Kept aside so that the same recording, to which addStream adds, can be put back below.
    const auto recording = std::exchange(recordings->active, nullptr);
    EXPECT_EQ(refusal(), "Cannot start review because no recording is selected.");
    recordings->active = boost::make_shared<RecordingInfo>();
    EXPECT_EQ(refusal(), "Cannot start review because the recording has no cameras.");
    recordings->active = recording;
    addStream("Cam 1", 10);

    addCamera(7);
    operations->startAcquisition(false, &displays->selected);
    EXPECT_EQ(refusal(), "Can't start review. The application is acquiring.");
    operations->startRecording();
    EXPECT_EQ(refusal(), "Can't start review. The application is recording.");
    operations->stop(true);
    // Stopping and exporting finish later, so the engine must be idle before the next operation
    // starts.
    ASSERT_TRUE(waitFor([this] { return operations->isIdle(0); }));
    operations->startExport(request({1}));
    EXPECT_EQ(refusal(), "Can't start review. The application is exporting.");
    ASSERT_TRUE(waitFor([this] { return operations->isIdle(0); }));
    operations->startReview(false);
    EXPECT_EQ(refusal(), "Can't start review. The application is already reviewing.");
}

} // namespace
