#include "tests/supplementary/devicedrivers/genicam/usb3/camera_test.h"

using testing::Contains;
using testing::HasSubstr;

TEST_F(Usb3Test, DeliversEveryPicture) {
    ASSERT_TRUE(connect());
    ASSERT_TRUE(arm());
    for (int block = 0; block < 20; ++block)
        ASSERT_EQ(nextBlock(), block);
    manager->endRecord();
    EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::AcquisitionStart), 0);
}
