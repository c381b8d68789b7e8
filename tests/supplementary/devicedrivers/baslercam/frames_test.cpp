/*
 * Records from simulated cameras through the driver's recording functions and checks the pixels,
 * times, buffers and messages that reach the host. For GigE, a callback on the simulated camera
 * decides what is sent when acquisition starts. A test therefore has to install it before it arms
 * the driver. Another test plugs a simulated USB3 camera into the bus instead.
 */
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/supplementary/devicedrivers/baslercam/pylon_test.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"
#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/simulated_camera.h"

#include <chrono>

using namespace testing;
using namespace std::chrono_literals;

namespace {

constexpr int frameSize = 64 * 48, frameCount = 8, damagedFrame = 5;

class PylonFramesTest : public PylonTest {
protected:
    /// Sends frames that are filled with their numbers. Their timestamps are 5,000,000 ticks apart. One frame
    /// lacks its first packet of pixels.
    void sendDamagedFrames() {
        // The callback stays installed, so it sends the same frames again each time the
        // acquisition starts.
        peer->onAcquisition([this](bool isStarted) {
            if (!isStarted)
                return;
            // The receiver's address and port are read only now because the host sets them when it
            // prepares the stream.
            PacketSender sender(QHostAddress("10.78.0.3"),
                                QHostAddress(peer->get(GigeRegister::StreamDestination)),
                                std::uint16_t(peer->get(GigeRegister::StreamPort)));
            for (int number = 1; number <= frameCount; ++number) {
                Packets packets = packetsOf({.id = std::uint64_t(number),
                                             .image = QByteArray(frameSize, char(number)),
                                             .cameraTicks = 5'000'000u * unsigned(number)});
                // The packet at begin() announces the frame and must stay, otherwise the receiver
                // wouldn't learn about the frame in the usual way.
                if (number == damagedFrame)
                    packets.erase(packets.begin() + 1);
                sender.send(packets);
            }
        });
    }
};

TEST_F(PylonFramesTest, UsesCameraTimestampsAndHandlesPartialFrames) {
    // At 125 MHz, 5,000,000 ticks are 40 ms, which is 400,000 in the frame's units of 100 ns.
    peer->set(CameraPeer::TickFrequency, 125'000'000);
    sendDamagedFrames();
    for (const bool discardsPartialFrames : {true, false}) {
        PylonDriverConfig config = configFor("7");
        config.discardsPartialFrames = discardsPartialFrames;
        config.logging = PylonDriverConfig::Detailed;
        open(config);
        ASSERT_TRUE(arm()) << error();
        std::int64_t first = 0;
        for (int number = 1; number <= frameCount; ++number) {
            // A discarded frame is skipped without an error, so the next call of nextFrame()
            // returns frame 6.
            if (number == damagedFrame && discardsPartialFrames)
                continue;
            const Common::FrameHandle frame = nextFrame();
            ASSERT_TRUE(frame) << number << ' ' << error();
            const std::uint8_t* const pixels = frame->getBuffer()->getData();
            // The missing pixels of a partial frame are 0, while the last pixel arrived with a
            // later packet.
            EXPECT_EQ(pixels[0], number == damagedFrame ? 0 : number);
            EXPECT_EQ(pixels[frameSize - 1], number);
            // Only distances are compared, as the start of the camera's clock is arbitrary. Frame
            // 6 must be 2,000,000 after frame 1 even if frame 5 was dropped.
            if (first == 0)
                first = frame->getTimestamp().ticks();
            EXPECT_EQ(frame->getTimestamp().ticks() - first, 400'000 * (number - 1));
        }
        EXPECT_EQ(sdEndRecord(driver), 1);
        close();
    }
    // The messages of both rounds are collected. Each may occur only once, since nothing is
    // dropped when partial frames are kept.
    for (const char* message : {"Dropped Frames One frame was dropped.",
                                "Dropped Frame Total A total of 1 frames were dropped during the recording."})
        EXPECT_THAT(messages, Contains(message).Times(1));
}

TEST_F(PylonFramesTest, ReportsATimeoutIfNoFrameArrives) {
    // The camera accepts the start but sends nothing.
    peer->onAcquisition([](bool) {});
    PylonDriverConfig config = configFor("7");
    config.timeout = 300;
    open(config);
    ASSERT_TRUE(arm()) << error();
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_FALSE(nextFrame());
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 300ms);
    // The upper bound shows that the configured 300 ms apply and not the default of 5000 ms.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
    EXPECT_EQ(error(), "Timeout waiting for a frame to be acquired");
}

TEST_F(PylonFramesTest, FillsHostBuffersInTurn) {
    open(configFor("7"));
    // This is set after opening, so the driver has to change the mode when it prepares the
    // recording.
    peer->set(CameraPeer::AcquisitionMode, 1);
    std::array<std::vector<std::uint8_t>, 2> memory{std::vector<std::uint8_t>(frameSize),
                                                    std::vector<std::uint8_t>(frameSize)};
    std::array<void*, 2> buffers{memory[0].data(), memory[1].data()};
    ASSERT_TRUE(sdPrepareRecord(driver, buffers.data(), nullptr, 0, 0)) << error();
    // With two buffers, the third frame goes into the first buffer again.
    for (const int expected : {0, 1, 0}) {
        // -1 is no valid index, so a call that doesn't set it is noticed.
        int index = -1;
        std::uint64_t time = 0;
        ASSERT_EQ(sdRecordFrame(driver, buffers.data(), &index, nullptr, &time, 0), 1) << error();
        EXPECT_EQ(index, expected);
        EXPECT_EQ(memory[std::size_t(index)][frameSize - 1], 0xff);
        EXPECT_NE(time, 0u);
    }
    EXPECT_EQ(peer->get(CameraPeer::AcquisitionMode), 0u) << "otherwise the first one is the last";
}

TEST_F(PylonFramesTest, ReceivesFramesFromUsb3VisionCameras) {
    const auto camera = std::make_shared<SimulatedCamera>("U3V01", 320, 200);
    bus().plug(camera);
    open(configFor("U3V01"));
    EXPECT_STREQ(config().cameraName, "Ostrel Test Camera (U3V01)");
    EXPECT_EQ(info.frameSize, 320u * 200);
    ASSERT_TRUE(arm()) << error();
    const Common::FrameHandle frame = nextFrame();
    ASSERT_TRUE(frame) << error();
    // The first pixel varies from frame to frame, so the second one is calculated from it.
    EXPECT_EQ(frame->getBuffer()->getData()[1], SimulatedCamera::pixel(frame->getBuffer()->getData()[0], 1));
    // The driver must let go of the camera before it is unplugged.
    close();
    bus().unplug(camera);
}

} // namespace
