/*
 * Tests camera functions against a simulated device whose registers are ordinary memory, so that a
 * test can look at the registers or make them reject accesses. Also covers the list of cameras in
 * use, which is shared by the whole process, and the alignment of frame buffers.
 */
#include "supplementary/devicedrivers/genicam/buffer_aligned.h"
#include "tests/supplementary/devicedrivers/genicam/stub_camera/stub_camera.h"

#include <gmock/gmock.h>

using namespace testing;

namespace {

class GenicamCameraTest : public Test {
protected:
    GenApi::INode* node(const char* name) const { return camera.nodeMap()->GetNode(name); }

    // Must be declared before `camera`, which is constructed from it.
    const std::shared_ptr<StubDevice> device = std::make_shared<StubDevice>();
    const StubCamera camera{device};
};

TEST_F(GenicamCameraTest, NeverOverwritesTheDefaultUserSet) {
    const GenApi::CCommandPtr save = node("UserSetSave");
    const GenApi::CEnumerationPtr selector = node("UserSetSelector");
    // Looks at the memory directly, so it shows whether the command really reached the device.
    const auto isSaved = [&] { return device->port->get<std::uint32_t>(StubDevice::UserSetSave) == 1; };
    EXPECT_FALSE(camera.executeCommand(save));
    EXPECT_FALSE(isSaved());
    // The same command is allowed as soon as another user set is selected.
    camera.setEnumerationIntValue(selector, 1);
    EXPECT_TRUE(camera.executeCommand(save));
    EXPECT_TRUE(isSaved());
}

TEST_F(GenicamCameraTest, ReportsWhyAFeatureCannotBeRead) {
    device->port->behavior = MemoryPort::Rejecting;
    EXPECT_THROW(camera.getIntegerValue(node("ExposureTime")), GenICam_3_1::RequestRejectedException);
    // The node is null here, which must give an exception of its own and not the port's.
    EXPECT_THROW(camera.getIntegerValue(node("Missing")), GenICam_3_1::AccessException);
    EXPECT_THROW(camera.width(), GenICam_3_1::RequestRejectedException);
    EXPECT_THROW(camera.pixelFormat(), GenICam_3_1::RequestRejectedException);
}

TEST(GenicamCameraManager, KeepsTheFirstRegistrationOfACamera) {
    GigeConfig first, second;
    GenicamCameraManager::registerCameraInUse("", &first);
    GenicamCameraManager::registerCameraInUse("gige", &first);
    // Must not replace `first`, as the next check shows.
    GenicamCameraManager::registerCameraInUse("gige", &second);
    GenicamCameraManager::registerCameraInUse("usb", nullptr);
    using Cameras = std::map<QString, GigeConfig*>;
    EXPECT_EQ(GenicamCameraManager::camerasInUse(false), (Cameras{{"gige", &first}, {"usb", nullptr}}));
    // With `true`, only cameras without a configuration are listed.
    EXPECT_EQ(GenicamCameraManager::camerasInUse(true), (Cameras{{"usb", nullptr}}));
    // The list outlives the test, and would otherwise keep pointers to the local configurations.
    GenicamCameraManager::unregisterCameraInUse("gige");
    GenicamCameraManager::unregisterCameraInUse("usb");
    EXPECT_FALSE(GenicamCameraManager::isCameraInUse("gige"));
}

TEST(BufferAligned, StartsAtAPageBoundary) {
    // Less than a page, exactly one page, and many pages plus a byte. Filling the buffer shows
    // that its whole size is usable after the alignment.
    for (const std::uint32_t size : {1u, 4096u, 3'000'001u}) {
        Common::BufferAligned buffer(size);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer.getData()) % 4096, 0u);
        std::fill_n(buffer.getData(), size, 1);
    }
}

} // namespace
