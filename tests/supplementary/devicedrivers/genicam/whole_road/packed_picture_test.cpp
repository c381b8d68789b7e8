/*
 * Sends one picture of packed 12-bit pixels from a simulated GigE camera through the driver in the
 * program's host, and compares what arrives byte by byte. The camera gets its format before the
 * device is opened, and the device finds it by the key in its configuration.
 */
#include "application/engine/hosting/streaming_device.h"
#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/application/engine/running_application.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(PackedPicture, ArrivesAsTheCameraSentIt) {
    const QByteArray& problem = CameraNetwork::instance()->problem();
    if (!problem.isEmpty())
        GTEST_SKIP() << "Not tested: " << problem.constData();
    // Two pixels share three bytes: 1920 * 1200 * 12 / 8 = 3'456'000.
    constexpr std::uint32_t mono12Packed = 0x010C0006, size = 3'456'000;
    const RunningApplication application;
    CameraPeer camera({.key = 7, .gigabitsPerSecond = 0.5});
    camera.set(CameraPeer::Width, 1920);
    camera.set(CameraPeer::Height, 1200);
    camera.set(CameraPeer::PixelFormat, mono12Packed);
    GenicamConfigBlock config;
    // This must be the key of the camera above.
    setConfigText(config.cameraIdentifier, "7");
    StreamingDeviceInfo info{};
    std::memcpy(info.hostConfigCopy, &config, sizeof config);
    StreamingDevice device("GigE", "genicam.dll", nullptr, 0, "GigE Vision", info.hostConfigCopy, false,
                           &info, 0);
    ASSERT_TRUE(device.prepareRecord(true)) << device.errorString().toStdString();

    const Common::FrameHandle frame = device.recordFrame(true);
    ASSERT_TRUE(frame);
    EXPECT_EQ(Common::getPackType(frame->getDataType()), Common::PackType::BitwiseMsb);
    ASSERT_EQ(frame->getBuffer()->getSize(), size);
    const std::uint8_t* const bytes = frame->getBuffer()->getData();
    // The expected bytes count up and wrap around: byte 255 is 255, byte 256 is 0. The assertion
    // ends the test at the first difference.
    for (std::uint32_t at = 0; at < size; ++at)
        ASSERT_EQ(bytes[at], std::uint8_t(at)) << at;
}
