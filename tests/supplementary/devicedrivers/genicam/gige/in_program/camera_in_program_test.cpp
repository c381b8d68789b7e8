/*
 * Runs GigE cameras through the whole program: cameras are inserted into the application's camera
 * manager, recorded by its operations and shown on a display that counts their frames. The tests
 * unplug the network, start a camera late or compare the bytes of a frame, and they read the
 * outcome from the frame counter, the application's messages and the recording. The last test goes
 * around displays and operations and drives a StreamingDevice directly. The key given to a
 * CameraPeer and the one in the configuration must agree, because the camera is looked up by it.
 */
#include "application/engine/cameras/camera_settings.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/streaming_device.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/application/engine/operations_test.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/simulated_camera.h"

#include <atomic>
#include <cstring>

using namespace Ostrel;
using namespace std::chrono_literals;
using namespace testing;

namespace {

/// Created before `main`, while there is only one thread.
const CameraNetwork network;

class GigeCameraIntegrationTest : public OperationsTest {
protected:
    void SetUp() override {
        if (!network.problem().isEmpty())
            GTEST_SKIP() << "Not tested: " << network.problem().constData();
        formatName = ExportFilterManager::nativeFormatName();
        OperationsTest::SetUp();
    }
    // A skipped SetUp never reaches the base class, so operations is still null and there is
    // nothing to tear down.
    void TearDown() override {
        if (operations)
            OperationsTest::TearDown();
    }

    // The identifier is the key as decimal text: key 7 becomes "7".
    static GenicamConfigBlock configFor(std::uint64_t key) {
        GenicamConfigBlock config;
        setConfigText(config.cameraIdentifier, std::to_string(key));
        return config;
    }
    void addCamera(std::uint64_t key) {
        GenicamConfigBlock config = configFor(key);
        // The reconnecting test depends on this, because its camera comes back with another width
        // than the recording began with.
        config.startupUserSet = 1;
        Camera::Settings settings;
        settings.Name = "GigE";
        settings.DriverModule = "genicam.dll";
        settings.DriverModel = "GigE Vision";
        // The block is copied as raw bytes, so it must fit into both destinations, and both must
        // hold the same settings.
        std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
        std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
        application->cameraManager()->insertCamera(settings, 10);
        displays->selected.insert(10);
        // Set before show(), so that the first frame is counted too.
        displays->displays[10].during = [this] { ++framesShown; };
        displays->show({10});
    }

    // Increased by the display's callback while waitFor polls it, hence atomic.
    std::atomic<int> framesShown = 0;
};

} // namespace

TEST_F(GigeCameraIntegrationTest, ContinuesARecordingAfterReconnecting) {
    CameraPeer camera({.key = 7});
    addCamera(7);
    operations->startRecording();
    ASSERT_TRUE(waitFor([&] { return framesShown > 5; })) << application.messages().join('\n').toStdString();

    network.setPlugged(false);
    ASSERT_TRUE(waitFor([&] { return !application.messages().filter("GigE: The camera").isEmpty(); }));
    // The camera has lost its settings together with its power. They are loaded from the startup user set.
    camera.set(CameraPeer::Width, 320);
    // Read after the loss was reported, so frames from before it don't count as new ones. If 8
    // were shown until then, the wait below ends at 14.
    const int before = framesShown;
    network.setPlugged(true);
    ASSERT_TRUE(waitFor([&] { return framesShown > before + 5; }));

    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    const auto recording = recordings->activeRecordingInfo();
    ASSERT_TRUE(recording);
    // The recording must have gone on after the loss, so it holds more frames than were shown
    // before.
    EXPECT_GT(recording->cameraData->front()->frameCount, std::uint64_t(before));
    EXPECT_THAT(
        application.messages().filter("GigE: The camera"),
        ElementsAre("GigE: The camera doesn't answer any more. It is connected again as soon as it is back.",
                    "GigE: The camera is back."));
}

TEST_F(GigeCameraIntegrationTest, ShowsACameraThatBecomesAvailableLater) {
    addCamera(0);
    EXPECT_THAT(application.messages().filter("Unable to initialize camera"), SizeIs(1));
    // Started only after the failed attempt has been reported, so the pictures must come from a
    // later attempt of the program.
    const SimulatedCamera simulated;
    ASSERT_TRUE(waitFor([&] { return framesShown > 5; })) << application.messages().join('\n').toStdString();
    EXPECT_THAT(application.messages().filter("GigE: The camera"), ElementsAre("GigE: The camera is back."));

    double exposure = 0, minimum = 0, maximum = 0;
    using DeviceDriver::Argument;
    // The last three arguments carry addresses, through which the call hands back the exposure and
    // its limits.
    EXPECT_EQ(application->cameraManager()->camera(10)->generalControl(
                  1, {1001, 0, 0, 0, Argument(&exposure), Argument(&minimum), Argument(&maximum)}),
              1);
    EXPECT_EQ(exposure, 10'000);
    EXPECT_EQ(minimum, 10);
    EXPECT_EQ(maximum, 10'000'000);
}

TEST_F(GigeCameraIntegrationTest, DeliversPackedFramesUnchanged) {
    constexpr std::uint32_t mono12Packed = 0x010C0006;
    // A frame has 1920 x 1200 pixels of 12 bits, which makes 3,456,000 bytes. At half a gigabit
    // per second, these take about 55 ms.
    CameraPeer camera({.key = 7, .gigabitsPerSecond = 0.5});
    camera.set(CameraPeer::Width, 1920);
    camera.set(CameraPeer::Height, 1200);
    camera.set(CameraPeer::PixelFormat, mono12Packed);
    StreamingDeviceInfo info{};
    const GenicamConfigBlock config = configFor(7);
    std::memcpy(info.hostConfigCopy, &config, sizeof config);
    StreamingDevice device("GigE", "genicam.dll", nullptr, 0, "GigE Vision", info.hostConfigCopy, false,
                           &info, 0);
    ASSERT_TRUE(device.prepareRecord(true)) << device.errorString();

    const Common::FrameHandle frame = device.recordFrame(true);
    ASSERT_TRUE(frame) << device.errorString();
    EXPECT_EQ(Common::getPackType(frame->getDataType()), Common::PackType::BitwiseMsb);
    ASSERT_EQ(frame->getBuffer()->getSize(), 3'456'000u);
    const std::uint8_t* const bytes = frame->getBuffer()->getData();
    // The expected bytes count up and start again after 255, so byte 257 is 1. Unpacked pixels or
    // swapped bytes would break this pattern.
    for (std::uint32_t at = 0; at < 3'456'000; ++at)
        ASSERT_EQ(bytes[at], std::uint8_t(at)) << at;

    // The camera's window can be hidden immediately, even if there are no more pictures.
    camera.isUnresponsive = true;
    // After Stop, recordFrame has to return an empty handle instead of waiting for a picture from
    // the silent camera.
    device.notify(DeviceDriver::Stop);
    EXPECT_FALSE(device.recordFrame(true));
}
