#include "application/engine/cameras/new_camera.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/hosting/data_conversion_sequence.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "application/engine/hosting/streaming_device.h"
#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"
#include "tests/application/engine/operations_test.h"
#include "tests/clip_number.h"
#include "tests/network_camera.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <gmock/gmock.h>

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <array>
#include <cstdlib>
#include <cstring>

namespace {

/// Must be created while the process has only one thread, so before `main`.
const CameraNetwork network;

struct Expected {
    QStringList camera;
    std::array<int, 3> color;
    int tolerance;
};

void PrintTo(const Expected& expected, std::ostream* out) {
    *out << expected.camera.join(' ').toStdString();
}

std::unique_ptr<StreamingDevice> open(const TestNetworkCamera& camera) {
    IpCameraConfig config;
    const QByteArray url = camera.url("viewer:pw 1");
    config.setUrl(CameraUrl(url));
    std::strcpy(config.url, url);
    StreamingDeviceInfo info{};
    std::memcpy(info.hostConfigCopy, &config, sizeof config);
    return std::make_unique<StreamingDevice>("Gate", "rtspcam.dll", nullptr, 0, "", nullptr, false, &info, 0);
}

/// Tests the complete path of a picture, from the camera to the program's own pixels.
class NetworkCameraColorsTest : public testing::TestWithParam<Expected> {};

TEST_P(NetworkCameraColorsTest, DecodesFramesWithTheCorrectColors) {
    const TestNetworkCamera camera(QStringList{"--password", "pw 1"} + GetParam().camera);
    const auto device = open(camera);
    CompressionFilter recording(0, "ccdata.dll", nullptr);
    const StreamingDeviceInfo info = device->info();
    ASSERT_TRUE(recording.setDeviceInfo(&info));
    Bastra::DataConversionWrapper decoder(
        {"h264cvt"}, QCoreApplication::applicationDirPath() + "/ConversionFilters",
        boost::make_shared<Ostrel::GenericConversionFilterImpl>(nullptr), nullptr);
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    for (int number = 0; number < 30; ++number) {
        Common::FrameHandle frame = device->recordFrame(false);
        ASSERT_TRUE(frame) << number;
        frame = recording.decompress(recording.compress(frame, true, nullptr));
        decoder.process(frame);
        const Common::DataTypeHandle type = frame->getDataType();
        ASSERT_EQ(type->toString(),
                  Common::VideoDataType::create(24, 640, 1920, 480, Common::VideoFormat::Bgr24)->toString());
        for (const std::size_t pixel : {0, 640 * 240 + 320, 640 * 480 - 1})
            for (int color = 0; color < 3; ++color)
                ASSERT_NEAR(frame->getBuffer()->getData()[3 * pixel + 2 - color], GetParam().color[color],
                            GetParam().tolerance)
                    << number;
    }
    device->endRecord();
}

INSTANTIATE_TEST_SUITE_P(, NetworkCameraColorsTest,
                         testing::Values(Expected{{"--authentication", "basic"}, {255, 0, 0}, 9},
                                         Expected{
                                             {"--payloader", "aggregate-mode=zero-latency"}, {255, 0, 0}, 9},
                                         Expected{{"--pattern", "white"}, {255, 255, 255}, 2},
                                         Expected{{"--pattern", "black"}, {0, 0, 0}, 2},
                                         Expected{{"--codec", "jpeg"}, {238, 14, 13}, 3}));

TEST(NetworkCamera, DeliversFramesIfAFirewallAllowsOnlyReplies) {
    const bool isPossible =
        network.problem().isEmpty() && network.runAtCameraSide("ip address add 10.78.0.2/24 dev ve1") &&
        std::system("nft 'table inet closed { chain arriving { type filter hook input priority 0; "
                    "iifname ve0 ct state established,related accept; iifname ve0 drop; }; }'") == 0;
    if (!isPossible)
        GTEST_SKIP() << "Not tested: this machine doesn't allow tests to create networks or firewalls.";
    const TestNetworkCamera camera({}, "10.78.0.2", network.cameraSidePrefix());
    const auto device = open(camera);
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    for (int number = 0; number < 30; ++number)
        ASSERT_TRUE(device->recordFrame(false)) << number;
}

class NetworkCameraRecordingTest : public OperationsTest {
protected:
    NetworkCameraRecordingTest() { formatName = Ostrel::ExportFilterManager::nativeFormatName(); }
};

TEST_F(NetworkCameraRecordingTest, ReviewsFramesInReverseOrder) {
    const TestNetworkCamera camera({"--pattern", "0", "--gop", "40"});
    application->cameraManager()->insertCamera(Ostrel::newCameraSettings("Gate", *open(camera)), 10);
    displays->selected.insert(10);
    displays->show({10});
    operations->startRecording();
    ASSERT_TRUE(waitFor([&] { return displays->displays[10].recordedFrames >= 100; }));
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    EXPECT_THAT(application.messages(), testing::IsEmpty());

    application->setPerspective(Ostrel::Application::ReviewPerspective, false);
    const Ostrel::CameraHandle recorded = application->cameraManager()->reviewCamera(1);
    ASSERT_TRUE(recorded);
    EXPECT_EQ(Common::getWidth(recorded->dataType(true)), 640u);
    void* const context = reinterpret_cast<void*>(recorded->key());
    Bastra::DataConversionWrapper::Sequence conversion(
        recorded->conversion(), Ostrel::Application::directory(Ostrel::Application::ConversionFilters),
        boost::make_shared<Ostrel::GenericConversionFilterImpl>(context), context);
    const int count = int(recorded->description().frameCount);
    ASSERT_GE(count, 100);
    const auto picture = [&](int number) {
        Common::FrameHandle frame = recorded->readFrame(number, true);
        conversion.process(frame);
        return clipNumber(*frame);
    };
    const int last = picture(count - 1);
    for (int number = count - 1; number >= 0; --number)
        ASSERT_EQ(picture(number), last - (count - 1 - number)) << number;
}

} // namespace
