/*
 * Runs one set of checks against each driver in `testedDrivers`: frame order, stopping,
 * restarting, format changes, two cameras at once and stored settings. A test opens a
 * `StreamingDevice` from a `StoredCamera`, calls `prepareRecord`, and fetches frames through
 * `nextFrame` or directly through `recordFrame`. What differs between drivers comes from the
 * function pointers in `TestedDriver`. The last test compares that table with the modules found on
 * disk.
 */
#include "application/engine/hosting/module_library.h"
#include "interfaces/compressed_frame.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/common/drivers.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QFileInfo>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>

using namespace testing;
using namespace std::chrono_literals;

namespace {

/// Tests what the program expects from every driver.
class CameraDriverTest : public TestWithParam<TestedDriver> {
protected:
    void SetUp() override {
        // A skip during `SetUp` keeps GoogleTest from running the test body, so no camera is
        // requested or opened.
        if (const std::string obstacle = GetParam().obstacle(); !obstacle.empty())
            GTEST_SKIP() << "Not tested: " << obstacle;
    }

    using DeviceHandle = std::unique_ptr<StreamingDevice>;

    static DeviceHandle open(int number = 0) { return open(GetParam().camera(number), number); }
    static DeviceHandle open(const StoredCamera& camera, int number = 0) {
        StreamingDeviceInfo info{};
        // The settings are passed twice, in `info` and as a pointer to the block. In the overload
        // above, the `StoredCamera` is a temporary that is gone once the device has been
        // constructed.
        std::copy(camera.config.begin(), camera.config.end(), info.hostConfigCopy);
        return std::make_unique<StreamingDevice>("Camera", QString(GetParam().module) + ".dll", nullptr,
                                                 number, camera.model, camera.config.data(), false, &info, 0);
    }
    /// Waits up to 20 seconds, because some cameras are slow to deliver their first frame.
    static Common::FrameHandle nextFrame(StreamingDevice& device) {
        const auto end = std::chrono::steady_clock::now() + 20s;
        Common::FrameHandle frame;
        // An empty frame is not an error here, just a reason to ask again. The time is checked
        // between calls, so a slow call can exceed the limit. After the limit the result is empty,
        // and callers must check it.
        while (!frame && std::chrono::steady_clock::now() < end)
            frame = device.recordFrame(false);
        return frame;
    }
    /// Returns true if the frame contains a complete image, or the record of a camera that compresses its
    /// images.
    static bool isComplete(const Common::Frame& frame, const StreamingDevice& device) {
        const std::span<const std::uint8_t> bytes(frame.getBuffer()->getData(), frame.getBuffer()->getSize());
        // The size is compared first, so `CompressedFrame::read` decides just for records smaller
        // than a full image. For example, 64x48 pixels of 3 bytes need 9216 bytes.
        return bytes.size() >= device.dataType()->getSize(true) || CompressedFrame::read(bytes);
    }
    static std::string format(const StreamingDevice& device) {
        return device.dataType() ? device.dataType()->toString().c_str() : "none";
    }
};

TEST_P(CameraDriverTest, DeliversCompleteFramesInOrder) {
    const DeviceHandle device = open();
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString();
    Common::FrameHandle previous;
    for (int i = 0; i < 10; ++i) {
        const Common::FrameHandle frame = nextFrame(*device);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->getDataType()->toString().c_str(), format(*device));
        EXPECT_TRUE(isComplete(*frame, *device));
        if (previous) {
            // Gaps are allowed, repetitions are not: the numbers 1, 2, 5 pass, while 1, 2, 2 fail.
            EXPECT_GT(frame->getFrameNumber(), previous->getFrameNumber());
            EXPECT_GT(frame->getTimestamp().ticks(), previous->getTimestamp().ticks());
        }
        previous = frame;
    }
}

TEST_P(CameraDriverTest, StopsAndStartsAgain) {
    const DeviceHandle device = open();
    // The next round begins without `endRecord`, so `prepareRecord` itself has to end the stopped
    // state.
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(device->prepareRecord(true)) << device->errorString();
        ASSERT_TRUE(nextFrame(*device));
        device->notify(DeviceDriver::Stop);
        EXPECT_FALSE(device->recordFrame(true)) << "it goes on after a stop";
    }
}

