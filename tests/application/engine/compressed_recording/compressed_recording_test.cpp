/*
 * Checks how recordings cope with a camera that changes its image format while it is being
 * recorded. Frames are queued in the fake driver with known word values, the format is changed
 * through the driver's callback, and the recording is then read back or exported. The values tell
 * which frame, and thus which format, each image belongs to. Before a test goes on, it waits until
 * the engine has fetched what was queued, because acquisition runs on another thread.
 */
#include "application/engine/hosting/export_filter_manager.h"
#include "tests/application/engine/operations_test.h"

#include <QDir>
#include <QTemporaryDir>

using namespace Ostrel;
using namespace testing;
using Common::VideoDataType;
using Common::VideoFormat;

namespace {

class ImageFormatChange : public OperationsTest {
protected:
    ImageFormatChange() { formatName = ExportFilterManager::nativeFormatName(); }

    /// Makes the camera deliver `count` frames. All words of the first one have the value `first`, those of
    /// the next one `first + 1`, and so on.
    static void deliver(FakeCamera& camera, std::uint32_t first, std::uint32_t count) {
        // The acquisition thread takes responses from the same queue. The driver isn't notified
        // here, so this only makes the frames available to it.
        const std::lock_guard lock(camera.mutex);
        for (std::uint32_t i = 0; i < count; ++i)
            camera.responses.push_back({1, first + i});
    }
    /// Waits until the engine has received all frames and requests another one.
    static bool waitForDelivery(FakeCamera& camera) {
        // An empty queue isn't enough, as the last frame may still be on its way through the
        // engine. Once the driver is fetching again, the engine has finished with that frame.
        return waitFor([&] {
            const std::lock_guard lock(camera.mutex);
            return camera.responses.empty() && camera.isFetching;
        });
    }
};

// The parameter tells whether the recording is kept in memory until it stops (true) or written
// while it runs (false).
class CompressedImageFormatChange : public ImageFormatChange, public WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Recording, CompressedImageFormatChange, Bool());

TEST_P(CompressedImageFormatChange, LeavesEarlierFramesIntact) {
    constexpr std::uint32_t count = 20;
    changeSettings([](auto& all) {
        all.Record.UseMemoryRecording = GetParam();
        all.Record.MemoryOnRecordStop = Application::RecordSettings::WriteToDisk;
    });
    FakeCamera& camera = driver(3);
    // Set before the camera is inserted, so that the recording begins with images of 64 x 48
    // pixels.
    camera.setFormat(VideoDataType::create(8, 64, 64, 48, VideoFormat::Monochrome));
    Camera::Settings settings = fakeCameraSettings("Cam 3");
    // If all settings are 0, this codec uses the best quality.
    settings.CompressionFilterModule = "waveletcodec.dll";
    application->cameraManager()->insertCamera(settings, 3);
    displays->selected = {3};

    // These frames have the values 0 to 19, so a frame's value equals its index in the recording.
    deliver(camera, 0, count);
    operations->startRecording();
    ASSERT_TRUE(waitForDelivery(camera));

    deliver(camera, 100, 5);
    camera.setFormat(VideoDataType::create(8, 128, 128, 96, VideoFormat::Monochrome));
    // Tells the engine about the new format in the way a driver does, with the changed
    // configuration and image information.
    camera.callback(DeviceDriver::ConfigurationChanged, camera.host, 1, 0, 0, 0, camera.config.data(),
                    &camera.info, nullptr, 0);
    ASSERT_TRUE(waitForDelivery(camera));
    // A recording in memory isn't written until it stops.
    EXPECT_TRUE(GetParam() ||
                waitFor([&] { return application->cameraManager()->camera(3)->isOmittedByFormat(); }));
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));

    ASSERT_TRUE(recordings->activeRecordingInfo());
    const CameraHandle recorded = application->cameraManager()->reviewCamera(1);
    // The 5 frames in the new format were received but are not part of this recording, so there
    // are 20 and not 25.
    EXPECT_EQ(recorded->description().frameCount, count);
    for (std::uint32_t i = 0; i < count; ++i) {
        const Common::FrameHandle frame = recorded->readFrame(i, true);
        ASSERT_TRUE(frame);
        const auto* words = reinterpret_cast<const std::uint32_t*>(frame->getBuffer()->getData());
        // An image has 64 * 48 = 3072 bytes, or 768 words. Checking the size and every word shows
        // that neither the later format nor a later frame has affected it.
        EXPECT_THAT(std::vector(words, words + frame->getBuffer()->getSize() / 4),
                    AllOf(SizeIs(64 * 48 / 4), Each(i)));
    }
    const QStringList messages = application.messages();
    ASSERT_EQ(messages.size(), 1);
    EXPECT_TRUE(messages[0].startsWith(
        "Camera \"Cam 3\" is not recorded as \"Ostrel Video Library\" until its images are"));
}

TEST_F(ImageFormatChange, AllowsExportingOnlyLaterFramesFromMemory) {
    changeSettings([](auto& all) {
        all.Record.UseMemoryRecording = true;
        all.Record.MemoryOnRecordStop = Application::RecordSettings::KeepForReview;
    });
    FakeCamera& camera = driver(3);
    application->cameraManager()->insertCamera(fakeCameraSettings("Cam 3"), 3);
    displays->selected = {3};
    operations->startRecording();
    camera.waitUntilFetching();
    // The height is also the first value: the frames hold 48 to 52 in the first format and 96 to
    // 100 in the second.
    for (const std::uint32_t height : {48, 96}) {
        deliver(camera, height, 5);
        camera.setFormat(VideoDataType::create(8, 64, 64, height, VideoFormat::Monochrome));
        camera.callback(DeviceDriver::ConfigurationChanged, camera.host, 1, 0, 0, 0, camera.config.data(),
                        &camera.info, nullptr, 0);
        ASSERT_TRUE(waitForDelivery(camera));
    }
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));

    const QTemporaryDir exports;
    const auto request = boost::make_shared<ExportSettings>();
    request->format = formatName;
    request->filter = boost::make_shared<ExportFilterWrapper>(
        formatName, application->exportFilterManager()->modulePath(formatName), theApplication.get(),
        Operation::Export);
    request->folder = exports.path();
    request->cameras = {1};
    // Frames 0 to 4 have the first format, so index 5 is the earliest frame with the second one.
    // The export starts at its time.
    ASSERT_TRUE(application->cameraManager()->reviewCamera(1)->frameTime(5, &request->startTime));
    operations->startExport(request);
    ASSERT_TRUE(waitFor([&] { return !operations->isExporting(0); }));
    EXPECT_FALSE(operations->exportFailed());
    // If nothing was exported, `value(0)` gives an empty `QFileInfo` instead of an invalid access,
    // and the assertion fails.
    ASSERT_TRUE(request->filter->openForReading(
        QDir(exports.path()).entryInfoList({"*.vl"}, QDir::Files).value(0).filePath()));
    EXPECT_EQ(request->filter->cameraData()->front()->frameCount, 5u);
    const Common::FrameHandle first = request->filter->readFrame(0, 0);
    EXPECT_EQ(Common::getHeight(first->getDataType()), 96u);
    // The first word is 96, which fits into its lowest byte, so this is the first frame after the
    // change.
    EXPECT_EQ(first->getBuffer()->getData()[0], 96);
}

} // namespace
