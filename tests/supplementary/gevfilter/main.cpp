#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <gmock/gmock.h>

/// In a network of its own.
int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    const CameraNetwork network;
    return RUN_ALL_TESTS();
}
