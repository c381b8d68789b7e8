// Shows several cameras in one window. Does it show every picture of each camera, does it still respond, and
// is everything in the recording?
//     benchmark_live_display [folder to record to]
// If there is no screen, the benchmark creates one with xvfb-run.

#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "application/widgets/process_events_for.h"
#include "benchmarks/program.h"
#include "benchmarks/tireless_cameras.h"
#include "common/data/video_data_type.h"
#include "tests/clip_number.h"
#include "tests/virtual_camera.h"

#include <QElapsedTimer>
#include <QThread>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cstdio>
#include <map>

using namespace Ostrel;

namespace {

/// A line of the table below. The defaults are those for simple virtual cameras.
struct Run {
    const char* name;
    int cameras = 8;
    Camera::Settings (*camera)(const QString& name) = [](const QString& name) {
        return virtualCameraSettings(name);
    };
    int picturesPerSecond = 30;
    bool isRecorded = true;
    /// Called one second after the cameras were added, because their pictures should have arrived by then.
    void (*switchOn)(VideoWindow& window) = [](VideoWindow&) {};
    /// Called for each click.
    void (*click)() = [] {};

    // The limits
    /// The part of the camera's pictures that the slowest window must show.
    double shown = 0.98;
    /// In milliseconds.
    int clickWaits = 100;
    int pictureStands = 200;
};

void convertPictures(VideoWindow&) {
    Common::Conversion::Sequence steps;
    for (const char* filter : {"rotate", "rgbmap", "tsoverlay"})
        steps.push_back({filter});
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false))
        camera->setConversion(steps);
}

/// Does what most clicks in the panes do as well: stores a setting and the cameras.
void changeSettings() {
    Application::Settings settings = theApplication->settings();
    settings.UseNamedEvents = !settings.UseNamedEvents;
    theApplication->setSettings(settings);
    theApplication->cameraManager()->save(true);
}

void showHistograms(VideoWindow& window) {
    for (const auto& [key, cameraWindow] : window.rightPane()->videoArea()->cameraWindows())
        cameraWindow->view().set(&CameraViewSettings::secondaryViewer, true);
}

template <CameraViewSettings::DisplayMode mode>
void showAs(VideoWindow& window) {
    for (const auto& [key, cameraWindow] : window.rightPane()->videoArea()->cameraWindows())
        cameraWindow->view().set(&CameraViewSettings::displayMode, unsigned(mode));
}

/// A camera with 1920 x 1080 pixels in color and 60 pictures per second. All of them are shown.
Camera::Settings fastCamera(const QString& name) {
    constexpr unsigned width = 1920, height = 1080, stride = 3 * width;
    tirelessCameras.dataType =
        Common::VideoDataType::create(24, width, stride, height, Common::VideoFormat::Rgb24);
    tirelessCameras.images.clear();
    for (unsigned image = 0; image < 8; ++image) {
        const Common::BufferHandle buffer = Common::Buffer::create(std::uint64_t(stride) * height);
        for (std::uint64_t i = 0; i < buffer->getSize(); ++i)
            buffer->getData()[i] = std::uint8_t(i % 7 + i / stride / 8 + 9 * image);
        tirelessCameras.images.push_back(buffer);
    }
    tirelessCameras.frames = UINT64_MAX;
    tirelessCameras.interval = std::chrono::microseconds(1'000'000 / 60);
    Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = "tireless_camera.dll";
    settings.MaxDisplayFrameRate = 0;
    return settings;
}

constexpr Run fastRun(const char* name, void (*switchOn)(VideoWindow&)) {
    return {.name = name,
            .cameras = 1,
            .camera = fastCamera,
            .picturesPerSecond = 60,
            .isRecorded = false,
            .switchOn = switchOn,
            .clickWaits = 50};
}

constexpr Run runs[] = {
    {.name = "8 cameras, watched and recorded"},
    {.name = "8 cameras, watched and recorded, while settings change",
     .click = changeSettings,
     .pictureStands = 100},
    {.name = "8 cameras, only watched", .isRecorded = false},
    {.name = "8 cameras, turned, through tables and with the time in the picture",
     .isRecorded = false,
     .switchOn = convertPictures,
     .shown = 0.9},
    {.name = "8 cameras with histograms below", .isRecorded = false, .switchOn = showHistograms},
    fastRun("1 camera, 60 pictures a second", [](VideoWindow&) {}),
    fastRun("1 camera, 60 histograms a second", showAs<CameraViewSettings::Histogram>),
    fastRun("1 camera, 60 tables of pixel values a second", showAs<CameraViewSettings::PixelValues>),
    fastRun("1 camera, 60 waterfalls a second", showAs<CameraViewSettings::Waterfall>),
};

constexpr int seconds = 10;

/// What a window has shown since this object was created.
struct Shown {
    int pictures = 0;
    /// The longest time for which the same picture was shown, in milliseconds.
    qint64 maxDisplayTime = 0;
    QElapsedTimer sinceLast;

