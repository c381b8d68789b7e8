/*
 * Checks how cameras and groups are created, stored, restored, named and deleted. State travels
 * through the settings: one manager writes entries, a second one in the same test restores them,
 * and some tests read or overwrite the stored values directly in between. Drivers are fakes looked
 * up by camera name, so a test can change or inspect the same driver that the manager's camera
 * uses.
 */
#include "application/engine/cameras/camera_manager.h"

#include "tests/application/engine/cameras/live_camera.h"
#include "tests/application/engine/running_application.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/application/engine/test_person.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using namespace testing;

namespace {

// The application is declared before the manager, so it exists while the manager is built and
// outlives it. The fixture marks it as initialized before a test body runs.
class CameraManagerTest : public Test {
protected:
    CameraManagerTest() { application->setInitialized(); }

    // Takes keys relative to the group that store() writes to, so both address the same entries.
    static QVariant stored(const QString& key) { return storedSetting("Cameras_And_Groups/" + key); }
    static void store(const QString& key, const QVariant& value) {
        ConfigurationFile("Cameras_And_Groups").setValue(key, value);
    }

    RunningApplication application;
    CameraManager manager;
};

TEST_F(CameraManagerTest, StoresCamerasAndGroupsUntilTheyAreDeleted) {
    const CameraKey first = manager.addCamera(fakeCameraSettings("Cam 1"));
    EXPECT_EQ(stored("Local_Cameras/size"), 1);
    EXPECT_EQ(stored("Local_Cameras/1/Key").toULongLong(), first);
    EXPECT_THAT(stored("Local_Cameras/1/Settings").toString().toStdString(),
                StartsWith("22 serialization::archive 18 0 0 0 0\n\nQ2FtIDEA"));

    const CameraKey second = manager.addCamera(fakeCameraSettings("Cam 2"));
    const std::uint64_t group = manager.addCameraGroup("Both", {first, second});
    manager.addCameraGroup("One", {first});
    // Renamed after the groups were created. Groups refer to cameras by key, so membership has to
    // survive the new name.
    manager.camera(second)->setName("New name");
    manager.save(false);

    CameraManager next;
    next.restore();
    EXPECT_EQ(next.findCamera("New name"), second);
    EXPECT_EQ(next.camera(first)->name(), "Cam 1");
    EXPECT_THAT(next.cameraGroup(group)->cameraKeys(), ElementsAre(first, second));

    next.deleteCameras({first});
    // Group "One" held just the first camera and disappears with it, while "Both" still holds the
    // second.
    EXPECT_THAT(next.cameraGroups(), ElementsAre(Key(group)));
    next.deleteCameras({second});
    EXPECT_THAT(next.cameraGroups(), IsEmpty());
    // With no camera left, the size entry is removed as well, instead of being stored as 0.
    EXPECT_FALSE(stored("Local_Cameras/size").isValid());
    EXPECT_FALSE(stored("Local_Cameras/1/Key").isValid());
    EXPECT_THAT(application.messages(), IsEmpty());
}

TEST_F(CameraManagerTest, KeepsStoredCamerasThatCannotBeRead) {
    const CameraKey readable = manager.addCamera(fakeCameraSettings("Cam 1"));
    // Entry 1 is readable, entry 2 has settings that can't be parsed, and entry 3 repeats the key
    // of entry 1. One camera is restored from these three entries.
    store("Local_Cameras/size", 3);
    store("Local_Cameras/2/Key", 0xABCDull);
    store("Local_Cameras/2/Settings", "of a later version");
    store("Local_Cameras/3/Key", qulonglong(readable));
    store("Local_Cameras/3/Settings", stored("Local_Cameras/1/Settings"));
    store("Local_Camera_Groups", "garbage");

    CameraManager next;
    next.restore();
    EXPECT_EQ(next.cameraCount(false), 1);
    EXPECT_EQ(application.messages().value(0), "Failed to restore local camera (key: abcd)");
    EXPECT_THAT(application.messages().last().toStdString(),
                StartsWith("Failed to restore locally-stored camera groups. "));

    next.deleteCameras({readable});
    // Deleting a camera removes its own entry and moves the others up: two of three entries are
    // left, and abcd goes from position 2 to 1 with its text unchanged.
    EXPECT_EQ(stored("Local_Cameras/size"), 2);
    EXPECT_EQ(stored("Local_Cameras/1/Key"), 0xABCDull);
    EXPECT_EQ(stored("Local_Cameras/1/Settings"), "of a later version");
    EXPECT_EQ(stored("Local_Camera_Groups"), "garbage");
    // Deleting a camera left the unreadable group text alone. Changing the groups writes them anew
    // and replaces that text, even though the new group is gone again.
    next.removeCameraGroup(next.addCameraGroup("New", {}));
    EXPECT_NE(stored("Local_Camera_Groups"), "garbage");

    // The user can remove unreadable cameras. The other stored camera can be restored now: it was only
    // rejected because there already was a camera with its key.
    Questions::install(std::make_unique<TestPerson>());
    next.restore();
    next.save(false);
    // Uninstalled so that this person doesn't answer questions in later tests.
    Questions::install(nullptr);
    EXPECT_EQ(stored("Local_Cameras/size"), 1);
    EXPECT_EQ(stored("Local_Cameras/1/Key"), qulonglong(readable));
}

TEST_F(CameraManagerTest, KeepsCameraSettingsIfModulesAreMissing) {
    Camera::Settings settings = fakeCameraSettings("Cam 1");
    settings.CompressionFilterModule = "gone.dll";
    // A recognizable byte, to check after restoring that the settings outlive a filter that can't
    // be loaded.
    settings.CompressionFilterSettings[5] = 5;
    const CameraKey key = manager.addCamera(settings);
    ASSERT_NE(key, 0u);
    EXPECT_EQ(application.messages(),
              QStringList("Failed to load the compression filter of camera Cam 1. Module \"gone.dll\" cannot "
                          "be located.  It records without compression."));
    EXPECT_EQ(manager.camera(key)->compressionFilterName(), "No compression");
    EXPECT_FALSE(manager.camera(key)->description().compression);
    EXPECT_TRUE(manager.camera(key)->prepareAcquisition(true, false));
    manager.camera(key)->endAcquisition();

    settings.DriverModule = "lost.dll";
    const CameraKey driverless = manager.addCamera(settings);
    ASSERT_NE(driverless, 0u);
    EXPECT_EQ(application.messages().at(1),
              "Failed to load driver for camera: Module \"lost.dll\" cannot be located.  Correct the problem "
              "and relaunch Ostrel.");
    EXPECT_FALSE(manager.camera(driverless)->prepareAcquisition(false, false));
    EXPECT_EQ(manager.camera(driverless)->startError(),
              "Failed to load the driver: Module \"lost.dll\" cannot be "
              "located. Correct the problem and relaunch Ostrel.");

    CameraManager next;
    next.restore();
    EXPECT_EQ(next.camera(key)->settings().CompressionFilterSettings, settings.CompressionFilterSettings);
    EXPECT_EQ(next.camera(driverless)->driverModule(), "lost.dll");
}

TEST_F(CameraManagerTest, CreatesUniqueCameraAndGroupNames) {
    const CameraKey first = manager.addCamera(fakeCameraSettings("Cam"));
    const CameraKey second = manager.addCamera(fakeCameraSettings("Cam_2"));
    EXPECT_NE(first, second);
    // "Cam" and "Cam_2" are taken, so the next suffix is 3. Names are compared case-sensitively,
    // which leaves "cam" free.
    EXPECT_EQ(manager.uniqueCameraName("Cam"), "Cam_3");
    EXPECT_EQ(manager.uniqueCameraName("cam"), "cam");
    // A camera doesn't collide with its own name, so the same text is unique for the first camera
    // but not for the second.
    EXPECT_TRUE(manager.isCameraNameUnique(manager.camera(first), "Cam"));
    EXPECT_FALSE(manager.isCameraNameUnique(manager.camera(second), "Cam"));

    manager.addCameraGroup("Camera Group 1", {first});
    manager.addCameraGroup("Camera Group 3", {first});
    EXPECT_EQ(manager.newCameraGroupName(), "Camera Group 2");
}

/// Drivers use these numbers to choose a port.
TEST_F(CameraManagerTest, AssignsTheLowestFreeCameraNumber) {
    // Asks through the host callback, as a driver would. The index starts at -1, so a callback
    // that doesn't set it can't be mistaken for number 0.
    const auto number = [](const char* name) {
        char16_t cameraName[256];
        int index = -1;
        const FakeCamera& driver = fakeCamera(name);
        driver.callback(DeviceDriver::CameraName, driver.host, 0, 0, 0, 0, cameraName, &index, nullptr, 0);
        return index;
    };
    manager.addCamera(fakeCameraSettings("A"));
    const CameraKey second = manager.addCamera(fakeCameraSettings("B"));
    manager.addCamera(fakeCameraSettings("C"));
    EXPECT_THAT((std::array{number("A"), number("B"), number("C")}), ElementsAre(0, 1, 2));
    manager.deleteCameras({second});
    manager.addCamera(fakeCameraSettings("D"));
    // Deleting "B" freed number 1, and "D" takes it rather than continuing with 3.
    EXPECT_EQ(number("D"), 1);
}

TEST_F(CameraManagerTest, ThrowsForInvalidCameraAndGroupKeys) {
    EXPECT_EQ(raisedText([&] { manager.camera(0xAB); }), "Invalid camera (key:ab)");
    EXPECT_EQ(raisedText([&] { manager.reviewCamera(0xAB); }), "Invalid camera (key:ab)");
    EXPECT_EQ(raisedText([&] { manager.cameraGroup(17); }), "Invalid camera group (Key:17)");
    const CameraKey key = manager.addCamera(fakeCameraSettings("Cam"));
    EXPECT_TRUE(manager.hasCamera(key));
    // The key exists but belongs to a live camera, so looking it up as a review camera fails.
    EXPECT_EQ(raisedText([&] { manager.reviewCamera(key); }).substr(0, 15), "Invalid camera ");
    fakeCamera("Cam").flags = 1;
    EXPECT_THAT(manager.liveCamerasWithDriverFlag(), ElementsAre(key));
    fakeCamera("Cam").flags = 0;
}

TEST_F(CameraManagerTest, DeletesACameraWhileItsDriverWaitsForAFrame) {
    FakeCamera& driver = fakeCamera("removed");
    const CameraKey key = manager.addCamera(fakeCameraSettings("removed"));
    ASSERT_TRUE(manager.camera(key)->prepareAcquisition(false, false));
    auto acquire = std::make_unique<Acquire>(manager.camera(key));
    FrameNotes notes;
    acquire->addFrameListener(&notes);
    driver.waitUntilFetching();
    manager.deleteCameras({key});
    EXPECT_FALSE(manager.hasCamera(key));
    // The acquisition still refers to the camera that the manager has dropped. Ending it has to
    // stop the recording before the driver is closed. The reset also comes while the listener is
    // alive: notes is declared later and would be destroyed first.
    acquire.reset();
    EXPECT_THAT(std::vector(driver.calls.end() - 2, driver.calls.end()),
                ElementsAre("sdEndRecord", "sdClose"));
}

} // namespace
