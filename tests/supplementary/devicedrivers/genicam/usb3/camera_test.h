/*
 * Gives the USB3 tests a manager on a simulated bus where one camera is already plugged in. A test
 * connects, arms the stream and takes frames, and each picture is reduced to the number of its
 * block, or to -1 if a pixel is wrong. The manager works on the services declared before it, and
 * `settings` refers to their configuration, so a change there needs no further call.
 */
#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/simulated_camera.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <memory>

/// One camera is plugged in: "U3V01" with 2,000,000 pixels.
class Usb3CameraTest : public testing::Test {
protected:
    static constexpr std::uint32_t width = 2000, height = 1000;
    static constexpr std::size_t pictureSize = width * height;
    using Fault = SimulatedCamera::Fault;

    Usb3CameraTest() { bus().plug(device); }
    // The manager goes first, so that it lets go of its camera while the camera is still on the
    // bus. `other` is empty unless a test has set it.
    ~Usb3CameraTest() override {
        manager.reset();
        for (const auto& function : {device, other})
            if (function)
                bus().unplug(function);
    }

    GenicamCameraHandle connect() { return manager->connectCamera("U3V01", nullptr); }
    bool arm() {
        return manager->prepareRecordEx(
            Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome));
    }
    /// Returns the messages to the user since the last call.
    std::vector<std::string> takeMessages() {
        std::vector<std::string> messages;
        for (const QString& message : services.takeMessages())
            if (!message.startsWith("verbose|"))
                messages.push_back(message.toStdString());
        return messages;
    }
    GenicamStream::ReceivedFrame nextFrame() { return manager->currentCamera()->stream()->takeFrame(); }
    /// Returns the block ID of the picture, or -1 if any of its pixels is wrong.
    static int blockOf(const Common::FrameHandle& frame) {
        return frame ? blockOf(frame->getBuffer()->getData()) : -1;
    }
    static int blockOf(const std::uint8_t* pixels) {
        // The first pixel names the block, and the rest must follow from it. The camera's pattern
        // starts over after 251 blocks, so block 251 gives the same number as block 0.
        for (std::size_t index = 0; index < pictureSize; ++index)
            if (pixels[index] != SimulatedCamera::pixel(pixels[0], index))
                return -1;
        return pixels[0];
    }
    int nextBlock() { return blockOf(nextFrame().frame); }

    std::shared_ptr<SimulatedCamera> device = std::make_shared<SimulatedCamera>("U3V01", width, height);
    std::shared_ptr<SimulatedCamera> other;
    TestServices services;
    U3VConfig& settings = services.config().usb3;
    std::unique_ptr<U3VCameraManager> manager = std::make_unique<U3VCameraManager>(services);
};
