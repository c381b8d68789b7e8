#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/simulated_camera.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QMessageBox>
#include <QStandardPaths>
#include <QTimer>

using namespace std::chrono_literals;
using namespace testing;

namespace {

/// Tells the camera a port, and receives nothing.
class SilentStream : public GenicamStream {
public:
    explicit SilentStream(std::shared_ptr<GenApi::Port> port) : m_port(std::move(port)) {}

    bool start() override { return isReceiving = true; }
    bool stop() override { return !(isReceiving = false); }
    bool processPackets() override { return false; }
    bool startStreaming() override {
        // Whoever sends now is heard.
        EXPECT_TRUE(isReceiving);
        GigeRegister::write(*m_port, GigeRegister::StreamPort, 5000);
        return true;
    }
    bool stopStreaming() override {
        requestStop();
        GigeRegister::write(*m_port, GigeRegister::StreamPort, 0);
        return true;
    }
    void abort() override { requestStop(); }

    std::atomic<bool> isReceiving = false;

private:
    const std::shared_ptr<GenApi::Port> m_port;
};

struct Device {
    TestServices services;
    GigeCameraManager manager{services, [](auto port, const GigeConnection&, CameraServices&) {
                                  return std::make_shared<SilentStream>(port);
                              }};
    int losses = 0;

    Device() {
        QObject::connect(&manager, &GenicamCameraManager::sigCameraDisconnected, [this] { ++losses; });
    }
    std::uint32_t read(GigeRegister::Address address) {
        const GenicamCameraHandle camera = manager.currentCamera();
        GenicamCameraManager::Description description;
        manager.currentIdentifier(&description);
        GigePort port({QHostAddress(description[4]), QHostAddress(description[5]), "ve0", {}}, services);
        return GigeRegister::read(port, address);
    }
};

struct GigeManagerTest : Test {
    void SetUp() override {
        const QByteArray& problem = CameraNetwork::instance()->problem();
        if (!problem.isEmpty())
            GTEST_SKIP() << "Not tested: " << problem.constData();
    }
    Device device;
    GigeCameraManager& manager = device.manager;
    TestServices& services = device.services;
};

const Common::DataTypeHandle picture =
    Common::VideoDataType::create(8, 512, 512, 512, Common::VideoFormat::Monochrome);

constexpr std::uint64_t simulatedKey = 0x001b210a0b0c;

} // namespace

TEST_F(GigeManagerTest, ASimulatedCameraIsFoundConnectedLostAndBack) {
    SimulatedCamera simulated;
    {
        GigePort port({QHostAddress("10.78.0.2"), QHostAddress("10.78.0.1"), "ve0", {}}, services);
        ASSERT_TRUE(waitFor([&] {
            try {
                GigeRegister::write(port, GigeRegister::MacHigh, simulatedKey >> 32);
                GigeRegister::write(port, GigeRegister::MacLow, std::uint32_t(simulatedKey));
                return true;
            } catch (const GenICam_3_1::NoAnswerException&) {
                return false;
            }
        }));
    }
    QStringList names;
    const QString identifier = "116518423308";
    EXPECT_EQ(manager.deviceList(&names), QStringList{identifier});
    EXPECT_EQ(names, QStringList{"Fake 0:1b:21:a:b:c"});

    const GenicamCameraHandle camera = manager.connectCamera(identifier, nullptr);
    ASSERT_TRUE(camera) << services.takeMessages().join('\n').toStdString();
    EXPECT_EQ(camera->width(), 512);
    EXPECT_EQ(camera->pixelFormat(), 0x01080001);
    EXPECT_EQ(device.read(GigeRegister::ControlPrivilege), 1u);
    EXPECT_TRUE(waitFor([&] { return device.read(GigeRegister::HeartbeatTimeout) == 5000; }));
    const QDir cache(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) +
                     "/GenICam/xml/cache");
    EXPECT_EQ(QFileInfo(cache, "arv-fake-camera.xml").size(), 15975);

    ASSERT_TRUE(manager.canStartStreaming());
    ASSERT_TRUE(manager.prepareRecordEx(picture));
    EXPECT_EQ(device.read(GigeRegister::StreamPort), 5000u);

    simulated.setFrozen(true);
    ASSERT_TRUE(waitFor([&] { return device.losses == 1; }));
    EXPECT_FALSE(manager.canStartStreaming());
    manager.endRecord();
    EXPECT_THAT(manager.deviceList(), IsEmpty());

    simulated.setFrozen(false);
    ASSERT_TRUE(waitFor([&] { return manager.deviceList().contains(identifier); }));
    ASSERT_TRUE(manager.connectCamera(identifier, nullptr));
    EXPECT_TRUE(manager.canStartStreaming());
    EXPECT_TRUE(manager.prepareRecordEx(picture));
    EXPECT_EQ(device.read(GigeRegister::ControlPrivilege), 1u);
    EXPECT_EQ(device.losses, 1);
    EXPECT_THAT(services.takeMessages(), IsEmpty());
}
