#pragma once

#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/supplementary/devicedrivers/genicam/driver_host.h"
#include "tests/supplementary/devicedrivers/genicam/stub_camera/stub_camera.h"

/// Each test begins with one new camera on the host's network, "1", which has 64 x 48 pixels.
class DriverTest : public DriverHost<GenicamConfigBlock> {
protected:
    DriverTest() {
        stubNetwork.devices = {{"1", std::make_shared<StubDevice>()}};
        stubNetwork.searches = stubNetwork.maxTransferSize = 0;
    }
    ~DriverTest() override { close(); }

    static GenicamConfigBlock configFor(const char* identifier) {
        GenicamConfigBlock config;
        setConfigText(config.cameraIdentifier, identifier);
        return config;
    }
};
