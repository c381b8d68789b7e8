/*
 * Checks what conversion filters can ask of the program through `GenericConversionFilterImpl`:
 * live state, recorded frames, camera control, folders and buffers. Requests about a camera travel
 * from the host to the installed `CameraServices`, here `OneCamera`, which knows a single key and
 * leaves other keys to its base class.
 */
#include "application/engine/application.h"
#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "common/system/raise.h"
#include "tests/raised_text.h"

#include <gtest/gtest.h>

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QFileInfo>

using namespace Ostrel;

namespace {

/// Simulates a program that shows live cameras or reviews one recording.
class OneCamera : public CameraServices {
public:
    bool isLive() override { return live; }
    Common::FrameHandle readFrame(CameraKey camera, std::uint64_t frameNumber) override {
        // The host must not ask for recorded frames while cameras are live.
        EXPECT_FALSE(live);
        if (camera != key)
            return CameraServices::readFrame(camera, frameNumber);
        return Common::Frame::create({}, {}, {}, frameNumber);
    }
    int generalControl(CameraKey camera, std::uint16_t code, int value,
                       const std::array<std::intptr_t, 7>& arguments) override {
        if (camera != key)
            return CameraServices::generalControl(camera, code, value, arguments);
        // Turns the order of the arguments into digits: 2 + 3 gives 5, and appending 1 to 7 gives
        // 51234567. A swapped or lost argument would change the number.
        int result = code + value;
        for (const std::intptr_t argument : arguments)
            result = result * 10 + static_cast<int>(argument);
        return result;
    }

    static constexpr CameraKey key = 0xA5;
    // Static, so that tests can set it although the object is owned by `CameraServices`.
    static inline bool live;
};

class ConversionHost : public testing::Test {
protected:
    void SetUp() override { CameraServices::install(std::make_unique<OneCamera>()); }
    void TearDown() override { CameraServices::install(nullptr); }

    // Filters see a camera as an opaque pointer. It only carries the key and points to nothing.
    void* const camera = reinterpret_cast<void*>(OneCamera::key);
    const boost::shared_ptr<Common::GenericConversionFilter> host =
        boost::make_shared<GenericConversionFilterImpl>(camera);
};

TEST_F(ConversionHost, ReturnsFramesOnlyDuringAReview) {
    OneCamera::live = false;
    EXPECT_FALSE(host->isLive(camera));
    ASSERT_TRUE(host->cameraFrame(camera, 7));
    EXPECT_EQ(host->cameraFrame(camera, 7)->getFrameNumber(), 7);
    // A null pointer becomes key 0, which yields no frame here but raises for control calls.
    EXPECT_FALSE(host->cameraFrame(nullptr, 7));

    OneCamera::live = true;
    EXPECT_TRUE(host->isLive(camera));
    EXPECT_FALSE(host->cameraFrame(camera, 7));
}

TEST_F(ConversionHost, ForwardsControlCallsToTheCamera) {
    EXPECT_EQ(host->controlCamera(camera, 2, 3, 1, 2, 3, 4, 5, 6, 7), 51234567);
    EXPECT_EQ(raisedText([&] { host->controlCamera(nullptr, 2, 3, 1, 2, 3, 4, 5, 6, 7); }),
              "Invalid camera (key:0)");
}

TEST_F(ConversionHost, ReturnsTheProgramsFolders) {
    theApplication = boost::make_shared<Application>();
    const std::string program = QCoreApplication::applicationDirPath().toStdString();
    EXPECT_EQ(host->applicationDirectory(), program);
    EXPECT_EQ(host->applicationDirectoryCopy(), program);
    const QFileInfo config(QString::fromStdString(host->configDirectory()));
    EXPECT_EQ(config.fileName(), "Config");
    EXPECT_TRUE(config.isDir());
    // The remaining checks need no application.
    theApplication.reset();

    EXPECT_TRUE(host->isInteractive());
    EXPECT_EQ(host->bufferAllocator()(100)->getSize(), 100);
}

} // namespace
