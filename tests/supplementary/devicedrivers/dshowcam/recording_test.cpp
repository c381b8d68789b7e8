/*
 * Checks recording and live display with a simulated webcam that is unplugged, replaced or
 * reconfigured while the application runs. The fixture plugs the webcam in, inserts a camera with
 * the identifier 10 that uses the DirectShow driver, and shows it on a display whose callback
 * counts frames. The tests wait on this counter and on the application's messages instead of
 * calling the driver. Since the counter is never reset, a test that wants new frames remembers its
 * value and waits for a higher one.
 */
#include "application/engine/hosting/export_filter_manager.h"
#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"
#include "tests/application/engine/operations_test.h"
#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"

#include <atomic>
#include <cstring>

using namespace Ostrel;
using namespace std::chrono_literals;
using namespace testing;

namespace {

class WebcamIntegrationTest : public OperationsTest {
protected:
    void SetUp() override {
        formatName = ExportFilterManager::nativeFormatName();
        OperationsTest::SetUp();
        plug(0, webcam);
        // 600,000 ms are ten minutes, so that no test sees the driver give up on a frame by
        // itself.
        const DirectShow::StoredConfig config{{.timeout = 600'000}, {}, {}};
        Camera::Settings settings;
        settings.Name = "Webcam";
        settings.DriverModule = "dshowcam.dll";
        std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
        std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
        application->cameraManager()->insertCamera(settings, 10);
        displays->selected.insert(10);
        displays->displays[10].during = [this] { ++framesShown; };
        displays->show({10});
    }
    void TearDown() override {
        // Two tests have already unplugged number 0 at this point, so unplug() has to accept a
        // number without a device.
        OperationsTest::TearDown();
        unplug(0);
    }

    const std::shared_ptr<SimulatedWebcam> webcam = std::make_shared<SimulatedWebcam>();
    std::atomic<int> framesShown = 0;
};

TEST_F(WebcamIntegrationTest, RecordsAllFramesUntilTheWebcamIsUnplugged) {
    operations->startRecording();
    ASSERT_TRUE(waitFor([&] { return framesShown > 20; })) << application.messages().join('\n').toStdString();
    unplug(0);
    ASSERT_TRUE(waitFor([&] { return !application.messages().filter("has been unplugged").isEmpty(); }));
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    const auto recording = recordings->activeRecordingInfo();
    ASSERT_TRUE(recording);
    EXPECT_GE(recording->cameraData->front()->frameCount, 20u);
    EXPECT_THAT(application.messages().filter("has been unplugged"), SizeIs(1));
}

TEST_F(WebcamIntegrationTest, ContinuesARecordingAfterReconnecting) {
    operations->startRecording();
    ASSERT_TRUE(waitFor([&] { return framesShown > 5; }));
    unplug(0);
    ASSERT_TRUE(waitFor([&] { return !application.messages().filter("has been unplugged").isEmpty(); }));
    // Frames still on their way are shown before the counter is read, so that later ones must come
    // from the reconnected webcam.
    QTest::qWait(100);
    const int framesBefore = framesShown;
    webcam->isBusy = true; // other programs examine new devices
    plug(3, webcam);       // the system may give it another name
    // Attempts to open the webcam in these 1.2 seconds find it busy, and the recording has to
    // outlast them.
    QTest::qWait(1200);
    webcam->isBusy = false;
    EXPECT_TRUE(waitFor([&] { return framesShown > framesBefore + 5; }));
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    unplug(3);
    // At least 6 frames were shown before the interruption and 6 after it, so 10 leaves a margin
    // of two.
    EXPECT_GE(recordings->activeRecordingInfo()->cameraData->front()->frameCount, 10u);
}

TEST_F(WebcamIntegrationTest, ShowsAnotherModelPluggedIntoTheSamePort) {
    ASSERT_TRUE(waitFor([&] { return framesShown > 0; }));
    unplug(0);
    ASSERT_TRUE(waitFor([&] { return !application.messages().filter("has been unplugged").isEmpty(); }));
    QTest::qWait(100);
    const int framesBefore = framesShown;
    const auto other = std::make_shared<SimulatedWebcam>();
    other->modes = {{V4L2_PIX_FMT_YUYV, 320, 240, 30}};
    plug(0, other);
    EXPECT_TRUE(waitFor([&] { return framesShown > framesBefore + 5; }));
}

TEST_F(WebcamIntegrationTest, ContinuesAfterTheVideoSignalChanges) {
    ASSERT_TRUE(waitFor([&] { return framesShown > 0; }));
    webcam->changeSignal({V4L2_PIX_FMT_YUYV, 320, 240, 30});
    QTest::qWait(100);
    const int framesBefore = framesShown;
    EXPECT_TRUE(waitFor([&] { return framesShown > framesBefore + 5; }));
    // The camera has to report the new size as well, not just go on showing frames.
    EXPECT_EQ(Common::getWidth(application->cameraManager()->camera(10)->dataType(false)), 320u);
}

TEST_F(WebcamIntegrationTest, StopsWithoutWaitingForMissingFrames) {
    ASSERT_TRUE(waitFor([&] { return framesShown > 0; }));
    webcam->setDeliversNoFrames(true);
    // Frames that have already arrived are still shown.
    QTest::qWait(100);
    const auto start = std::chrono::steady_clock::now();
    displays->show({});
    EXPECT_FALSE(operations->isAcquiring(0));
    // The driver waits ten minutes for a frame.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

} // namespace
