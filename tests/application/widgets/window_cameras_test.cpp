/*
 * Checks which cameras a window shows and selects, in which order, and how often it announces
 * changes. The fixture counts the signals for selection and visibility, and the tests compare or
 * reset these counters after each step, so a superfluous signal fails as well as a missing one.
 * Camera key 0 stands for no particular camera, and its effect depends on the method.
 */
#include "application/widgets/window_cameras.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "tests/application/engine/cameras/live_camera.h"
#include "tests/application/engine/running_application.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Three live cameras, without a window.
class WindowCamerasTest : public testing::Test {
protected:
    WindowCamerasTest() {
        application->createManagers();
        for (CameraKey* key : {&a, &b, &c})
            *key = application->cameraManager()->addCamera(fakeCameraSettings("Camera"));
        // Takes over the three new cameras. The counters are connected afterwards, so this doesn't
        // count as a change.
        cameras.update();
        count(&WindowCameras::sigSelectedCameraSetChanged, selections);
        count(&WindowCameras::sigVisibleCameraSetChanged, views);
    }
    // Runs before the members are destroyed, so the application closes while `cameras` still
    // exists.
    ~WindowCamerasTest() override { application->close(); }
    void count(void (WindowCameras::*signal)(), int& changes) {
        QObject::connect(&cameras, signal, [&changes] { ++changes; });
    }

    RunningApplication application;
    WindowCameras cameras{0, true};
    CameraKey a = 0, b = 0, c = 0;
    // Number of signals since the last check
    int selections = 0, views = 0;
};

} // namespace

TEST_F(WindowCamerasTest, NotifiesOnceForEachSelectionChange) {
    cameras.selectCameras({a, b}, true);
    // With false, the cameras are added to the selection. `a` is already in it, so no signal
    // follows. With true, they replace the selection, so the next call drops `b` and sends one.
    cameras.selectCameras({a}, false);
    EXPECT_EQ(std::exchange(selections, 0), 1);
    cameras.selectCameras({a}, true);
    EXPECT_EQ(std::exchange(selections, 0), 1);
    cameras.selectAllCameras();
    EXPECT_THAT(cameras.selectedCameras(), ElementsAre(a, b, c));

    selections = 0;
    // In this perspective the selection is frozen: the calls below neither change it nor send a
    // signal.
    application->setPerspective(Application::ReviewPerspective, false);
    cameras.deselectAllCameras();
    cameras.selectCamera(a, true);
    EXPECT_EQ(selections, 0);
    EXPECT_THAT(cameras.selectedCameras(), ElementsAre(a, b, c));
}

TEST_F(WindowCamerasTest, ShowsNoCamerasOnOtherPagesAndOneInFullScreen) {
    cameras.showAllCameras();
    EXPECT_EQ(std::exchange(views, 0), 1);
    // Key 0 hides all cameras at once, but each keeps its own visibility, so `a` still counts as
    // visible.
    cameras.setCameraVisible(0, false);
    EXPECT_THAT(cameras.visibleCameras(), IsEmpty());
    EXPECT_TRUE(cameras.isCameraVisible(a));
    // Nothing changes here, so the two signals come from the first hiding and from showing again.
    cameras.setCameraVisible(0, false);
    cameras.setCameraVisible(0, true);
    EXPECT_EQ(std::exchange(views, 0), 2);
    EXPECT_THAT(cameras.visibleCameras(), ElementsAre(a, b, c));

    // The window changes its layout before the pictures are notified.
    int viewsBefore = -1;
    // Records how many visibility signals came before this one. 0 proves the order, while -1 would
    // mean that the signal was never sent.
    QObject::connect(&cameras, &WindowCameras::sigFullScreenChanged, [&] { viewsBefore = views; });
    cameras.setFullScreen(b);
    EXPECT_EQ(viewsBefore, 0);
    EXPECT_THAT(cameras.visibleCameras(), ElementsAre(b));
    // The camera already fills the window, so the count stays at 1.
    cameras.setFullScreen(b);
    EXPECT_EQ(views, 1);
    cameras.setFullScreen(0);
    EXPECT_THAT(cameras.visibleCameras(), ElementsAre(a, b, c));
}

TEST_F(WindowCamerasTest, MovesACameraAfterAnother) {
    // Puts `a` directly behind `c`. With 0 as the second key, as below, the camera moves to the
    // front.
    cameras.moveCamera(a, c);
    EXPECT_THAT(cameras.cameraOrder(), ElementsAre(b, c, a));
    cameras.moveCamera(c, 0);
    EXPECT_THAT(cameras.cameraOrder(), ElementsAre(c, b, a));
    application->cameraManager()->deleteCameras({b});
    cameras.update();
    EXPECT_THAT(cameras.cameraOrder(), ElementsAre(c, a));
}

TEST_F(WindowCamerasTest, RestoresVisibilityOrderAndSelection) {
    cameras.showAllCameras();
    cameras.setCameraVisible(a, false);
    cameras.selectCameras({a, b}, true);
    cameras.moveCamera(c, 0);
    cameras.save();
    // Deleted after saving, so the stored data still contains `b`.
    application->cameraManager()->deleteCameras({b});

    WindowCameras next(0, true);
    next.load();
    EXPECT_THAT(next.visibleCameras(), ElementsAre(c));
    // load() alone keeps the deleted camera in the order, although it is no longer visible.
    EXPECT_THAT(next.cameraOrder(), ElementsAre(c, a, b));
    EXPECT_TRUE(next.isCameraSelected(a));
    EXPECT_FALSE(next.isCameraSelected(c));

    // Users can choose to start without any visible cameras.
    Application::Settings settings = application->settings();
    // Affects only the visibility. The selection is still restored.
    settings.RetainCameraWindowsOnStartup = false;
    application->setSettings(settings);
    next.load();
    EXPECT_THAT(next.visibleCameras(), IsEmpty());
    EXPECT_TRUE(next.isCameraSelected(a));
    EXPECT_FALSE(next.isCameraSelected(c));
}
