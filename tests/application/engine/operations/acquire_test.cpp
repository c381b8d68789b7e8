/*
 * Runs an `Acquire` on a fake camera and checks which frame numbers its listeners receive, with
 * frame skipping and with listeners that throw. `start` sets up driver, camera and acquisition in
 * that order, and `TearDown` ends the acquisition before the camera. The listeners are locals of
 * the test body, so they are removed before it ends, while `acquire` still exists.
 */
#include "application/engine/operations/acquire.h"

#include "common/system/raise.h"
#include "tests/application/engine/operations/live_camera.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QThread>

#include <atomic>
#include <chrono>
#include <stdexcept>

using namespace Ostrel;
using namespace testing;
using namespace std::chrono_literals;

namespace {

class Acquisition : public Test {
protected:
    void start(const std::string& name, std::chrono::microseconds period, int frameSkip = 0) {
        driver = &fakeCamera(name);
        driver->period = period;
        Camera::Settings settings = fakeCameraSettings(QString::fromStdString(name));
        settings.FrameSkip = frameSkip;
        camera = boost::make_shared<Camera>(7, settings, 0);
        ASSERT_TRUE(camera->prepareAcquisition(false, false));
        acquire = std::make_unique<Acquire>(camera);
    }

    void TearDown() override {
        acquire.reset();
        camera->endAcquisition();
    }

    FakeCamera* driver = nullptr;
    CameraHandle camera;
    std::unique_ptr<Acquire> acquire;
};

TEST_F(Acquisition, KeepsOneFrameOfThree) {
    start("skipping", 1ms, 2);
    FrameNotes notes;
    acquire->addFrameListener(&notes);
    std::vector<std::uint32_t> words = notes.await(4);
    acquire->removeFrameListener(&notes);
    // More than four frames may have arrived by now. Two are skipped after each one kept, hence 0,
    // 3, 6, 9.
    words.resize(4);
    EXPECT_THAT(words, ElementsAre(0, 3, 6, 9));
}

TEST_F(Acquisition, AFailingReceiverCostsTheOthersNoFrame) {
    start("failing", 1ms);
    FrameNotes receivers[3];
    receivers[0].during = [] { Common::raiseUnlogged("one kind"); };
    receivers[1].during = [] { throw std::runtime_error("another kind"); };
    for (FrameNotes& receiver : receivers) {
        acquire->addFrameListener(&receiver);
        // Adding a receiver again must change nothing: a frame delivered twice would repeat its
        // number and fail the check below.
        acquire->addFrameListener(&receiver);
    }
    for (FrameNotes& receiver : receivers)
        receiver.await(5);
    for (FrameNotes& receiver : receivers)
        acquire->removeFrameListener(&receiver);
    for (FrameNotes& receiver : receivers) {
        const std::vector<std::uint32_t> words = receiver.await(5);
        // The first number depends on when the receiver joined, so only the steps between
        // neighbours are checked.
        for (std::size_t i = 1; i < words.size(); ++i)
            EXPECT_EQ(words[i], words[i - 1] + 1);
    }
}

} // namespace
