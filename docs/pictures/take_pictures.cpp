// Takes the pictures of the help and the animations of the overview from the running program:
//
//     take_pictures FOLDER_FOR_A_TEMPORARY_HOME PICTURES ANIMATIONS
//
// After adding or changing a window, add the clicks that lead to it to `takePictures` or `takeAnimations`,
// and run scripts/pictures.

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "application/shell/message_boxes.h"
#include "application/shell/right_pane.h"
#include "application/shell/start_up.h"
#include "application/shell/window_manager.h"
#include "benchmarks/program.h"
#include "docs/pictures/visitor.h"
#include "supplementary/devicedrivers/virtcam/pixel_format.h"
#include "tests/virtual_camera.h"

#include <QDir>
#include <QProcess>

#include <cstdlib>

using namespace Ostrel;

namespace {

/// Returns a camera with a still picture, which keeps the animations small.
Camera::Settings stillCamera(const QString& name, const QString& home, int second) {
    // Cuts one frame at `second` out of the clip into a file of its own, such as Front.avi in
    // `home` for "Front". The frame is copied without being encoded again. Ends the program if
    // ffmpeg fails, because the later steps need the cameras.
    const QString clip = home + '/' + name + ".avi";
    if (QProcess::execute("ffmpeg", {"-v", "error", "-ss", QString::number(second), "-i",
                                     QCoreApplication::applicationDirPath() + "/data/fox.avi", "-frames:v",
                                     "1", "-c", "copy", clip}) != 0)
        std::exit(1);
    Camera::Settings settings = virtualCameraSettings(name, clip, VirtualCamera::defaultPixelFormat);
    settings.DriverModel = Application::driverModels(settings.DriverModule).value(0);
    return settings;
}

/// Creates what all pictures need: two cameras, one of them in a group.
void prepare(const QString& home) {
    Questions::install(std::make_unique<MessageBoxes>(nullptr));
    theApplication->setDefaultRecordFormat();
    Application::Settings settings = theApplication->settings();
    settings.AutoFit = true;
    theApplication->setSettings(settings);
    // The window has to be in the corner of the screen with this size: the animations and the
    // picture "windows" are cut out of the screen by fixed coordinates.
    theApplication->windowManager()->controlWindow()->setGeometry(0, 0, 1120, 700);
    CameraManager& cameras = *theApplication->cameraManager();
    // Two different seconds of the clip make the cameras distinguishable. Only the first one joins
    // the group, so there is a camera inside and one outside of a group.
    const CameraKey front = cameras.addCamera(stillCamera("Front", home, 2));
    cameras.addCamera(stillCamera("Side", home, 6));
    cameras.addCameraGroup("Test stand", {front});
}

// Gives the first camera two filters. Must run on the program's thread, and needs at least one
// camera, which `prepare` has added.
void convertPictures() {
    Common::Conversion::Sequence steps;
    for (const char* filter : {"rotate", "tsoverlay"})
        steps.push_back({filter});
    theApplication->cameraManager()->cameras(false).begin()->second->setConversion(steps);
}

/// Causes messages for the picture of the log.
void useMissingCamera() {
    CameraManager& cameras = *theApplication->cameraManager();
    // Deletes the camera as soon as it has been added, so the list of cameras stays the same for
    // what follows.
    cameras.deleteCameras({cameras.addCamera(virtualCameraSettings("Top", "/media/usb/flight.avi"))});
}

/// Leaves the program as it was, except for a new recording.
void takePictures(Visitor& visitor, const QString& folder) {
    const auto path = [&](const QString& name) { return folder + '/' + name + ".png"; };
    const auto take = [&](const QString& part, const QString& name, int height = 0) {
        visitor.takePicture(visitor.find(part), path(name), height);
    };
    const auto resize = [](int width, int height) {
        // The visitor has its own thread, but windows may only be changed on the program's thread.
        inProgram([=] { theApplication->windowManager()->controlWindow()->resize(width, height); });
    };
    take("Perspectives", "perspectives");
    take("All Cameras", "all_cameras");
    take("Left Pane", "left_pane", 240);
    take("Video Viewer", "video_area");
    // The pane is reached through one of its buttons, as the parent of that.
    visitor.takePicture(visitor.find("Video windows")->parentWidget(), path("right_pane"));
    visitor.click("Show camera list");
    take("Camera Area", "camera_list", 158);
    take("Camera Group Widget", "camera_group");
    visitor.click("Hide camera list");

    visitor.click("Show control panel");
    take("Camera Widget", "camera");
    take("Control Panel Driver", "driver");
    visitor.clickTab("Record");
    take("Control Panel Compression", "compression");
    visitor.clickTab("Conversion");
    // Sets the filters directly instead of by clicks. The pause gives the program time to show
    // them before the picture, and the click on "Reset" below removes them again.
    inProgram(convertPictures);
    visitor.wait(500);
    visitor.click("Show settings");
    take("Control Panel Conversion", "conversion");
    visitor.click("Reset");
    visitor.click("Hide Camera Details");

    visitor.click("View video window settings");
    take("Window Settings", "window_settings", 90);
    visitor.click("View cameras and groups");
    visitor.click("Manage windows...");
    // Takes a fixed part of the screen instead of a widget, so it shows whatever is in front
    // there.
    visitor.takePicture(QRect(0, 0, 640, 240), path("windows"));
    visitor.closeDialog();
    // Numbers start at 0, so this is the second button in reading order. "Show all cameras" below
    // brings the window back.
    visitor.click("Hide camera window", 1);
    visitor.click("Settings");
    // Opens the submenu, which the next picture then contains, because pictures include what is in
    // front of a widget.
    visitor.choose("Display Mode");
    take("Camera Window", "camera_window");
    visitor.choose("View histogram (secondary viewer)");
    take("Camera Window", "histogram");
    // Choosing the same entry again switches the histogram off.
    visitor.click("Settings");
    visitor.choose("Display Mode");
    visitor.choose("View histogram (secondary viewer)");
    visitor.click("Show all cameras");

    visitor.click("Application settings");
    visitor.clickTab("Record");
    take("Application Settings", "settings");
    visitor.clickTab("General");
    visitor.click("Video windows");

    // This recording is also what the pictures of the review, the export and the recordings show,
    // so these have to come after it.
    visitor.click("Record Selected Cameras");
    visitor.wait(4000);
    visitor.click("Mark an event");
    take("Bottom Pane Record", "bottom_record");
    // Wide enough for the frame rates next to the names.
    resize(1280, 700);
    visitor.wait(1000);
    take("Video Window", "record");
    resize(1120, 700);
    visitor.click("Stop");
    visitor.click("Display review perspective");
    take("Bottom Pane Review", "bottom_review");
    take("Video Window", "review");
    resize(1120, 1000);
    visitor.click("Export recordings");
    visitor.wait(1000);
    take("Export Widget", "export");
    resize(1120, 700);
    visitor.click("View cameras and groups");
    visitor.click("View recordings");
    take("Recordings Manager", "recordings", 160);
    visitor.click("Video windows");
    visitor.click("Display record perspective");

    resize(1120, 1000);
    visitor.click("Benchmark Drives");
    visitor.click("Start the benchmark");
    visitor.wait(20'000);
    visitor.click("End the benchmark");
    visitor.wait(2000);
    take("Benchmark", "benchmark");
    resize(1120, 700);

    // A camera only starts if it is visible.
    visitor.click("Video windows");
    inProgram(useMissingCamera);
    visitor.click("View log");
    take("Log Viewer", "log", 160);
    visitor.click("Video windows");
}

// The animations build on each other: each one starts with the window as the previous one and the
// steps in between have left it. Changing their order also changes what they show, and may leave a
// click without its button, which ends the program.
void takeAnimations(Visitor& visitor, const QString& folder) {
    // Whatever `use` clicks becomes part of the animation. Clicks between two animations aren't
    // recorded, so that is the place for cleaning up.
    const auto animation = [&](const QString& name, auto use) {
        visitor.beginAnimation();
        use();
        visitor.endAnimation(folder + "/overview_wizard_" + name + ".gif");
    };
    animation("show_hide", [&] {
        visitor.click("Show/hide camera window", 1);
        visitor.click("Show/hide camera window", 1);
    });
    animation("record_perspective", [&] {
        visitor.click("Click to select Front");
        visitor.click("Click to select Side", 0, Qt::ControlModifier);
        visitor.click("Record Selected Cameras");
        visitor.watch(1500);
        visitor.click("Stop");
    });
    animation("new_camera", [&] {
        visitor.click("Create new camera");
        visitor.click("Next >");
        visitor.click("Next >");
    });
    visitor.closeDialog();
    animation("welcome", [&] {
        visitor.click("Record Selected Cameras");
        visitor.click("Stop");
        // The review perspective stays open, because the next two animations need it.
        visitor.click("Display review perspective");
    });
    animation("review_perspective", [&] {
        visitor.click("Review (Ctrl+P)");
        visitor.click("Stop");
    });
    animation("export", [&] {
        visitor.click("Export recordings");
        visitor.click("Start export");
    });
    visitor.closeDialog();
    visitor.click("View cameras and groups");
    visitor.click("Display record perspective");
    animation("record_format", [&] {
        visitor.click("Application settings");
        visitor.clickTab("Record");
        visitor.click("Add a new recording format");
    });
    // Removes the format that the animation has just added, so the settings stay as they were.
    visitor.click("Remove the selected recording format");
    visitor.click("Video windows");
    // The help window stays open.
    animation("help", [&] {
        visitor.click("Open Ostrel User Guide");
        visitor.click("Perspectives");
        visitor.watch(3000);
    });
}

} // namespace

int main(int argc, char** argv) {
    // The folders are made absolute first, so they stay valid even if the current folder changes
    // while the program runs.
    const QString pictures = QDir(argv[2]).absolutePath(), animations = QDir(argv[3]).absolutePath();
    return measureProgram(argc, argv, [&](const QString& home) {
        prepare(home);
        Visitor::run([&](Visitor& visitor) {
            // Gives the program two seconds to show its window and the cameras. The pictures come
            // first, because they leave the program as it was, and the animations don't.
            visitor.wait(2000);
            takePictures(visitor, pictures);
            takeAnimations(visitor, animations);
        });
    });
}