TEST_P(CameraDriverTest, StopsWhileTheCameraDeliversNoFrames) {
    const DeviceHandle device = open(GetParam().idleCamera());
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString();
    auto frame = std::async(std::launch::async, [&] { return device->recordFrame(true); });
    // The timeout proves that the call is really waiting when the stop arrives, and didn't return
    // early with an empty frame.
    EXPECT_EQ(frame.wait_for(100ms), std::future_status::timeout);
    device->notify(DeviceDriver::Stop);
    EXPECT_EQ(frame.wait_for(1s), std::future_status::ready);
    EXPECT_FALSE(frame.get());
}

TEST_P(CameraDriverTest, ChangesTheFormatDuringAcquisition) {
    const DeviceHandle device = open();
    const std::string before = format(*device);
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString();
    ASSERT_TRUE(nextFrame(*device));
    std::atomic<bool> isDone = false;
    // The results are ignored, because frames may fail while the format changes. What counts is
    // that the calls can overlap with the change.
    auto running = std::async(std::launch::async, [&] {
        while (!isDone)
            device->recordFrame(true);
    });
    GetParam().changeFormat(*device);
    EXPECT_NE(format(*device), before);
    // The flag is set before `endRecord`. In the opposite order, the loop could begin another
    // waiting call after the recording has ended.
    isDone = true;
    device->endRecord();
    running.get();

    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString();
    const Common::FrameHandle frame = nextFrame(*device);
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->getDataType()->toString().c_str(), format(*device));
    EXPECT_TRUE(isComplete(*frame, *device));
}

TEST_P(CameraDriverTest, ClosesOneCameraWhileAnotherKeepsRunning) {
    const DeviceHandle staying = open(0);
    DeviceHandle leaving = open(1);
    ASSERT_TRUE(staying->prepareRecord(true)) << staying->errorString();
    ASSERT_TRUE(leaving->prepareRecord(true)) << leaving->errorString();
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(nextFrame(*staying));
        ASSERT_TRUE(nextFrame(*leaving));
    }
    auto waiting = std::async(std::launch::async, [&] {
        // The loop has no other exit than an empty frame, so `endRecord` must make the waiting
        // call return one.
        while (leaving->recordFrame(true)) {
        }
    });
    leaving->endRecord();
    // The thread uses `*leaving`, so it must have finished before the device is destroyed.
    waiting.get();
    leaving.reset();
    EXPECT_TRUE(nextFrame(*staying));
}

TEST_P(CameraDriverTest, RestoresItsSettingsWhenReopened) {
    DeviceHandle device = open();
    GetParam().changeFormat(*device);
    const std::string changed = format(*device);
    StoredCamera camera = GetParam().camera(0);
    const Common::BufferHandle config = device->config();
    std::copy_n(config->getData(), camera.config.size(), camera.config.begin());
    // The first device is closed before the second one opens, so the two never hold the camera at
    // the same time.
    device.reset();

    device = open(camera);
    EXPECT_EQ(format(*device), changed);
    // The comparison covers the whole block, so a driver must return the bytes it was opened with,
    // including those it doesn't use.
    EXPECT_TRUE(std::equal(camera.config.begin(), camera.config.end(), device->config()->getData()));
}

// The module becomes the last part of the test name, as in
// `Of/CameraDriverTest.StopsAndStartsAgain/genicam`. GoogleTest accepts only letters, digits and
// underscores there.
INSTANTIATE_TEST_SUITE_P(Of, CameraDriverTest, ValuesIn(testedDrivers),
                         [](const auto& driver) { return std::string(driver.param.module); });

// The order doesn't matter, but a driver that is listed twice, or that has no module, fails the
// test just like a missing one.
TEST(EveryDriver, IsTested) {
    std::vector<std::string> built, tested;
    for (const QFileInfo& file :
         Ostrel::modulesIn(QCoreApplication::applicationDirPath() + "/DeviceDrivers", ".so"))
        built.push_back(file.completeBaseName().toStdString());
    for (const TestedDriver& driver : testedDrivers)
        tested.push_back(driver.module);
    EXPECT_THAT(tested, UnorderedElementsAreArray(built));
}

} // namespace
