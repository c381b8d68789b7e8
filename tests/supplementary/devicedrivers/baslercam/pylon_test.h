/*
 * Prepares a simulated camera for the tests of this driver and skips them, with the reason, where
 * the network for it can't be set up.
 */
#pragma once

#include "supplementary/devicedrivers/baslercam/pylon_driver_config.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/supplementary/devicedrivers/genicam/driver_host.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"

/// Has a GigE Vision camera on the host's network: "Ostrel Peer (7)" with 64 x 48 pixels.
class PylonTest : public DriverHost<PylonDriverConfig> {
protected:
    void SetUp() override {
        const QByteArray& problem = CameraNetwork::instance()->problem();
        if (!problem.isEmpty())
            GTEST_SKIP() << "Not tested: " << problem.constData();
        peer = std::make_unique<CameraPeer>(CameraPeer::Setup{.key = 7});
        // The size is set before a test opens the driver, which reads it from the camera.
        peer->set(CameraPeer::Width, 64);
        peer->set(CameraPeer::Height, 48);
    }
    // Members are destroyed after this body, so the driver is closed while the camera still
    // exists. Tests may have closed it already.
    ~PylonTest() override { close(); }

    static PylonDriverConfig configFor(const char* serial) {
        PylonDriverConfig config;
        setConfigText(config.serialNumber, serial);
        return config;
    }

    std::unique_ptr<CameraPeer> peer;
};
