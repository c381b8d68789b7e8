/*
 * Records the clip of four virtual cameras in the native format, pauses one camera for a second,
 * and reads the result back through the recording's reader. PictureCounter collects the picture
 * numbers that a camera delivers meanwhile, and fillGap() closes the hole that the pause leaves in
 * the stored stream. The test then looks for the delivered numbers as one unbroken run within the
 * stored ones. Cameras have to be added and selected before the recording starts.
 */
#include "application/engine/hosting/export_filter_manager.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"
#include "tests/application/engine/operations/operations_test.h"
#include "tests/clip_number.h"

#include <QDir>

using namespace Ostrel;
using namespace testing;

namespace {

/// Counts the pictures of the virtual camera's clip.
class PictureCounter : public NotifyCameraFrame {
public:
    bool notifyFrame(CameraFrame::Handle frame) override {
        const std::lock_guard lock(m_mutex);
        m_numbers.push_back(clipNumber(*frame->frame()));
        return true;
    }
    // Returns a copy made under the lock, so the caller can search it without holding up new
    // frames.
    std::vector<int> numbers() const {
        const std::lock_guard lock(m_mutex);
        return m_numbers;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<int> m_numbers;
};

/// Puts the missing pictures into their places; returns how many there were.
int fillGap(std::vector<int>& numbers) {
    int missing = 0;
    // Reads size() again in each round, because an inserted picture is the predecessor in the next
    // comparison. In a clip of more than 8 pictures, {5, 8} becomes {5, 6, 8}, then {5, 6, 7, 8},
    // and the result is 2. A gap of exactly one clip length goes unnoticed. The numbers must be
    // from 0 to pictureCount - 1, otherwise no match is found and the loop keeps inserting.
    for (std::size_t i = 1; i < numbers.size(); ++i) {
        const int next = (numbers[i - 1] + 1) % TestClip::pictureCount;
        if (numbers[i] == next)
            continue;
        numbers.insert(numbers.begin() + std::ptrdiff_t(i), next);
        ++missing;
    }
    return missing;
}

class RecordingRoad : public OperationsTest {
protected:
    RecordingRoad() { formatName = ExportFilterManager::nativeFormatName(); }

    void addVirtualCamera(CameraKey key) {
        VirtualCamera::CameraConfig config{};
        Common::toWide((QCoreApplication::applicationDirPath() + "/data/fox.avi").toUtf8().constData(),
                       config.path, std::size(config.path));
        config.useFileRate = true;
        Camera::Settings settings;
        settings.Name = QStringLiteral("Cam %1").arg(key);
        settings.DriverModule = "virtcam.dll";
        std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
        std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
        application->cameraManager()->insertCamera(settings, key);
        displays->selected.insert(key);
    }
    static void serveEvents(std::chrono::milliseconds time) {
        QElapsedTimer elapsed;
        elapsed.start();
        // Handles events while the time passes; a plain sleep would leave queued calls and timers
        // waiting.
        while (elapsed.elapsed() < time.count())
            QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    }
};

} // namespace

TEST_F(RecordingRoad, FromFourCamerasToTheDiskAndBack) {
    using namespace std::chrono_literals;
    const std::vector<CameraKey> cameras = {10, 20, 30, 40};
    for (const CameraKey key : cameras)
        addVirtualCamera(key);
    const CameraKey pausedCamera = 20;
    // The elements of a map keep their addresses, which the listener pointers rely on.
    std::map<CameraKey, PictureCounter> counters;

    operations->startRecording();
    ASSERT_THAT(application.messages(), IsEmpty());
    // Listeners join after the start and leave before the stop, so the counters may lack pictures
    // at both ends of the recording.
    for (const CameraKey key : cameras)
        operations->addFrameListener(key, &counters[key]);
    serveEvents(4s);
    operations->togglePause({pausedCamera});
    serveEvents(1s);
    operations->togglePause({pausedCamera});
    serveEvents(5s);
    for (const CameraKey key : cameras)
        operations->removeFrameListener(key, &counters[key]);
    operations->stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    EXPECT_THAT(application.messages(), IsEmpty());

    ASSERT_EQ(recordings->paths.size(), 1);
    const QFileInfoList files = QDir(recordings->paths[0]).entryInfoList(QDir::Files);
    ASSERT_EQ(files.size(), 1);
    const auto reader = recordings->readers[0];
    ASSERT_TRUE(reader->openForReading(files[0].filePath()));
    const Lumetra::ExportFilter::CameraDataList streams = reader->cameraData();
    ASSERT_EQ(streams->size(), cameras.size());
    for (const auto& stream : *streams) {
        const CameraHandle camera = application->cameraManager()->reviewCamera(
            application->cameraManager()->addReviewCamera(stream, reader));
        std::vector<int> numbers;
        for (std::uint64_t n = 0; n < stream->frameCount; ++n) {
            const Common::FrameHandle frame = camera->readFrame(n, true);
            ASSERT_TRUE(frame);
            numbers.push_back(clipNumber(*frame));
            ASSERT_GE(numbers.back(), 0);
            EXPECT_EQ(clipNumber(*camera->readFrameAtTime(frame->getTimestamp(), true)), numbers.back());
        }
        // Streams are expected in the order of the list: stream 0 is camera 10, stream 1 is the
        // paused camera 20.
        const CameraKey key = cameras.at(std::size_t(stream->stream));
        EXPECT_EQ(camera->name(), application->cameraManager()->camera(key)->name());
        const int missing = fillGap(numbers);
        if (key == pausedCamera)
            EXPECT_GT(missing, 20);
        else
            EXPECT_EQ(missing, 0);
        const std::vector<int> counted = counters[key].numbers();
        EXPECT_GT(counted.size(), 200u);
        // Searches for a run instead of comparing for equality. For the paused camera this also
        // requires that its listener got the pictures during the pause.
        EXPECT_NE(std::search(numbers.begin(), numbers.end(), counted.begin(), counted.end()), numbers.end());
    }
}
