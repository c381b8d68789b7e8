/*
 * Plays a camera loss through the running program: a camera entry is inserted, a simulated camera
 * appears for it, falls silent during a recording and comes back. The fixture joins the program
 * set up by `OperationsTest` with the simulated network, and skips the test if that network has a
 * problem. The test follows the frame counter of the display and the program's messages to know
 * when to take its next step. In the end it reads the recorded frames back and looks for the loss
 * in their timestamps.
 */
#include "application/engine/hosting/export_filter_manager.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/application/engine/operations/operations_test.h"
#include "tests/supplementary/devicedrivers/genicam/gige/simulated_camera.h"

#include <algorithm>

using namespace Ostrel;
using namespace testing;

namespace {

/// Before `main` and its threads.
const CameraNetwork network;

/// From a GigE Vision camera to the disk, with all that the program does on the way.
class GenicamRoad : public OperationsTest {
protected:
    static constexpr CameraKey key = 10;

    GenicamRoad() { formatName = ExportFilterManager::nativeFormatName(); }
    void SetUp() override {
        // This comes before the base class is set up, so a skipped test leaves `operations` empty.
        if (!network.problem().isEmpty())
            GTEST_SKIP() << "Not tested: " << network.problem().constData();
        OperationsTest::SetUp();
    }
    void TearDown() override {
        // GoogleTest calls `TearDown` even after a skip in `SetUp`. Then there is nothing to end.
        if (operations)
            OperationsTest::TearDown();
    }

    void addCamera() {
        Camera::Settings settings;
        settings.Name = "Left";
        settings.DriverModule = "genicam.dll";
        settings.DriverModel = "GigE Vision";
        GenicamConfigBlock config;
        // The hardware address of a simulated camera that nobody has given one.
        setConfigText(config.cameraIdentifier, "0");
        // The block is copied byte by byte into both places, so it must fit into each of them.
        std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
        std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
        application->cameraManager()->insertCamera(settings, key);
        displays->selected.insert(key);
        displays->show({key});
    }
    // Counts the messages so far that contain the text. The counts add up over the whole test.
    int toldTimes(const QString& text) const { return application.messages().filter(text).size(); }
    std::uint64_t recordedFrames() const { return displays->displays[key].recordedFrames; }
};

TEST_F(GenicamRoad, ARecordingGoesOnWhenALostCameraIsBack) {
    addCamera();
    // The simulated camera is created only after this, so the first attempt to initialize must
    // fail.
    EXPECT_EQ(toldTimes("Unable to initialize camera"), 1);
    SimulatedCamera simulated;
    const CameraHandle camera = application->cameraManager()->camera(key);
    ASSERT_TRUE(waitFor([&] { return camera->dataType(false)->getSize(true) == 512 * 512; }));
    ASSERT_TRUE(waitFor([&] { return operations->isAcquiring(key); }));

    double exposure = 0, minimum = 0, maximum = 0;
    using DeviceDriver::Argument;
    // The driver writes the three values through these pointers, so the variables must outlive the
    // call.
    EXPECT_EQ(camera->generalControl(
                  1, {1001, 0, 0, 0, Argument(&exposure), Argument(&minimum), Argument(&maximum)}),
              1);
    EXPECT_THAT((std::vector{exposure, minimum, maximum}), ElementsAre(10'000, 10, 10'000'000));

    operations->startRecording();
    constexpr std::uint64_t some = 20;
    ASSERT_TRUE(waitFor([&] { return recordedFrames() > some; }));
    simulated.setFrozen(true);
    ASSERT_TRUE(waitFor([&] { return toldTimes("Left: The camera doesn't answer any more.") == 1; }));
    // Read only after the loss was reported. If it is 30, the recording must get beyond 50 to
    // prove that new frames arrive.
    const std::uint64_t before = recordedFrames();
    simulated.setFrozen(false);
    ASSERT_TRUE(waitFor([&] { return recordedFrames() > before + some; }));
    EXPECT_TRUE(operations->isRecording(key));
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));

    const auto recording = recordings->activeRecordingInfo();
    ASSERT_TRUE(recording);
    const auto stream = recording->cameraData->front();
    EXPECT_GT(stream->frameCount, before + some);
    const CameraHandle recorded = application->cameraManager()->reviewCamera(1);
    std::vector<std::int64_t> gaps;
    // Starts at 1 because each frame is compared with the one before it: 50 frames give 49 gaps.
    for (std::uint64_t n = 1; n < stream->frameCount; ++n)
        gaps.push_back(recorded->readFrame(n, true)->getTimestamp().ticks() -
                       recorded->readFrame(n - 1, true)->getTimestamp().ticks());
    // A tick count above four seconds can't come from the normal distance of two frames, only from
    // the time without a camera.
    const auto longGaps = std::count_if(gaps.begin(), gaps.end(), [](std::int64_t gap) {
        return gap > 4 * std::int64_t(Common::Timestamp::ticksPerSecond);
    });
    EXPECT_EQ(longGaps, 1) << "while the camera was away";
    EXPECT_EQ(toldTimes("Left: The camera doesn't answer any more."), 1);
    // At first, and after the loss.
    EXPECT_EQ(toldTimes("Left: The camera is back."), 2);
}

} // namespace
