#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <gmock/gmock.h>

/// Runs the tests in a separate network.
int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    const CameraNetwork network;
    return RUN_ALL_TESTS();
}
