/*
 * Puts a simulated webcam at node 0 and collects the program's log in `messages`, so that tests
 * can open the webcam through the host's StreamingDevice and check the pictures' source and the
 * log together. Every device but a new one is opened from the bytes of a StoredConfig, which come
 * from a test or from an earlier device.
 */
#pragma once

#include "application/engine/hosting/streaming_device.h"
#include "common/system/log.h"
#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"
#include "tests/planned_dialogs.h"
#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"

#include <boost/make_shared.hpp>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

using DirectShow::DirectShowConfig;

/// Has a webcam at /dev/video0. Opens it as a camera in the program's host.
class WebcamTest : public testing::Test {
protected:
    using DeviceHandle = std::unique_ptr<StreamingDevice>;

    WebcamTest() {
        const auto log = boost::make_shared<Common::Log>("");
        log->setListener([this](const Common::Log::Item& item) { messages.push_back(item.message.c_str()); });
        Common::Log::setInstance(log);
        plug(0, webcam);
    }
    // The log's listener captures `this`, so the log is taken away before `messages` is destroyed.
    // Nodes 0 to 9 are cleared so that no webcam is left there for the next test.
    ~WebcamTest() override {
        for (int node = 0; node < 10; ++node)
            unplug(node);
        Common::Log::setInstance({});
    }

    static DeviceHandle open(const DirectShowConfig& config) {
        const DirectShow::StoredConfig stored{config, {}, {}};
        return openStored(&stored);
    }
    static void openAgain(DeviceHandle& device) {
        // The configuration must be fetched while the device exists. The old device is closed
        // before the new one opens the webcam.
        const Common::BufferHandle config = device->config();
        device.reset();
        device = openStored(config->getData());
    }
    static DeviceHandle openNew() {
        return std::make_unique<StreamingDevice>("New", "dshowcam.dll", nullptr, 0, "", nullptr, true,
                                                 nullptr, 0);
    }
    static DirectShowConfig configOf(const StreamingDevice& device) {
        DirectShowConfig config;
        std::memcpy(&config, device.config()->getData(), sizeof config);
        return config;
    }

    const std::shared_ptr<SimulatedWebcam> webcam = std::make_shared<SimulatedWebcam>();
    std::vector<std::string> messages;
    PlannedDialogs dialogs;
    static constexpr int ok = 1, cancel = 2;

private:
    static DeviceHandle openStored(const void* config) {
        StreamingDeviceInfo info{};
        // Copies a fixed number of bytes, so `config` must point to a complete StoredConfig.
        std::memcpy(info.hostConfigCopy, config, sizeof(DirectShow::StoredConfig));
        return std::make_unique<StreamingDevice>("Camera", "dshowcam.dll", nullptr, 0, "", nullptr, false,
                                                 &info, 0);
    }
};
