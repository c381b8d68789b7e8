/*
 * Loads the sample driver and makes its functions throw, one per case, to check how the error
 * reaches the host. The stored settings name the function that is to throw, and the thrown text is
 * that same name. Errors arrive either through the `noteMessage` callback, which collects them in
 * `messages`, or through `qvGetErrorString`. Every case opens its own camera, so that one error
 * can't affect the next case.
 */
#include "application/engine/hosting/driver_functions.h"
#include "common/system/text.h"
#include "tests/supplementary/devicedrivers/common/sample_camera/sample_config.h"

#include <gmock/gmock.h>

#include <QCoreApplication>

#include <array>
#include <functional>
#include <future>

using namespace testing;

namespace {

// Global, because `noteMessage` is passed as a plain function pointer and can't capture anything.
// Each case clears it first.
std::vector<std::string> messages;

int noteMessage(int code, DeviceDriver::HostHandle, int, int, int, std::int64_t, void*, void*, void* text,
                int) {
    // Requests with other codes are accepted and ignored, so that `messages` holds nothing but
    // texts meant for the user.
    if (code == DeviceDriver::ShowMessage)
        messages.push_back(Common::toUtf8(static_cast<const char16_t*>(text)));
    return 0;
}

TEST(DriverExceptions, AreReportedByEveryDriverFunction) {
    DriverFunctions driver;
    ASSERT_EQ(driver.load(QCoreApplication::applicationDirPath() + "/DeviceDrivers/sample_camera.so"), "");
    const auto info = std::make_unique<StreamingDeviceInfo>();
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> block;
    PingPongInfo pingPong;
    int index = 0;
    Common::FrameHandle frame;
    enum ReportedAs { AsMessage, AsErrorText };
    const struct {
        const char* function;
        ReportedAs reportedAs;
        // Returns whether the call worked, which no case may report. The entry for `sdSetConfig`
        // inverts its result, because that function is expected to return true despite the error.
        std::function<bool(void*)> succeeds;
    } cases[] = {
        {"sdOpen", AsMessage, [](void* camera) { return camera; }},
        {"sdGetConfig", AsMessage, [&](void* camera) { return driver.sdGetConfig(camera, block.data()); }},
        {"sdShowDialog", AsMessage,
         [&](void* camera) { return driver.sdShowDialog(camera, nullptr, info.get()); }},
        {"sdEmbedDialog", AsMessage, [&](void* camera) { return driver.sdEmbedDialog(camera, 0); }},
        {"sdGetFlags", AsMessage, [&](void* camera) { return driver.sdGetFlags(camera); }},
        {"sdGetPingPongInfo", AsMessage,
         [&](void* camera) { return driver.sdGetPingPongInfo(camera, &pingPong); }},
        {"sdPrepareRecord", AsErrorText,
         [&](void* camera) { return driver.sdPrepareRecord(camera, nullptr, nullptr, 0, 0); }},
        {"sdPrepareRecordEx", AsErrorText,
         [&](void* camera) { return driver.sdPrepareRecordEx(camera, nullptr, 0, 0); }},
        // The error is reported only once, even if several frames fail.
        {"sdRecordFrame", AsMessage,
         [&](void* camera) {
             // The second call runs only if the first has failed. Both fail, yet the check below
             // accepts just one message.
             return driver.sdRecordFrame(camera, nullptr, &index, nullptr, nullptr, 0) ||
                    driver.sdRecordFrame(camera, nullptr, &index, nullptr, nullptr, 0);
         }},
        {"sdRecordFrameEx", AsMessage,
         [&](void* camera) { return driver.sdRecordFrameEx(camera, &frame, &index, 0); }},
        {"sdEndRecord", AsMessage, [&](void* camera) { return driver.sdEndRecord(camera); }},
        {"sdNotify", AsMessage,
         [&](void* camera) { return driver.sdNotify(camera, DeviceDriver::Stop, 0, 0, 0, 0, 0, 0, 0, 0); }},
        {"sdGeneralControl", AsMessage,
         [&](void* camera) { return driver.sdGeneralControl(camera, 1, 0, 0, 0, 0, 0, 0, 0, 0); }},
        // An error in the stored settings is reported once, and the camera is opened regardless.
        {"sdSetConfig", AsMessage, [&](void* camera) { return !driver.sdSetConfig(camera, block.data()); }},
        {"sdClose", AsMessage, [&](void* camera) { return driver.sdClose(camera); }},
    };
    const auto run = [&](const auto& each) {
        SCOPED_TRACE(each.function);
        messages.clear();
        SampleConfig config;
        // The name must fit into 28 characters with its terminator. The longest ones here, such as
        // "sdGetPingPongInfo", have 17.
        std::strcpy(config.throwing, each.function);
        std::memcpy(block.data(), &config, sizeof config);
        // The settings take effect during this call, so `sdOpen` itself can already throw. The
        // camera is then null.
        void* camera = driver.sdOpen(0, 0, info.get(), block.data(), nullptr, noteMessage, nullptr, u"",
                                     nullptr, nullptr, nullptr);
        EXPECT_FALSE(each.succeeds(camera));
        if (each.reportedAs == AsErrorText) {
            char16_t text[256];
            driver.qvGetErrorString(camera, text);
            EXPECT_EQ(Common::toUtf8(text), each.function);
            // An error that the host can ask for must not be shown as a message too, or the user
            // would see it twice.
            EXPECT_THAT(messages, IsEmpty());
        } else {
            EXPECT_THAT(messages, ElementsAre(each.function));
        }
        // There is nothing to close if opening failed. In the case of `sdClose`, the camera has
        // already been closed, and a second call would use a dead handle.
        if (camera && messages != std::vector<std::string>{"sdClose"})
            driver.sdClose(camera);
    };
    // Use another thread, where errors are logged. On the main thread, message boxes would open.
    std::async(std::launch::async, [&] { std::for_each(std::begin(cases), std::end(cases), run); }).get();
}

} // namespace
