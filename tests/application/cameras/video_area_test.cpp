/*
 * Starts a whole program in each test and checks how VideoArea creates, arranges and fills the
 * camera windows. Changes go in through the application settings, the camera list of a window, the
 * recording signals or onFrameLocatorChanged(). The results are read back from cameraWindows(),
 * which is ordered by key and not by position on the screen. The review test builds up in steps:
 * it registers a recording, changes the perspective, adds the streams and then announces the
 * active recording.
 */
#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/library/recordings_manager.h"
#include "application/shell/right_pane.h"
#include "application/shell/video_window_settings.h"
#include "tests/application/engine/recording/recorded_frames.h"
#include "tests/application/shell/running_program.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QEvent>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

VideoArea& videoArea(const RunningProgram& program) {
    return *program.control().rightPane()->videoArea();
}

/// Returns the geometry of the visible camera windows, in the order of their keys.
std::vector<QRect> tiles(const VideoArea& area) {
    std::vector<QRect> tiles;
    for (const auto& [key, cameraWindow] : area.cameraWindows())
        if (!cameraWindow->isHidden())
            tiles.push_back(cameraWindow->geometry());
    return tiles;
}

/// Counts how often widgets are hidden or shown.
struct VisibilityCount : QObject {
    bool eventFilter(QObject*, QEvent* event) override {
        // An event has a single type, so it adds 0 or 1. Returning false passes it on, so the
        // watched window still reacts to it.
        count += event->type() == QEvent::Hide || event->type() == QEvent::Show;
        return false;
    }
    int count = 0;
};

} // namespace

TEST(VideoArea, AppliesTheAutoFitSettingToAllWindows) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    VideoWindow::Settings other;
    other.control = false;
    program.windows().createWindow(other);
    const auto fitted = [&] {
        std::vector<bool> fitted;
        for (const VideoWindow* window : program.windows().videoWindows())
            fitted.push_back(
                window->rightPane()->videoArea()->cameraWindow(camera)->view().settings().autoFit);
        return fitted;
    };
    // With both values applied, at least one pass really changes the setting, whatever it was
    // before. The two expected elements also prove that there are two windows.
    for (const bool fit : {true, false}) {
        Application::Settings settings = theApplication->settings();
        settings.AutoFit = fit;
        theApplication->setSettings(settings);
        EXPECT_THAT(fitted(), ElementsAre(fit, fit));
    }
}

TEST(VideoArea, ArrangesVisibleCamerasInRowsInTheirOrder) {
    RunningProgram program;
    VideoArea& area = videoArea(program);
    std::vector<CameraKey> keys;
    for (const char* name : {"A", "B", "C", "D", "E"})
        keys.push_back(program.addCamera(name));
    area.resize(1000, 700);
    // Three columns with a spacing of 2 around them get (1000 - 4 * 2) / 3 = 330 pixels each,
    // rounded down, and two rows get (700 - 3 * 2) / 2 = 347. The second column therefore starts
    // at 2 + 330 + 2 = 334 and the second row at 2 + 347 + 2 = 351.
    const QSize size(330, 347);
    EXPECT_THAT(tiles(area), ElementsAre(QRect({2, 2}, size), QRect({334, 2}, size), QRect({666, 2}, size),
                                         QRect({2, 351}, size), QRect({334, 351}, size)));

    VideoWindow& window = program.control();
    window.cameras()->moveCamera(keys[4], 0);
    EXPECT_EQ(area.cameraWindow(keys[4])->pos(), QPoint(2, 2));
    EXPECT_EQ(area.cameraWindow(keys[0])->pos(), QPoint(334, 2));
    // Only B stays visible. It gets the whole area less the spacing on both sides: 1000 - 4 = 996
    // by 700 - 4 = 696.
    for (const std::size_t hidden : {0, 2, 3, 4})
        window.cameras()->setCameraVisible(keys[hidden], false);
    EXPECT_THAT(tiles(area), ElementsAre(QRect(2, 2, 996, 696)));
    area.setWindowSpacing(0);
    EXPECT_THAT(tiles(area), ElementsAre(QRect(0, 0, 1000, 700)));
    // -1 brings back the default spacing of 2, whereas 0 really means none.
    area.setWindowSpacing(-1);
    EXPECT_THAT(tiles(area), ElementsAre(QRect(2, 2, 996, 696)));
    window.cameras()->hideAllCameras();
    EXPECT_THAT(tiles(area), ElementsAre());
}

