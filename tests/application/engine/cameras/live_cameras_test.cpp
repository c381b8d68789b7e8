/*
 * Checks which cameras acquire images as displays are shown and hidden, recordings run and
 * acquisition is suspended, mostly while a driver hangs, fails or calls back at an awkward moment.
 * A test adds cameras, scripts their fake drivers through `driver(key)`, and then changes the
 * shown displays. The results appear in `isAcquiring`, in the drivers' call lists and in the
 * images that reach the displays. Key 0 is no camera here but addresses all of them at once. A
 * waiting driver is released by changing its script under its mutex and notifying `changed`.
 */
#include "tests/application/engine/operations_test.h"

#include <QTimer>

using namespace Ostrel;
using namespace testing;

using LiveCameras = OperationsTest;

TEST_F(LiveCameras, AcquireOnlyWhileTheyAreShown) {
    addCamera(3);
    addCamera(5);
    EXPECT_TRUE(operations->isIdle(0));
    displays->show({3, 5});
    // Three images prove that camera 3 was really streaming before it is hidden.
    displays->displays[3].waitForFrames(3);
    displays->show({5});
    EXPECT_FALSE(operations->isAcquiring(3));
    EXPECT_TRUE(operations->isAcquiring(5));

    application->setPerspective(Application::ReviewPerspective, false);
    EXPECT_FALSE(operations->isAcquiring(0));
    application->setPerspective(Application::RecordPerspective, false);
    // Camera 5 starts again without another call of `show`, because the set of shown displays
    // outlasts the change of perspective.
    EXPECT_TRUE(operations->isAcquiring(5));

    // The camera is deleted before its window is closed.
    application->cameraManager()->deleteCameras({5});
    EXPECT_FALSE(operations->isAcquiring(0));
    EXPECT_EQ(driver(5).calls.back(), "sdClose");
}

TEST_F(LiveCameras, StopWhileTheirDriversWaitForFrames) {
    const std::set<CameraKey> cameras = {3, 5, 7};
    for (const CameraKey key : cameras) {
        addCamera(key);
        driver(key).period = {};
    }
    displays->show(cameras);
    // Without this wait, the suspension could begin before a driver is inside its fetch call, and
    // the test would miss the case it is about.
    for (const CameraKey key : cameras)
        driver(key).waitUntilFetching();
    // The suspension lasts as long as this handle. The calls are checked without waiting, so
    // `suspendAcquisition` must return only after all three drivers have ended their recording.
    const std::shared_ptr<void> suspension = operations->suspendAcquisition({0});
    for (const CameraKey key : cameras)
        EXPECT_THAT(driver(key).calls, Contains("sdEndRecord"));
}

TEST_F(LiveCameras, ProcessEventsWhileADriverIsSlowToStop) {
    for (const CameraKey key : {3, 5})
        addCamera(key);
    driver(3).hangs = true;
    displays->show({3, 5});
    driver(3).waitUntilFetching();

    // In the meantime, the user shows the camera again and starts a recording.
    bool isServed = false;
    // This runs only if `show({5})` below processes events while it waits for driver 3. It is also
    // what releases that driver.
    QTimer::singleShot(0, operations, [&] {
        isServed = true;
        // `waitForFrames(0)` returns at once with the images so far. If there are 7, this waits
        // for 10, which shows that camera 5 keeps delivering while the other driver is stuck.
        displays->displays[5].waitForFrames(displays->displays[5].waitForFrames(0).size() + 3);
        displays->show({3, 5});
        operations->startRecording();
        // The recording is only requested at this point. It begins after driver 3 has stopped,
        // which the wait further below confirms.
        EXPECT_FALSE(operations->isRecording(0));
        const std::lock_guard lock(driver(3).mutex);
        driver(3).hangs = false;
        driver(3).changed.notify_all();
    });
    displays->show({5});
    EXPECT_TRUE(isServed);
    EXPECT_TRUE(waitFor([this] { return operations->isRecording(3); }));
    displays->displays[3].waitForFrames(1);
    std::vector<std::string> calls = driver(3).calls;
    // Keeps the starts and stops only. The expected order shows that the camera is started again
    // after its stop has finished, and just once although both the display and the recording ask
    // for it.
    std::erase_if(
        calls, [](const std::string& call) { return !call.ends_with("Record") && !call.ends_with("live"); });
    EXPECT_THAT(calls, ElementsAre("sdPrepareRecord live", "sdEndRecord", "sdPrepareRecord live"));
}

