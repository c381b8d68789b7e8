/*
 * Checks how Acquire fetches frames in the background and hands them to its listeners, even if
 * these throw, block or are removed in the middle of it. `start` prepares a fake camera that
 * numbers its frames from 0, so a lost or repeated frame shows in the numbers that FrameNotes
 * collects. Each test must call `start` first, because TearDown uses the objects made there.
 * Listeners are local to the tests and so have to be removed, or the acquisition stopped, before
 * they go.
 */
#include "application/engine/cameras/acquire.h"

#include "common/system/raise.h"
#include "tests/application/engine/cameras/live_camera.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

using namespace Ostrel;
using namespace testing;
using namespace std::chrono_literals;

namespace {

class Acquisition : public Test {
protected:
    void start(const std::string& name, std::chrono::microseconds period, int frameSkip = 0) {
        driver = &fakeCamera(name);
        driver->period = period;
        driver->nextValue = 0;
        Camera::Settings settings = fakeCameraSettings(QString::fromStdString(name));
        settings.FrameSkip = frameSkip;
        camera = boost::make_shared<Camera>(7, settings, 0);
        // The camera must be prepared before Acquire gets it.
        ASSERT_TRUE(camera->prepareAcquisition(false, false));
        acquire = std::make_unique<Acquire>(camera);
    }

    void TearDown() override {
        // Acquire goes first, so that nothing fetches frames when the camera ends the acquisition.
        acquire.reset();
        camera->endAcquisition();
    }

    FakeCamera* driver = nullptr;
    CameraHandle camera;
    std::unique_ptr<Acquire> acquire;
};

TEST_F(Acquisition, SkipsTheConfiguredNumberOfFrames) {
    // Two frames are skipped after each one delivered, so every third number arrives: 0, 3, 6, 9.
    start("skipping", 1ms, 2);
    FrameNotes notes;
    acquire->addFrameListener(&notes);
    std::vector<std::uint32_t> words = notes.waitForFrames(4);
    acquire->removeFrameListener(&notes);
    // More than four frames may have arrived by then.
    words.resize(4);
    EXPECT_THAT(words, ElementsAre(0, 3, 6, 9));
}

TEST_F(Acquisition, DeliversAllFramesEvenIfAReceiverThrows) {
    start("failing", 1ms);
    FrameNotes receivers[3];
    // The first two receivers throw, one the program's own kind of error and one a standard
    // exception. The third must get its frames all the same.
    receivers[0].during = [] { Common::raiseUnlogged("one kind"); };
    receivers[1].during = [] { throw std::runtime_error("another kind"); };
    for (FrameNotes& receiver : receivers) {
        acquire->addFrameListener(&receiver);
        // Adding a receiver twice must have no effect. Otherwise each frame would come twice and
        // the numbers below would not rise by one.
        acquire->addFrameListener(&receiver);
    }
    for (FrameNotes& receiver : receivers)
        receiver.waitForFrames(5);
    for (FrameNotes& receiver : receivers)
        acquire->removeFrameListener(&receiver);
    for (FrameNotes& receiver : receivers) {
        const std::vector<std::uint32_t> words = receiver.waitForFrames(5);
        for (std::size_t i = 1; i < words.size(); ++i)
            EXPECT_EQ(words[i], words[i - 1] + 1);
    }
}

TEST_F(Acquisition, DoesNotWaitForTheDriverWhenRemovingTheLastReceiver) {
    start("slow", 1ms);
    // The first fetch takes 100 ms, which leaves time to exchange the receivers while it runs.
    driver->responses = {{1, 70, 0, 100ms}, {1, 71}};
    FrameNotes hidden, shown;
    acquire->addFrameListener(&hidden);
    driver->waitUntilFetching();
    acquire->removeFrameListener(&hidden);
    {
        const std::lock_guard lock(driver->mutex);
        // The driver is still busy with the same fetch, so the removal can't have waited for it.
        EXPECT_TRUE(driver->isFetching);
    }
    acquire->addFrameListener(&shown);
    // The frame whose fetch began for `hidden` goes to the receiver that is there when it arrives.
    EXPECT_EQ(shown.waitForFrames(2)[0], 70u);
    EXPECT_THAT(hidden.waitForFrames(0), IsEmpty());
    acquire->removeFrameListener(&shown);
}

TEST_F(Acquisition, CanBeStoppedWhileTheDriverWaitsForAFrame) {
    start("silent", 0ms);
    FrameNotes notes;
    acquire->addFrameListener(&notes);
    driver->waitUntilFetching();
    // The stop is requested before the driver's wait is aborted. In the other order, the next
    // fetch could begin in between and `wait` might not return.
    acquire->requestStop();
    camera->abortDriverWait();
    acquire->wait();
    // A stopped acquisition can't be started again.
    acquire->addFrameListener(&notes);
    EXPECT_THAT(notes.waitForFrames(0), IsEmpty());
}

TEST_F(Acquisition, DeliversTheLastFrameToAllReceivers) {
    start("ending", 1ms);
    FrameNotes receivers[2];
    std::atomic<bool> isStopped = false;
    // Holds the first frame in the first receiver until the stop has been requested, so the second
    // one can get it only after that.
    receivers[0].during = [&] {
        while (!isStopped)
            std::this_thread::sleep_for(1ms);
    };
    for (FrameNotes& receiver : receivers)
        acquire->addFrameListener(&receiver);
    receivers[0].waitForFrames(1);
    acquire->requestStop();
    isStopped = true;
    acquire->wait();
    // Compared after `wait`, when no more frames can arrive.
    EXPECT_EQ(receivers[1].waitForFrames(0).size(), receivers[0].waitForFrames(0).size());
}

TEST_F(Acquisition, RemovesAReceiverWhileAnotherOneIsBlocked) {
    start("blocked", 1ms);
    FrameNotes receivers[2];
    std::atomic<bool> isLeft = false;
    FrameNotes& blocked = receivers[1];
    blocked.during = [&] {
        while (!isLeft)
            std::this_thread::sleep_for(1ms);
    };
    for (FrameNotes& receiver : receivers)
        acquire->addFrameListener(&receiver);
    blocked.waitForFrames(1);
    // Must return although the other receiver is stuck in its call. If it waited for that, the
    // test would hang, because `isLeft` is set only afterwards.
    acquire->removeFrameListener(&receivers[0]);
    // Releases the receiver before its own removal, which has to wait for a running call.
    isLeft = true;
    acquire->removeFrameListener(&blocked);
}

TEST_F(Acquisition, DoesNotCallRemovedReceivers) {
    start("busy", 10us);
    FrameNotes stays, leavesItself;
    // Removes the receiver from within its own call, which must not wait for that call to end.
    leavesItself.during = [&] { acquire->removeFrameListener(&leavesItself); };
    acquire->addFrameListener(&stays);
    acquire->addFrameListener(&leavesItself);
    for (int i = 0; i < 200; ++i) {
        const auto visitor = std::make_unique<FrameNotes>();
        acquire->addFrameListener(visitor.get());
        // Even rounds remove a visitor that has had a frame. Odd rounds remove it at once, perhaps
        // just as its first frame is being delivered.
        if (i % 2 == 0)
            visitor->waitForFrames(1);
        // The visitor is destroyed right after this, so no call may follow or still be running.
        acquire->removeFrameListener(visitor.get());
    }
    EXPECT_THAT(leavesItself.waitForFrames(1), SizeIs(1));
    acquire->removeFrameListener(&stays);
}

} // namespace