TEST(VideoArea, DoesNotHideACameraWindowWhenOthersChange) {
    RunningProgram program;
    VideoArea& area = videoArea(program);
    const CameraKey stays = program.addCamera("Stays");
    const CameraKey goes = program.addCamera("Goes");
    VisibilityCount changes;
    // The filter is installed after both cameras have been added, so nothing that happens during
    // the setup is counted. The last step hides the watched window itself, which proves that the
    // filter does count.
    area.cameraWindow(stays)->installEventFilter(&changes);
    area.resize(500, 400);
    program.control().cameras()->setCameraVisible(goes, false);
    program.control().cameras()->setCameraVisible(goes, true);
    program.control().cameras()->moveCamera(goes, 0);
    program.cameras().deleteCameras({goes});
    EXPECT_EQ(changes.count, 0);
    program.control().cameras()->setCameraVisible(stays, false);
    EXPECT_EQ(changes.count, 1);
}

TEST(VideoArea, ShowsRecordedFramesAtTheTimelinePosition) {
    RunningProgram program;
    program.addCamera("Live");
    program.addCamera("Stream 2");
    VideoArea& area = videoArea(program);
    RecordingsManager& recordings = *theApplication->recordingsManager();
    const auto info = boost::make_shared<RecordingInfo>();
    // The recording starts at frame 3, so this is the first number expected from every stream
    // below.
    info->start = RecordedFrames::timeOf(3);
    recordings.addRecording("Trial", info);

    theApplication->setPerspective(Application::ReviewPerspective, false);
    EXPECT_EQ(area.cameraWindows().size(), 0);
    const auto reader = boost::make_shared<RecordedFrames>();
    for (const int number : {0, 1, 2}) {
        const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
        stream->stream = number;
        stream->name = QString("Stream %1").arg(number);
        stream->dataType = RecordedFrames::dataType();
        // The streams share one reader, so its readFrames counter and its onRead hook cover all
        // three windows together.
        program.cameras().addReviewCamera(stream, reader);
    }
    emit recordings.sigActiveRecordingChanged("Trial");

    const auto shown = [&] {
        std::vector<int> numbers;
        for (const auto& [key, cameraWindow] : area.cameraWindows()) {
            const auto time = cameraWindow->displayedTimestamp();
            // Turns the timestamp back into the number that was given to timeOf(). -1 stands for a
            // window without a displayed time.
            numbers.push_back(time ? int((*time - RecordedFrames::firstTime) / RecordedFrames::distance)
                                   : -1);
        }
        return numbers;
    };
    // On a busy machine, some frames appear a little later.
    const auto expectShown = [&](const std::vector<int>& numbers) {
        // If the wait runs out, the comparison below fails and prints the numbers that were shown.
        waitFor([&] { return shown() == numbers; });
        EXPECT_EQ(shown(), numbers);
    };
    expectShown({3, 3, 3});
    // Only "Stream 2" has the name of a live camera, and it was added last. The first tile must
    // follow the order of the live cameras, not the order in which the streams were added.
    EXPECT_EQ(area.cameraWindow(3)->pos(), QPoint(2, 2)) << "not in the order of the live cameras";
    // A window that was hidden when the time changed shows the right frame when it becomes visible.
    program.control().cameras()->setCameraVisible(2, false);
    area.onFrameLocatorChanged(RecordedFrames::timeOf(7));
    // The hidden window is still listed in cameraWindows(), but it keeps frame 3 until it is shown
    // again.
    expectShown({7, 3, 7});
    program.control().cameras()->setCameraVisible(2, true);
    expectShown({7, 7, 7});

    const int read = reader->readFrames;
    area.onFrameLocatorChanged(RecordedFrames::timeOf(7));
    // Going to the time that is already displayed must not read anything again.
    EXPECT_EQ(reader->readFrames, read);
    // If frames can't be read, the previous ones must not look like the frames at this time.
    reader->onRead = [](std::uint64_t) { throw std::runtime_error("The drive is gone."); };
    area.onFrameLocatorChanged(RecordedFrames::timeOf(8));
    expectShown({-1, -1, -1});

    emit recordings.sigActiveRecordingChanged({});
    theApplication->setPerspective(Application::RecordPerspective, false);
    // The three stream windows are gone, and the two live cameras have windows again.
    EXPECT_EQ(area.cameraWindows().size(), 2);
}
