/*
 * Runs a complete program for each test, opens, closes and tiles its video windows, and compares
 * the live windows with the stored settings. Window ids start at 0 with the control window, while
 * the stored groups start at 1, so the window with id 1 is stored under "Windows/2". Closing a
 * window shifts the later ones down in both places, and most checks here watch that the two stay
 * in step.
 */
#include "application/engine/operation_manager.h"
#include "application/shell/video_window_settings.h"
#include "application/widgets/window_configuration.h"
#include "tests/application/shell/running_program.h"

#include <gmock/gmock.h>

#include <QStatusBar>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

VideoWindow* addWindow(RunningProgram& program, const QString& name) {
    VideoWindow::Settings settings;
    settings.name = name;
    settings.control = false;
    return program.windows().createWindow(settings);
}

// Reads the names from the storage instead of the windows, so that writes by an already closed
// window show up too. Groups beyond the stored count are not seen.
QStringList storedNames() {
    QStringList names;
    for (std::uint64_t id = 0; id < WindowConfiguration::windowCount(); ++id)
        names += RunningProgram::stored(QString("Windows/%1/Name").arg(id + 1)).toString();
    return names;
}

} // namespace

TEST(WindowManager, CreatesTheControlWindowOnFirstStart) {
    const RunningProgram program;
    ASSERT_EQ(program.windows().videoWindows().size(), 1);
    // Takes the text after the last hyphen, so the part of the title before it doesn't matter. The
    // space that follows the hyphen remains.
    EXPECT_EQ(program.control().windowTitle().section('-', -1), " Control");
    EXPECT_EQ(program.stored("Windows/size"), "1");
    EXPECT_EQ(program.stored("Windows/1/Name"), "Control");
    EXPECT_EQ(program.stored("Windows/1/Control"), "true");
    EXPECT_EQ(program.stored("Windows/1/Left_Pane_Width"), "390");
}

TEST(WindowManager, RenumbersWindowsAndTheirSettingsWhenOneIsClosed) {
    RunningProgram program;
    VideoWindow* first = addWindow(program, "First");
    VideoWindow* second = addWindow(program, "Second");
    EXPECT_EQ(program.windows().uniqueWindowName(), "Window 1");
    // Both windows store a value for the same camera key. The different numbers show later whose
    // settings ended up in which group: 2 goes to "Windows/2" and 3 to "Windows/3".
    WindowConfiguration(first->id(), "CameraWindow_7").setValue("Zoom_Factor", 2);
    WindowConfiguration(second->id(), "CameraWindow_7").setValue("Zoom_Factor", 3);

    first->close();
    EXPECT_EQ(second->id(), 1);
    EXPECT_THAT(storedNames(), ElementsAre("Control", "Second"));
    // The 3 has moved down from "Windows/3" and replaced the 2 of the closed window.
    EXPECT_EQ(program.stored("Windows/2/CameraWindow_7/Zoom_Factor"), "3");
    // A closed window that the event loop hasn't deleted yet must not overwrite the settings of another one.
    first->setName("Ghost");
    EXPECT_THAT(storedNames(), ElementsAre("Control", "Second"));

    second->close();
    EXPECT_THAT(storedNames(), ElementsAre("Control"));
    // The next window gets id 1 again and would inherit this zoom factor if it were left behind.
    EXPECT_FALSE(program.stored("Windows/2/CameraWindow_7/Zoom_Factor").isValid());
    EXPECT_EQ(addWindow(program, "Third")->id(), 1);
}

TEST(WindowManager, RestoresAllWindowsAfterARestart) {
    {
        // The scope ends the first program before the second one starts, so the second can only
        // know the windows from the storage.
        RunningProgram program;
        addWindow(program, "Second");
        addWindow(program, "Third");
    }
    WindowConfiguration::setWindowCount(1ull << 60); // as in a damaged file
    const RunningProgram program(true);
    ASSERT_EQ(program.windows().videoWindows().size(), 3);
    EXPECT_TRUE(program.control().isControlWindow());
    EXPECT_EQ(program.windows().videoWindow(2)->name(), "Third");
    EXPECT_EQ(program.windows().videoWindow(3), nullptr);
    // The lookup is case-sensitive, as a window named "Third" exists.
    EXPECT_EQ(program.windows().windowNamed("third"), nullptr);
    program.windows().videoWindow(2)->close();
    // Closing one of the three windows also replaces the damaged count.
    EXPECT_EQ(WindowConfiguration::windowCount(), 2);
}

TEST(WindowManager, StopsACameraWhenTheLastWindowShowingItCloses) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    VideoWindow* wall = addWindow(program, "Wall");
    wall->cameras()->setCameraVisible(camera, true);
    // A new camera is visible in the control window at first. Hiding it there leaves the wall as
    // the only window that keeps it running.
    program.control().cameras()->setCameraVisible(camera, false);
    EXPECT_TRUE(theApplication->operationManager()->isAcquiring(camera));
    wall->close();
    EXPECT_FALSE(theApplication->operationManager()->isAcquiring(camera));
}

TEST(WindowManager, ClosingTheControlWindowOnlyRequestsToQuit) {
    RunningProgram program;
    bool asksToQuit = false;
    QObject::connect(&program.control(), &VideoWindow::sigRequestQuit, [&] { asksToQuit = true; });
    // close() returns false if the window refuses to close.
    EXPECT_FALSE(program.control().close());
    EXPECT_TRUE(asksToQuit);
    EXPECT_EQ(program.windows().videoWindows().size(), 1);
}

TEST(WindowManager, ListsCamerasThatNoWindowShows) {
    RunningProgram program;
    const CameraKey shown = program.addCamera("Shown");
    const CameraKey hidden = program.addCamera("Hidden");
    program.control().cameras()->setCameraVisible(hidden, false);
    EXPECT_THAT(program.windows().visibleCameras(true), ElementsAre(shown));
    EXPECT_THAT(program.windows().visibleCameras(false), ElementsAre(hidden));
}

TEST(WindowManager, LeavesFullScreenWhenTilingWindows) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    // Without this step, the checks at the end would hold even if tiling did nothing.
    addWindow(program, "Wall")->cameras()->setFullScreen(camera);
    program.windows().tileWindows(false, TileArrangement::Grid);
    const VideoWindow& wall = *program.windows().windowNamed("Wall");
    EXPECT_FALSE(wall.isFullScreen());
    EXPECT_TRUE(wall.statusBar()->isVisible());
}