    Shown() { sinceLast.start(); }
    void next() {
        ++pictures;
        maxDisplayTime = std::max(maxDisplayTime, sinceLast.restart());
    }
};

/// Returns how long the main thread lets clicks wait, in milliseconds. Clicks all the time.
std::vector<double> measureWaiting(void (*click)(), const std::atomic<bool>& isOver) {
    std::vector<double> waits;
    while (!isOver) {
        const auto start = std::chrono::steady_clock::now();
        QMetaObject::invokeMethod(qApp, click, Qt::BlockingQueuedConnection);
        const std::chrono::duration<double, std::milli> wait = std::chrono::steady_clock::now() - start;
        waits.push_back(wait.count());
        QThread::msleep(20);
    }
    return waits;
}

/// Returns how many pictures are missing between the first and the last one in the recording. Frames without
/// a picture count, too.
int countLost(const RecordingInfo& recording, std::uint64_t& recorded) {
    int lost = 0;
    for (const auto& stream : *recording.cameraData) {
        int last = -1;
        for (std::uint64_t number = 0; number < stream->frameCount; ++number) {
            const Common::FrameHandle frame = recording.reader->readFrame(int(stream->stream), number);
            const int picture = frame ? clipNumber(*frame) : -1;
            if (picture < 0) {
                std::printf("%s: frame %llu of %llu %s\n", qPrintable(stream->name),
                            (unsigned long long)number + 1, (unsigned long long)stream->frameCount,
                            frame ? "shows no picture" : "can't be read");
                ++lost;
            } else if (last >= 0) {
                lost += (picture - last - 1 + TestClip::pictureCount) % TestClip::pictureCount;
            }
            last = picture;
        }
        recorded += stream->frameCount;
    }
    return lost;
}

void measure(const Run& run) {
    VideoWindow& window = *theApplication->windowManager()->controlWindow();
    CameraManager& cameras = *theApplication->cameraManager();
    OperationManager& operations = *theApplication->operationManager();
    std::set<CameraKey> keys;
    for (int number = 0; number < run.cameras; ++number)
        keys.insert(cameras.addCamera(run.camera(cameras.uniqueCameraName("Camera"))));
    window.cameras()->selectAllCameras();
    processEventsFor(1000);
    run.switchOn(window);
    if (run.isRecorded)
        operations.startRecording();

    std::atomic<bool> isOver = false;
    std::vector<double> waits;
    const std::unique_ptr<QThread> clicks(
        QThread::create([&] { waits = measureWaiting(run.click, isOver); }));
    clicks->start();
    std::map<CameraKey, Shown> shown;
    QObject connections;
    for (const auto& [key, cameraWindow] : window.rightPane()->videoArea()->cameraWindows())
        QObject::connect(cameraWindow, &CameraWindow::sigFrameReceived, &connections,
                         [&view = shown[key]] { view.next(); });
    QElapsedTimer elapsed;
    elapsed.start();
    processEventsFor(seconds * 1000);
    const double time = double(elapsed.elapsed()) / 1000;
    int slowest = int(shown.size()) == run.cameras ? INT_MAX : 0;
    qint64 maxDisplayTime = 0;
    for (auto& [key, view] : shown) {
        slowest = std::min(slowest, view.pictures);
        maxDisplayTime = std::max({maxDisplayTime, view.maxDisplayTime, view.sinceLast.elapsed()});
    }
    isOver = true;
    while (!clicks->isFinished())
        processEventsFor(10);
    std::ranges::sort(waits);

    std::printf("%s\n", run.name);
    std::printf("  shown by the slowest window  %6.1f a second, %.2f of the camera's  (at least %.2f)\n",
                slowest / time, slowest / time / run.picturesPerSecond, run.shown);
    std::printf("  a click waits                %6.1f ms at most, half of them %.1f  (at most %d)\n",
                waits.back(), waits[waits.size() / 2], run.clickWaits);
    std::printf("  a picture stands still       %6lld ms at most  (at most %d)\n", (long long)maxDisplayTime,
                run.pictureStands);
    if (run.isRecorded) {
        operations.stop(false);
        while (operations.isRecording(0))
            processEventsFor(10);
        std::uint64_t recorded = 0;
        const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
        const int lost = recording ? countLost(*recording, recorded) : -1;
        std::printf("  lost in the recording        %6d of %llu  (none)\n", lost,
                    (unsigned long long)recorded);
    }
    std::fflush(stdout);
    cameras.deleteCameras(keys);
}

} // namespace

int main(int argc, char** argv) {
    return measureProgram(argc, argv, [](const QString&) {
        theApplication->setDefaultRecordFormat();
        theApplication->windowManager()->controlWindow()->resize(1920, 1080);
        for (const Run& run : runs)
            measure(run);
    });
}
