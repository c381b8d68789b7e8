/*
 * Measures the running program in three ways: the age of live pictures once they are drawn, the
 * processor time and losses of recordings, and the duration of single steps back. Each measurement
 * controls the global application through its windows and managers, and begins by adding cameras
 * and waiting for their pictures. All waiting is done by processing events, because the program
 * must go on working in this same thread. Recordings are read back after they have ended, to count
 * their losses or to time the bare decoder.
 */
#include "benchmarks/network_cameras/program_cameras.h"

#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/hosting/data_conversion_sequence.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "application/widgets/process_events_for.h"
#include "common/ffmpeg/h264_decoder.h"
#include "interfaces/compressed_frame.h"
#include "tests/network_camera_settings.h"

#include <boost/make_shared.hpp>

#include <QAction>
#include <QApplication>
#include <QElapsedTimer>
#include <QThread>

#include <atomic>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

using namespace Ostrel;

namespace {

VideoWindow& controlWindow() {
    return *theApplication->windowManager()->controlWindow();
}

/// Adds cameras and waits until all of them are sending pictures. This is slow on a busy computer.
void addCameras(const QByteArray& url, int count) {
    CameraManager& cameras = *theApplication->cameraManager();
    // Shared with the connections below, which stay in place after this function has returned.
    const auto camerasWithoutPicture = std::make_shared<std::atomic<int>>(count);
    for (int number = 0; number < count; ++number) {
        const CameraKey key =
            cameras.addCamera(networkCameraSettings(cameras.uniqueCameraName("Camera"), url));
        // There is no receiver object, so the function runs in the thread that emits the signal,
        // and the counter must be atomic. Each camera has its own `isFirst`: its first picture
        // subtracts 1, and later ones subtract 0.
        QObject::connect(cameras.camera(key).get(), &Camera::sigFrame,
                         [camerasWithoutPicture, isFirst = true]() mutable {
                             *camerasWithoutPicture -= std::exchange(isFirst, false);
                         });
    }
    controlWindow().cameras()->selectAllCameras();
    while (*camerasWithoutPicture > 0)
        processEventsFor(10);
}

/// Calls a function after everything that is due now has been drawn.
class AfterDrawing : public QObject {
public:
    explicit AfterDrawing(std::function<void()> callBack) : m_callBack(std::move(callBack)) {}
    // The priority is one below Qt's low priority, so waiting events of normal or low priority,
    // including requests to repaint, are delivered first.
    void post() { QCoreApplication::postEvent(this, new QEvent(QEvent::User), Qt::LowEventPriority - 1); }
    bool event(QEvent* event) override {
        if (event->type() != QEvent::User)
            return QObject::event(event);
        m_callBack();
        // The object deletes itself after its only call, so it must be created with `new`.
        deleteLater();
        return true;
    }

private:
    const std::function<void()> m_callBack;
};

void record(int seconds) {
    OperationManager& operations = *theApplication->operationManager();
    operations.startRecording();
    processEventsFor(seconds * 1000);
    operations.stop(false);
    // The recording can continue for a while after the request to stop, and its frames are only
    // counted once it is complete.
    while (operations.isRecording(0))
        processEventsFor(10);
}

// Decodes the whole recording in order and counts the gaps between the numbers that the pictures
// show. An unreadable picture counts as one loss and clears `last`, so no gap is counted directly
// after it. Numbers start again after `pictureCount`: if that is 300, picture 1 after 298 gives (1
// - 298 - 1 + 300) % 300 = 2, for the missing 299 and 0.
int countLost(Camera& camera) {
    void* const context = reinterpret_cast<void*>(camera.key());
    Bastra::DataConversionWrapper::Sequence decoding(
        camera.conversion(), Application::directory(Application::ConversionFilters),
        boost::make_shared<GenericConversionFilterImpl>(context), context);
    int lost = 0, last = -1;
    for (std::uint64_t number = 0; number < camera.description().frameCount; ++number) {
        Common::FrameHandle frame = camera.readFrame(number, true);
        // Replaces the handle with the converted frame, whose number can then be read. Frames must
        // pass through in order, because those between key frames depend on earlier ones.
        decoding.process(frame);
        const int picture = clipNumber(*frame);
        if (picture < 0)
            ++lost;
        else if (last >= 0)
            lost += (picture - last - 1 + TestClip::pictureCount) % TestClip::pictureCount;
        last = picture;
    }
    return lost;
}

// Returns the milliseconds for decoding the first 250 frames, so the recording must have at least
// that many. They are read into memory before the clock starts, which keeps file access out of the
// result.
double decodingTime(Camera& camera) {
    constexpr std::uint64_t frames = 250;
    std::vector<Common::FrameHandle> records;
    for (std::uint64_t number = 0; number < frames; ++number)
        records.push_back(camera.readFrame(number, true));
    Common::H264Decoder decoder(1);
    QElapsedTimer elapsed;
    elapsed.start();
    for (const Common::FrameHandle& record : records) {
        const auto frame = CompressedFrame::read(*record);
        // The decoder expects a byte stream. Before a key frame, it gets both parameter sets, each
        // decoded from Base64 and preceded by the start code 0 0 0 1.
        QByteArray unit;
        for (const auto& set : {frame->sequenceParameters, frame->pictureParameters})
            if (frame->isKeyFrame)
                unit += QByteArray("\0\0\0\1", 4) +
                        QByteArray::fromBase64({reinterpret_cast<const char*>(set.data()), int(set.size())});
        unit.append(reinterpret_cast<const char*>(frame->picture.data()), int(frame->picture.size()));
        decoder.decode(reinterpret_cast<const std::uint8_t*>(unit.constData()), std::size_t(unit.size()));
    }
    return double(elapsed.nsecsElapsed()) / 1e6;
}

} // namespace

