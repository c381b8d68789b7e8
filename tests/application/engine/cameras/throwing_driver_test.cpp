#include "tests/application/engine/operations_test.h"

using namespace Ostrel;
using namespace testing;

using ThrowingDriver = OperationsTest;

/// Drivers must not throw exceptions. If one of their functions does so anyway, only that call fails, and the
/// user sees the exception's text.
TEST_F(ThrowingDriver, DoesNotCrashTheProgram) {
    struct Case {
        std::string function;
        QString driver = "fake_camera";
        /// False if the driver can't be opened, and the camera remains without it.
        bool isOpened = true;
    };
    const Case cases[] = {
        {"qvGetFilterType", "fake_camera", false},
        {"sdOpen", "fake_camera", false},
        {"sdGetConfig"},
        {"sdSetConfig", "fake_camera", false},
        {"sdNotify"},
        {"sdGetPingPongInfo"},
        {"sdPrepareRecord"},
        {"sdPrepareRecordEx", "fake_frame_camera"},
        {"sdRecordFrame"},
        {"sdRecordFrameEx", "fake_frame_camera"},
        {"sdGetFlags"},
        {"sdEmbedDialog"},
        {"sdGeneralControl"},
        {"sdShowDialog"},
        {"sdEndRecord"},
        {"qvGetErrorString"},
        {"sdClose"},
    };
    CameraManager& cameras = *application->cameraManager();
    for (const auto& [function, driver, isOpened] : cases) {
        SCOPED_TRACE(function);
        const QString text = QString::fromStdString(function) + " throws.";
        FakeCamera& fake = fakeCamera(text.toStdString(), driver);
        // This function is called before there is a camera.
        FakeCamera& script = function == "qvGetFilterType" ? fakeCamera("", driver) : fake;
        fake.period = std::chrono::milliseconds(1);
        script.throwing = function;

        const CameraKey key = cameras.addCamera(fakeCameraSettings(text, driver));
        CameraHandle camera = cameras.camera(key);
        fake.arms = function != "qvGetErrorString";
        displays->show({key});
        fake.arms = true;
        // Show the camera again, because it would otherwise not be tried again until later.
        displays->show({});
        displays->show({key});
        EXPECT_EQ(operations->isAcquiring(key), isOpened);
        if (isOpened)
            displays->displays[key].waitForFrames(3);
        camera->driverFlag();
        camera->embedDialog(true);
        int argument = 0;
        camera->generalControl(1, {0, 0, 0, 0, 0, 0, 0, reinterpret_cast<std::intptr_t>(&argument)});
        camera->configureDriver();
        displays->show({});
        camera.reset();
        cameras.deleteCameras({key});

        EXPECT_EQ(script.throwing, "") << "The function wasn't called.";
        EXPECT_EQ(application.messages().filter(text).size(), 1);
    }
}
