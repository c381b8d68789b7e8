/*
 * Tests the list of all cameras in the left pane: which cameras a click selects, what is kept
 * across a restart, and what happens when a camera is deleted. The helpers read the list as it
 * appears on the screen, from top to bottom, and click on entries by their row. They let pending
 * events run first, because widgets are removed and laid out with a delay. The results are then
 * compared with the selection and visibility that the window holds.
 */
#include "application/cameras/all_cameras_widget.h"
#include "application/cameras/camera_driver_widget.h"
#include "application/cameras/camera_widget.h"
#include "application/shell/left_pane.h"
#include "tests/application/shell/running_program.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QLabel>
#include <QTest>
#include <QToolBar>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

const AllCamerasWidget& cameraList(const RunningProgram& program) {
    return *program.control().leftPane()->findChild<AllCamerasWidget*>();
}

/// Returns the entries from top to bottom.
std::vector<CameraWidget*> entries(const RunningProgram& program) {
    // First removes the entries of deleted cameras, then lets the layout place the others, so that
    // the positions below are up to date.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QCoreApplication::processEvents();
    const QList<CameraWidget*> found = cameraList(program).findChildren<CameraWidget*>();
    std::vector<CameraWidget*> entries(found.begin(), found.end());
    // `findChildren` knows nothing about positions, so the vertical position decides the order.
    std::ranges::sort(entries, {}, [](const CameraWidget* entry) { return entry->y(); });
    return entries;
}

QStringList names(const RunningProgram& program) {
    QStringList names;
    for (const CameraWidget* entry : entries(program))
        names += program.cameras().camera(entry->cameraKey())->name();
    return names;
}

void click(const RunningProgram& program, int entry, Qt::KeyboardModifiers modifiers) {
    // The point lies on the bar with the camera's name. `at` throws if there is no such row, and
    // also for a negative one, which becomes a huge number.
    QTest::mouseClick(entries(program).at(std::size_t(entry)), Qt::LeftButton, modifiers, {20, 10});
}

} // namespace

TEST(CameraList, SelectsCamerasWithControlAndShiftClicks) {
    RunningProgram program;
    QVector<CameraKey> keys;
    for (const char* name : {"A", "B", "C", "D"})
        keys += program.addCamera(name);
    VideoWindow& window = program.control();
    // Ranges depend on the order in the list, not on that of the keys.
    window.cameras()->setCameraOrder({keys[3], keys[0], keys[2], keys[1]});
    // New cameras are selected, so this is needed to begin with none. The rows 0 to 3 are now D,
    // A, C, B.
    window.cameras()->deselectAllCameras();

    const Qt::KeyboardModifiers ctrl = Qt::ControlModifier;
    const Qt::KeyboardModifiers shift = Qt::ShiftModifier;
    // Each step continues from the selection before it. The names are listed in the order A to D,
    // not by row. The plain click on row 1 selects A. Shift on row 3 then covers rows 1 to 3,
    // which are A, C and B. Shift on row 0 still begins at row 1 and replaces this range with D
    // and A. Control toggles a single row, so C comes and goes. Both keys together add a range
    // without dropping D, and a plain click leaves only C.
    const struct {
        int entry;
        Qt::KeyboardModifiers modifiers;
        QString selected;
    } steps[] = {
        {2, shift, ""},                                        // nothing to begin at
        {1, {}, "A"},     {3, shift, "ABC"}, {0, shift, "AD"}, // from the last single click
        {2, ctrl, "ACD"}, {2, ctrl, "AD"},   {3, ctrl, "ABD"}, {2, ctrl | shift, "ABCD"}, {2, {}, "C"},
    };
    for (const auto& step : steps) {
        click(program, step.entry, step.modifiers);
        QString selected;
        for (const CameraKey key : window.cameras()->selectedCameras())
            selected += program.cameras().camera(key)->name();
        EXPECT_EQ(selected, step.selected) << "entry " << step.entry;
    }
}

TEST(CameraList, KeepsTheSelectionOnClicksInACamerasSettings) {
    const RunningProgram program;
    program.addCamera("A");
    program.addCamera("B");
    CameraWidget& entry = *entries(program).front();
    // The settings exist only after the panel has been opened.
    for (QAction* action : entry.findChild<QToolBar*>()->actions())
        if (action->text() == "Control Panel")
            action->trigger();
    QLabel* const label = entry.findChild<CameraDriverWidget*>()->findChild<QLabel*>();
    QTest::mouseClick(label, Qt::LeftButton);
    // Dragging the mouse from the settings to the bar with the name isn't a click on the bar.
    QTest::mousePress(label, Qt::LeftButton);
    QTest::mouseRelease(&entry, Qt::LeftButton, {}, {20, 10});
    // Both cameras are still selected, as they were when they were added.
    EXPECT_EQ(program.control().cameras()->selectedCameras().size(), 2);
    // A complete click at the same point of the bar does change the selection, so the point itself
    // isn't the reason for the result above.
    click(program, 0, {});
    EXPECT_EQ(program.control().cameras()->selectedCameras().size(), 1);
}

TEST(CameraList, RestoresOrderVisibilityAndSelectionAfterARestart) {
    {
        // This program must end before the next one starts, hence the block.
        RunningProgram program;
        const CameraKey first = program.addCamera("First");
        const CameraKey second = program.addCamera("Second");
        const CameraKey third = program.addCamera("Third");
        VideoWindow& window = program.control();
        EXPECT_THAT(window.cameras()->visibleCameras(), ElementsAre(first, second, third));
        EXPECT_THAT(window.cameras()->selectedCameras(), ElementsAre(first, second, third));
        // A different camera is used for each of the three properties, so that mixing them up
        // would be noticed.
        window.cameras()->moveCamera(third, 0);
        window.cameras()->setCameraVisible(first, false);
        window.cameras()->deselectCamera(second);
        EXPECT_THAT(names(program), ElementsAre("Third", "First", "Second"));
    }
    // Starts with the cameras and settings that the first program has left behind.
    const RunningProgram program(true);
    const VideoWindow& window = program.control();
    EXPECT_THAT(names(program), ElementsAre("Third", "First", "Second"));
    // The keys from the first program are out of scope here, so the cameras are recognized by
    // their names.
    for (const auto& [key, camera] : program.cameras().cameras(false)) {
        EXPECT_EQ(window.cameras()->isCameraVisible(key), camera->name() != "First");
        EXPECT_EQ(window.cameras()->isCameraSelected(key), camera->name() != "Second");
    }
}

TEST(CameraList, RemovesDeletedCameras) {
    RunningProgram program;
    const CameraKey first = program.addCamera("First");
    program.addCamera("Second");
    program.cameras().deleteCameras({first});
    EXPECT_THAT(names(program), ElementsAre("Second"));
    // The camera was selected when it was added, so its deletion must have removed it from the
    // selection.
    EXPECT_FALSE(program.control().cameras()->isCameraSelected(first));
}