Result watchCameras(const QByteArray& url, int cameras, int seconds) {
    controlWindow().resize(1920, 1080);
    addCameras(url, cameras);
    ClockedPictures pictures;
    // Owns the connections: deleting this object ends all of them at once.
    auto connections = std::make_unique<QObject>();
    for (const auto& [key, window] : controlWindow().rightPane()->videoArea()->cameraWindows())
        QObject::connect(window, &CameraWindow::sigFrameReceived, connections.get(),
                         [&](CameraKey, const Common::FrameHandle& picture) {
                             // The number is read when the picture arrives, but its age is
                             // calculated after drawing, so the latency includes the drawing.
                             const auto drawn = [&pictures, clock = clipNumber(*picture)] {
                                 pictures.add(clock);
                             };
                             (new AfterDrawing(drawn))->post();
                         });
    processEventsFor(5000);
    pictures.begin();
    processEventsFor(seconds * 1000);
    const Result result = pictures.end();
    // Process the remaining events now, because they use `pictures`.
    connections.reset();
    // Delivers the calls that are still waiting. They hold a reference to `pictures`, which ends
    // with this function.
    QCoreApplication::sendPostedEvents();
    return result;
}

Recorded recordCameras(const QByteArray& url, int cameras, int seconds) {
    theApplication->setDefaultRecordFormat();
    controlWindow().showMinimized();
    addCameras(url, cameras);
    // No pictures are added here; only the processor time is used.
    ClockedPictures usage;
    // Begin later, because the recording first writes the frames since the last key frame.
    QTimer::singleShot(5000, [&] { usage.begin(); });
    double processorTime = 0;
    QTimer::singleShot(5000 + seconds * 1000, [&] { processorTime = usage.end().processorTime; });
    // Must outlast both timers, which refer to local variables. With 10 seconds, they fire after 5
    // and 15 seconds, and the recording takes 16.
    record(seconds + 6);

    Recorded result{.processorTime = processorTime};
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(true)) {
        result.pictures += int(camera->description().frameCount);
        result.lost += countLost(*camera);
    }
    return result;
}

StepsBack stepBack(const QByteArray& url, int seconds) {
    theApplication->setDefaultRecordFormat();
    controlWindow().resize(1920, 1080);
    addCameras(url, 1);
    record(seconds);
    theApplication->setPerspective(Application::ReviewPerspective, false);
    processEventsFor(1000);
    const CameraWindow& window = *controlWindow().rightPane()->videoArea()->cameraWindow(1);
    const CameraView& view = window.view();
    // Triggers the action with this text and returns the milliseconds until the view holds the
    // expected frame. It sleeps between events instead of spinning, which would distort the times.
    const auto step = [&](const char* text, std::uint64_t to) {
        QElapsedTimer elapsed;
        elapsed.start();
        for (QAction* action : window.findChildren<QAction*>())
            if (action->text() == text)
                action->trigger();
        while (!view.currentFrame() || view.currentFrame()->getFrameNumber() != to)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return double(elapsed.nsecsElapsed()) / 1e6;
    };

    StepsBack result;
    std::atomic<bool> isOver = false;
    // Imitates a user who clicks all the time: sends an empty call to the main thread, waits until
    // it has run, and pauses for 10 ms. Only this thread writes `maxWait` until it has finished.
    const std::unique_ptr<QThread> clicks(QThread::create([&] {
        while (!isOver) {
            QElapsedTimer wait;
            wait.start();
            QMetaObject::invokeMethod(
                qApp, [] {}, Qt::BlockingQueuedConnection);
            result.maxWait = std::max(result.maxWait, double(wait.nsecsElapsed()) / 1e6);
            QThread::msleep(10);
        }
    }));
    clicks->start();
    std::uint64_t number = theApplication->cameraManager()->reviewCamera(1)->description().frameCount - 1;
    std::vector<double> times{step("Last frame", number)};
    // Compares before subtracting: from 599, the steps lead to 598, 597 and so on, and end with
    // frame 0.
    while (number-- > 0)
        times.push_back(step("Previous frame", number));
    isOver = true;
    // Events must still be processed here. The thread may be waiting for its last call to run in
    // this thread, and simply waiting for it would block both.
    while (!clicks->isFinished())
        processEventsFor(10);
    std::ranges::sort(times);
    result.median = times[times.size() / 2];
    result.maximum = times.back();
    // Repeat this, because the steps also had to decode several times.
    std::vector<double> decoding;
    // With 20 turns, the slowest step can be compared with a slowest decoding that has also had
    // many chances to be disturbed.
    for (int turn = 0; turn < 20; ++turn)
        decoding.push_back(decodingTime(*theApplication->cameraManager()->reviewCamera(1)));
    std::ranges::sort(decoding);
    result.decoding = decoding[decoding.size() / 2];
    result.maxDecoding = decoding.back();
    return result;
}
