// Reviews recordings of four cameras in the window. How long does a click on the time line of an hour take?
// Do the pictures keep up with real time and stay synchronized?
//     benchmark_review [folder to record to]
// If there is no screen, the benchmark creates one with xvfb-run.

#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "application/widgets/process_events_for.h"
#include "benchmarks/program.h"
#include "tests/native_recording.h"

#include <QElapsedTimer>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <map>

#include <fcntl.h>
#include <unistd.h>

using namespace Ostrel;

namespace {

constexpr int cameraCount = 4;
constexpr int framesPerSecond = 30;
constexpr int clicks = 100;

/// Removes a file from the system's cache, so that it has to be read from the drive.
void dropFromMemory(const QString& path) {
    const int file = open(path.toLocal8Bit(), O_RDONLY);
    fsync(file);
    posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
    close(file);
}

/// Opens a recording, and deletes all others first.
void openRecording(const NativeRecording& recording, const QString& folder) {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    RecordingKeySet all;
    for (const auto& [key, earlier] : recordings.recordingMap())
        all.insert(key);
    recordings.deleteRecordings(all);
    const QString path = recording.write(folder);
    dropFromMemory(path);
    recordings.loadRecordings();
    recordings.openRecording(QFileInfo(path).baseName());
}

/// Returns the milliseconds from each click until the pictures of the new time are on the screen.
std::vector<double> click(VideoWindow& window, int seconds) {
    FrameLocator& timeLine = *window.bottomPane()->frameLocator();
    std::vector<double> times;
    for (int number = 0; number < clicks; ++number) {
        const std::int64_t second = std::int64_t(number) * 7919 % seconds;
        QElapsedTimer elapsed;
        elapsed.start();
        timeLine.setCurrentTime(NativeRecording::start + second * Common::Timestamp::ticksPerSecond, true);
        QCoreApplication::processEvents();
        times.push_back(double(elapsed.nsecsElapsed()) / 1e6);
    }
    std::ranges::sort(times);
    return times;
}

struct Playback {
    /// The part of the pictures due that the slowest window has shown.
    double shown = 0;
    /// Median time between the pictures in different windows, in seconds.
    double apart = 0;
};

Playback play(VideoWindow& window, int seconds) {
    std::map<CameraKey, int> shown;
    std::map<CameraKey, Common::Timestamp> times;
    std::vector<double> apart;
    QObject connections;
    for (const auto& [key, cameraWindow] : window.rightPane()->videoArea()->cameraWindows())
        QObject::connect(
            cameraWindow, &CameraWindow::sigFrameReceived, &connections,
            [&](CameraKey camera, const Common::FrameHandle& frame, Operation) {
                ++shown[camera];
                times[camera] = frame->getTimestamp();
                const auto [first, last] =
                    std::ranges::minmax_element(times, {}, [](const auto& entry) { return entry.second; });
                apart.push_back(double(last->second - first->second) / Common::Timestamp::ticksPerSecond);
            });
    OperationManager& operations = *theApplication->operationManager();
    QElapsedTimer elapsed;
    elapsed.start();
    operations.startReview(true);
    processEventsFor(seconds * 1000);
    const double due = double(elapsed.elapsed()) / 1000 * framesPerSecond;
    operations.stop(false);
    int slowest = shown.size() == cameraCount ? INT_MAX : 0;
    for (const auto& [key, count] : shown)
        slowest = std::min(slowest, count);
    std::ranges::sort(apart);
    return {slowest / due, apart.empty() ? 0 : apart[apart.size() / 2]};
}

void measure(const QString& home) {
    Application::Settings settings = theApplication->settings();
    settings.Review.UserReviewDirs = {{home + "/Library", true}};
    settings.Review.Mode = Application::ReviewSettings::RealTime;
    theApplication->setSettings(settings);
    theApplication->setPerspective(Application::ReviewPerspective, false);
    VideoWindow& window = *theApplication->windowManager()->controlWindow();
    window.resize(1920, 1080);

    constexpr int hour = 3600;
    openRecording({64, 64, framesPerSecond, std::vector<int>(cameraCount, hour * framesPerSecond)},
                  home + "/Library");
    processEventsFor(1000);
    const std::vector<double> times = click(window, hour);
    std::printf("%d cameras, an hour of %d pictures a second\n", cameraCount, framesPerSecond);
    std::printf("a click on the time line shows its pictures after %5.1f ms, the slowest of %d after %.1f  "
                "(at most 100)\n",
                times[times.size() / 2], clicks, times.back());

    constexpr int seconds = 10;
    openRecording({640, 480, framesPerSecond, std::vector<int>(cameraCount, 2 * seconds * framesPerSecond)},
                  home + "/Library");
    processEventsFor(1000);
    const Playback playback = play(window, seconds);
    std::printf("%d cameras of 640 x 480 in real time\n", cameraCount);
    std::printf("shown by the slowest window %5.2f of the pictures that are due  (at least 0.98)\n",
                playback.shown);
    std::printf("windows are apart by        %5.2f pictures  (at most 1)\n",
                playback.apart * framesPerSecond);
}

} // namespace

int main(int argc, char** argv) {
    return measureProgram(argc, argv, measure);
}
