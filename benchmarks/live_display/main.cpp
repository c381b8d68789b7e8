// Eight virtual cameras, all in one window and all being recorded: does each show every
// picture, does the window still answer, and is everything in the recording?
//     benchmark_live_display [folder to record to]
// Without a screen it makes one with xvfb-run.

#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/operation_manager.h"
#include "application/engine/review/recordings_manager.h"
#include "application/engine/settings.h"
#include "application/shell/right_pane.h"
#include "application/shell/start_up.h"
#include "application/shell/window_manager.h"
#include "application/widgets/serve_events.h"
#include "benchmarks/screen.h"
#include "tests/clip_number.h"
#include "tests/virtual_camera.h"

#include <boost/make_shared.hpp>

#include <QApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QThread>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cstdio>
#include <map>

using namespace Ostrel;

namespace {

constexpr int cameraCount = 8;
constexpr int seconds = 10;

void addCameras() {
    CameraManager& cameras = *theApplication->cameraManager();
    for (int number = 0; number < cameraCount; ++number)
        cameras.addCamera(virtualCameraSettings(cameras.uniqueCameraName("Camera")));
}

/// How long the main thread lets a click wait, in milliseconds, tried all the time.
std::vector<double> measureWaiting(const std::atomic<bool>& isOver) {
    std::vector<double> waits;
    while (!isOver) {
        const auto start = std::chrono::steady_clock::now();
        QMetaObject::invokeMethod(
            qApp, [] {}, Qt::BlockingQueuedConnection);
        const std::chrono::duration<double, std::milli> wait = std::chrono::steady_clock::now() - start;
        waits.push_back(wait.count());
        QThread::msleep(20);
    }
    return waits;
}

/// Pictures that the recording lacks between its first and its last one, and frames that show none.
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

} // namespace

int main(int argc, char** argv) {
    provideScreen(argv);
    const QTemporaryDir home(argc > 1 ? QString(argv[1]) + "/XXXXXX" : QString());
    qputenv("HOME", home.path().toLocal8Bit());
    QApplication application(argc, argv);
    theApplication = boost::make_shared<Application>();
    initialise();
    theApplication->setDefaultRecordFormat();
    VideoWindow& window = *theApplication->windowManager()->controlWindow();
    window.resize(1920, 1080);
    addCameras();
    window.cameras()->selectAllCameras();
    serveEvents(1000);

    std::map<CameraKey, int> shown;
    for (const auto& [key, cameraWindow] : window.rightPane()->videoArea()->cameraWindows())
        QObject::connect(
            cameraWindow, &CameraWindow::sigFrameReceived,
            [&shown](CameraKey camera, const Common::FrameHandle&, Operation) { ++shown[camera]; });
    theApplication->operationManager()->startRecording();
    std::atomic<bool> isOver = false;
    std::vector<double> waits;
    const std::unique_ptr<QThread> clicks(QThread::create([&] { waits = measureWaiting(isOver); }));
    clicks->start();
    shown.clear();
    QElapsedTimer elapsed;
    elapsed.start();
    serveEvents(seconds * 1000);
    const double time = double(elapsed.elapsed()) / 1000;
    int slowest = INT_MAX;
    for (const auto& [key, count] : shown)
        slowest = std::min(slowest, count);
    isOver = true;
    while (!clicks->isFinished())
        serveEvents(10);
    theApplication->operationManager()->stop(false);
    while (theApplication->operationManager()->isRecording(0))
        serveEvents(10);

    std::ranges::sort(waits);
    std::uint64_t recorded = 0;
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    const int lost = recording ? countLost(*recording, recorded) : -1;
    const double rate = shown.size() == cameraCount ? slowest / time : 0;
    std::printf("%d cameras of %d x %d, 30 pictures a second each\n", cameraCount, TestClip::width,
                TestClip::height);
    std::printf("shown by the slowest window  %6.1f a second, %.2f of the camera's  (at least 0.98)\n", rate,
                rate / 30);
    std::printf("a click waits                %6.1f ms at most, half of them %.1f  (at most 100)\n",
                waits.back(), waits[waits.size() / 2]);
    std::printf("lost in the recording        %6d of %llu  (none)\n", lost, (unsigned long long)recorded);
    theApplication->windowManager()->closeAllWindows();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    shutDown();
    return 0;
}
