/*
 * Prepares a private network and home folder before Qt's application object exists, then runs the
 * tests.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QTemporaryDir>

/// The tests have their own home folder and their own network.
int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    // Listing the tests needs none of the preparations below, so it also works where no network
    // can be created.
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    const CameraNetwork network;
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_DOCUMENTS_DIR"})
        qunsetenv(variable);
    const QApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