TEST_F(LiveCameras, KeepRunningWhenOtherCamerasDriversHang) {
    // The threads of these drivers never end, but the program must still be able to exit.
    const std::set<CameraKey> hanging = {21, 22};
    addCamera(5);
    for (const CameraKey key : hanging) {
        addCamera(key);
        driver(key).hangs = true;
    }
    displays->show({5, 21, 22});
    for (const CameraKey key : hanging)
        driver(key).waitUntilFetching();
    QElapsedTimer elapsed;
    elapsed.start();
    displays->show({5});
    // Each hanging driver is given at least 10 seconds. Waiting for the two in turn would take 20
    // or more, so staying below 19 shows that both are awaited together.
    EXPECT_GE(elapsed.elapsed(), 10'000);
    EXPECT_LT(elapsed.elapsed(), 19'000) << "one after the other";
    EXPECT_THAT(application.messages(),
                ElementsAre("Camera Cam 21 does not answer. It stays off until Ostrel is restarted.",
                            "Camera Cam 22 does not answer. It stays off until Ostrel is restarted."));

    // The program must not call these drivers again.
    const std::vector<std::string> calls = driver(21).calls;
    // The steps from here to `close` must take less than 9 seconds, which is shorter than a single
    // wait for a hanging driver. So none of them may wait for camera 21 or 22 again.
    elapsed.start();
    displays->show({5, 21, 22});
    EXPECT_FALSE(operations->isAcquiring(21));
    const std::size_t frames = displays->displays[5].waitForFrames(0).size();
    displays->displays[5].waitForFrames(frames + 3);
    application->cameraManager()->deleteCameras({21});
    application->close();
    EXPECT_LT(elapsed.elapsed(), 9000);
    EXPECT_EQ(driver(21).calls, calls);
}

TEST_F(LiveCameras, RetryAfterAFailedStartWithoutRepeatingTheError) {
    addCamera(3);
    addCamera(5);
    driver(3).arms = false;
    driver(3).error = u"No link.";
    displays->show({3, 5});
    const std::vector<OperationChange> failedStart = {{Operation::Live, 3, true},
                                                      {Operation::Live, 3, false}};
    // Camera 5 starts before the failure of camera 3 is reported, so one camera's failing start
    // doesn't hold up the others.
    EXPECT_THAT(operationChanges,
                ElementsAre(failedStart[0], OperationChange{Operation::Live, 5, true}, failedStart[1]));
    EXPECT_TRUE(operations->isAcquiring(5));
    // This signal must not lead to a second message about the same failure.
    emit application->cameraManager()->sigCameraMapChanged();
    const QStringList messages = application.messages();
    EXPECT_THAT(messages, ElementsAre("Cam 3: Unable to start streaming: No link."));

    // Drops the changes of the first attempt, so that the next entry can only come from the
    // automatic retry.
    operationChanges.clear();
    QElapsedTimer elapsed;
    elapsed.start();
    EXPECT_TRUE(waitFor([this] { return !operationChanges.empty(); }));
    EXPECT_GT(elapsed.elapsed(), 2000);
    // The retry is announced and ended like the first attempt, but the final check of the messages
    // shows that it stays silent for the user.
    EXPECT_EQ(operationChanges, failedStart);
    driver(3).arms = true;
    EXPECT_TRUE(waitFor([this] { return operations->isAcquiring(3); }));
    EXPECT_EQ(application.messages(), messages);
}

TEST_F(LiveCameras, PostponeChangesWhileADriverIsStarting) {
    for (const CameraKey key : {3, 5, 7})
        addCamera(key, key != 7);
    const auto armed = [](CameraKey key) {
        return std::count(driver(key).calls.begin(), driver(key).calls.end(), "sdPrepareRecord live");
    };
    bool isServed = false;
    driver(3).during = [&](const std::string& function) {
        // Other functions fail the first condition and leave `isServed` alone. The first
        // `sdPrepareRecord` sets it and continues, and later ones find it true and return, so the
        // requests below are made once.
        if (function != "sdPrepareRecord" || std::exchange(isServed, true))
            return;
        displays->show({3, 5, 7});
        operations->startRecording();
        // Driver 3 is still inside its start function here, so the start of camera 5 must have
        // been put off.
        EXPECT_THAT(driver(5).calls, Not(Contains(StartsWith("sdPrepareRecord"))));
    };
    displays->show({3});
    EXPECT_TRUE(waitFor([this] { return operations->isRecording(5); }));
    // The postponed requests are merged: each camera is started once, not once for the display and
    // again for the recording.
    for (const CameraKey key : {3, 5, 7})
        EXPECT_EQ(armed(key), 1) << key;
    displays->displays[3].waitForFrames(3);

    // The camera is suspended while its driver is still starting.
    operations->stop(true);
    EXPECT_TRUE(waitFor([this] { return !operations->isRecording(0); }));
    displays->show({});
    // Lets the next callback act on one more start.
    isServed = false;
    std::shared_ptr<void> suspension;
    driver(3).during = [&](const std::string& function) {
        // The handle is kept outside the callback, so the suspension is still in force when the
        // driver's start function returns.
        if (function == "sdPrepareRecord" && !std::exchange(isServed, true))
            suspension = operations->suspendAcquisition({3});
    };
    displays->show({3});
    EXPECT_TRUE(isServed);
    EXPECT_FALSE(operations->isAcquiring(3));
    EXPECT_FALSE(application->cameraManager()->camera(3)->state().isLive());
    driver(3).during = nullptr;
    // Ending the suspension starts the shown camera before `reset` returns, as the next line
    // doesn't wait.
    suspension.reset();
    EXPECT_TRUE(operations->isAcquiring(3));
}

TEST_F(LiveCameras, StayStoppedUntilTheirSuspensionEnds) {
    for (const CameraKey key : {3, 5, 7})
        addCamera(key);
    driver(7).arms = false;
    displays->show({3, 7});
    operations->startRecording();
    EXPECT_FALSE(operations->isRecording(0));
    // Camera 5 isn't shown, so only the recording keeps it acquiring in the checks below.
    displays->selected = {5};
    operations->startRecording();
    {
        const std::shared_ptr<void> suspension = operations->suspendAcquisition({3, 7});
        // Suspensions of the same camera overlap. Ending this inner one must not start camera 3,
        // which the outer one still covers.
        operations->suspendAcquisition({3}).reset();
        driver(3).calls.clear();
        // Suspended cameras stay off when other cameras are tried again or the recording ends.
        emit displays->sigVisibleCamerasChanged();
        EXPECT_FALSE(operations->isAcquiring(3));
        EXPECT_TRUE(operations->isAcquiring(5));
        EXPECT_THAT(driver(3).calls, IsEmpty());
        // Camera 7 could start from now on, but it has to wait for the end of this scope, which
        // releases the suspension.
        driver(7).arms = true;
    }
    for (const CameraKey key : {3, 5, 7})
        EXPECT_TRUE(operations->isAcquiring(key)) << key;

    // A hidden camera isn't started again. While a recording is shown, no camera is.
    displays->show({7});
    application->cameraManager()->camera(3)->configureDriver();
    EXPECT_FALSE(operations->isAcquiring(3));
    operations->stop(false);
    EXPECT_TRUE(waitFor([this] { return !operations->isRecording(0); }));
    // Changes the perspective while the driver's dialog is open. Camera 7 is among the shown
    // displays, but must stay off when `configureDriver` returns.
    driver(7).during = [&](const std::string& function) {
        if (function == "sdShowDialog")
            application->setPerspective(Application::ReviewPerspective, false);
    };
    application->cameraManager()->camera(7)->configureDriver();
    driver(7).during = nullptr;
    EXPECT_FALSE(operations->isAcquiring(0));
}

TEST_F(LiveCameras, RetryAfterAFailedRestartDuringARecording) {
    addCamera(3);
    addCamera(5);
    operations->startRecording();
    driver(3).arms = false;
    // Simulate that the camera is connected again, but fails to start at the first attempt.
    operations->suspendAcquisition({3}).reset();
    EXPECT_FALSE(operations->isAcquiring(3));
    driver(3).arms = true;
    // If there are 12 entries now, the wait below ends at 23. Only a retried start lets the
    // recording grow like this.
    const std::size_t before = recorded(0).size();
    EXPECT_TRUE(waitFor([&] { return recorded(0).size() > before + 10; }));
}

TEST_F(LiveCameras, DeliverNoFramesToAClosedDisplay) {
    addCamera(3);
    driver(3).hangs = true;
    displays->show({3});
    driver(3).waitUntilFetching();
    TestDisplays::Display& picture = displays->displays[3];
    bool isClosed = false;
    QTimer::singleShot(0, operations, [&] {
        isClosed = true;
        // The listener is removed before the driver gets its last frame, so that frame arrives
        // when nobody should receive it.
        operations->removeFrameListener(3, static_cast<CameraDisplay*>(&picture));
        const std::lock_guard lock(driver(3).mutex);
        // The driver still returns a frame.
        driver(3).hangs = driver(3).isStopped = false;
        driver(3).responses.push_back({1, 99});
        driver(3).changed.notify_all();
    });
    displays->show({});
    EXPECT_TRUE(isClosed);
    // `waitForFrames(0)` doesn't wait, it just returns what the display has received.
    EXPECT_THAT(picture.waitForFrames(0), IsEmpty());
}
