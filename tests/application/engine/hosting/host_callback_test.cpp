/*
 * Calls the host callback with the numeric request codes a driver would use, and checks the
 * answers, the output buffers and the effects on the device. A fixture opens a device on a fake
 * camera, whose host handle then leads each request back to that device. Requests that concern a
 * camera also reach the fake camera services, which note the calls in order, so the tests can
 * compare whole sequences. The services must be installed before a request needs them, and are
 * removed after each test.
 */
#include "application/engine/application.h"
#include "application/engine/hosting/streaming_device.h"
#include "tests/application/engine/hosting/fake_camera_services.h"
#include "tests/modules/fake_modules.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <boost/make_shared.hpp>

#include <set>

using namespace testing;
using DeviceDriver::HostHandle;

namespace {

/// Calls the host like a driver. The arguments that no request uses are 0.
int ask(int code, HostHandle host, int value, std::int64_t flag, const void* p1 = nullptr,
        const void* p2 = nullptr, const void* p3 = nullptr) {
    return StreamingDevice::hostCallback(code, host, value, 0, 0, flag, const_cast<void*>(p1),
                                         const_cast<void*>(p2), const_cast<void*>(p3), 0);
}

// Selects bits 59 to 62 of a handle, which hold its kind. A device's handle has kind 1 there, and
// other kinds don't lead to a device.
constexpr std::uint64_t kindMask = 0xFull << 59;

class HostCallback : public Test {
protected:
    // Runs before the members are destroyed, so the device is closed when no services are
    // installed. The reference `services` must not be used after this call.
    void TearDown() override { Ostrel::CameraServices::install(nullptr); }

    FakeCameraServices& services = FakeCameraServices::installNew();
    FakeCamera& fake = fakeCamera("callback");
    StreamingDevice device{"K\u00e4mera", "fake_camera", nullptr, 4, "callback", nullptr, false, nullptr, 17};
};

TEST_F(HostCallback, ConvertsBetweenHandlesAndDevices) {
    EXPECT_EQ(fake.host, StreamingDevice::makeHostHandle(&device));
    EXPECT_EQ(fake.host & kindMask, 1ull << 59);
    EXPECT_EQ(StreamingDevice::fromHostHandle(fake.host), &device);
    EXPECT_EQ(StreamingDevice::fromHostHandle(0), nullptr);
    EXPECT_EQ(StreamingDevice::fromHostHandle(fake.host | kindMask), nullptr);
    EXPECT_EQ(StreamingDevice::makeHostHandle(nullptr), 0u);
    // This address has bits 59 to 62 set, just where the kind is stored. The conversion back must
    // restore them, or it would yield a different pointer.
    const auto high = reinterpret_cast<StreamingDevice*>(0xFFFF'8000'0000'1000);
    EXPECT_EQ(StreamingDevice::fromHostHandle(StreamingDevice::makeHostHandle(high)), high);
}

TEST_F(HostCallback, ReturnsNameVersionTimeAndFolder) {
    char16_t text[260] = u"-";
    int number = 0;
    EXPECT_EQ(ask(3, 0, 0, 0, text, &number), 0);
    // A handle of kind 2 is refused although its other bits match the device, and the text buffer
    // keeps its "-".
    EXPECT_EQ(ask(3, (fake.host & ~kindMask) | 2ull << 59, 0, 0, text, &number), 0);
    EXPECT_EQ(text, std::u16string(u"-"));
    // The name of 300 characters is cut to 255 plus the terminator, so it fits into the driver's
    // buffer of 260.
    device.setCameraName(QString(300, 'n'));
    EXPECT_EQ(ask(3, fake.host, 0, 0, text), 1);
    EXPECT_EQ(text, std::u16string(255, u'n'));
    device.setCameraName("K\u00e4mera");
    EXPECT_EQ(ask(3, fake.host, 0, 0, text, &number), 1);
    EXPECT_EQ(text, std::u16string(u"K\u00e4mera"));
    EXPECT_EQ(number, 4);

    EXPECT_EQ(ask(4, 0, 0, 0), 0);
    EXPECT_EQ(ask(4, 0, 0, 0, &number), 1);
    EXPECT_EQ(number, 4);

    // Taken before the request, so the returned time can't be smaller.
    const std::uint64_t now = Common::Timestamp::now().ticks();
    std::uint64_t time = 0;
    EXPECT_EQ(ask(13, 0, 0, 0, &time), 1);
    EXPECT_GE(time, now);

    EXPECT_EQ(ask(22, 0, 0, 0), 0);
    EXPECT_EQ(ask(22, 0, 0, 0, text), 1);
    EXPECT_EQ(QString::fromUtf16(text), QCoreApplication::applicationDirPath());

    EXPECT_EQ(ask(93, 0, 0, 0), 1);
    services.hasMemory = false;
    EXPECT_EQ(ask(93, 0, 0, 0), 0);
}

TEST_F(HostCallback, IgnoresUnknownRequests) {
    // These codes are skipped by the loop, because the condition is already true before `ask`
    // would be called. Any other code must answer 0, even with a valid host and pointers.
    const std::set<int> known{3, 4, 13, 22, 52, 54, 93, 94};
    for (int code = 0; code < 100; ++code)
        EXPECT_TRUE(known.contains(code) || ask(code, fake.host, 1, 1, &code, &code, &code) == 0) << code;
    EXPECT_EQ(ask(94, 0, 0, 0), 1);
}

TEST_F(HostCallback, ShowsAndLogsMessages) {
    Ostrel::theApplication = boost::make_shared<Ostrel::Application>();
    std::vector<std::string> received;
    QObject::connect(Ostrel::theApplication.get(), &Ostrel::Application::sigMessageLogged,
                     [&](Ostrel::Application::Status status, const QString& text) {
                         received.push_back("shown " + std::to_string(int(status)) + ' ' +
                                            text.toStdString());
                     });
    const auto log = boost::make_shared<Common::Log>("");
    log->setListener([&](const Common::Log::Item& item) {
        received.push_back("logged " + std::to_string(item.level) + ' ' + item.message.c_str());
    });
    Common::Log::setInstance(log);
    // The title and the text are joined by a space if the title ends with a full stop, and
    // otherwise by a colon and a space, unless it already ends with a colon.
    EXPECT_EQ(ask(52, 0, 1, 0, nullptr, u"Invalid format.", u"It can't be used."), 1);
    EXPECT_EQ(ask(52, 0, 2, 0, u"source", u"a", u"b"), 1);
    // Level 7 is answered with 1, but is neither logged nor shown: the expected list goes from
    // level 2 directly to the camera's messages.
    EXPECT_EQ(ask(52, 0, 7, 0, nullptr, u"a", u"b"), 1);
    // The message must say which camera it is about.
    EXPECT_EQ(ask(52, fake.host, 1, 0, nullptr, u"Warning", u"b"), 1);
    // The title already contains the camera's name, so the name isn't put in front a second time.
    EXPECT_EQ(ask(52, fake.host, 1, 0, nullptr, u"K\u00e4mera:", u"b"), 1);
    EXPECT_EQ(ask(52, 0, 1, 0, nullptr, nullptr, u"b"), 0);
    EXPECT_EQ(ask(52, 0, 1, 0, nullptr, u"a"), 0);
    Common::Log::setInstance({});
    Ostrel::theApplication.reset();
    EXPECT_THAT(received,
                ElementsAre("logged 1 Invalid format. It can't be used.",
                            "shown 1 Invalid format. It can't be used.", "logged 2 a: b", "shown 2 a: b",
                            "logged 1 K\u00e4mera: Warning: b", "shown 1 K\u00e4mera: Warning: b",
                            "logged 1 K\u00e4mera: b", "shown 1 K\u00e4mera: b"));
}

TEST_F(HostCallback, AppliesAChangedConfiguration) {
    const std::vector<std::uint8_t> config(4096, 8);
    FakeCamera other;
    other.setFormat(Common::VideoDataType::create(24, 10, 30, 4, Common::VideoFormat::Rgb24));
    // A request without a host, without a configuration or with the value 0 is refused before
    // anything changes. The last byte of the copy, at 4095, is still 0 afterwards.
    EXPECT_EQ(ask(54, 0, 1, 0, config.data()), 0);
    EXPECT_EQ(ask(54, fake.host, 1, 0), 0);
    EXPECT_EQ(ask(54, fake.host, 0, 0, config.data()), 0);
    EXPECT_EQ(device.info().hostConfigCopy[4095], 0);
    EXPECT_THAT(services.calls, IsEmpty());

    // Without a new info, the device takes over the configuration but keeps its width of 64.
    // Acquisition is held during the change, and "release" is noted when the returned guard is
    // dropped.
    EXPECT_EQ(ask(54, fake.host, 1, 2, config.data()), 1);
    EXPECT_EQ(device.info().hostConfigCopy[4095], 8);
    EXPECT_EQ(getWidth(device.dataType()), 64u);
    EXPECT_THAT(services.calls, ElementsAre("update 17", "hold 17", "release 17"));

    services.calls.clear();
    EXPECT_EQ(ask(54, fake.host, 1, 1, config.data(), &other.info), 1);
    EXPECT_EQ(getWidth(device.dataType()), 10u);
    EXPECT_THAT(services.calls, ElementsAre("update 17", "recreate 17", "hold 17", "release 17"));

    // If the camera no longer exists, no exception may reach the driver.
    Ostrel::CameraServices::install(nullptr);
    EXPECT_EQ(ask(54, fake.host, 1, 1, config.data()), 0);
}

TEST_F(HostCallback, DoesNotRestartACameraWhileOpeningItsDevice) {
    FakeCamera& early = fakeCamera("early");
    const std::vector<std::uint8_t> config(4096, 8);
    int answer = 0;
    // Sends the request from within `sdOpen`, when the constructor of the device hasn't finished.
    // It is accepted, but must not touch camera 18.
    early.during = [&](const std::string& function) {
        if (function == "sdOpen")
            answer = ask(54, early.host, 1, 1, config.data(), &early.info);
    };
    const StreamingDevice opened("Early", "fake_camera", nullptr, 0, "early", nullptr, false, nullptr, 18);
    EXPECT_EQ(answer, 1);
    early.during = nullptr;
    // A device with key 0 belongs to no camera, so a change updates its copy of the configuration
    // without any call to the services.
    const StreamingDevice wizards("Wizard's", "fake_camera", nullptr, 0, "early", nullptr, false, nullptr, 0);
    EXPECT_EQ(ask(54, early.host, 1, 1, config.data()), 1);
    EXPECT_EQ(wizards.info().hostConfigCopy[0], 8);
    EXPECT_THAT(services.calls, IsEmpty());
}

} // namespace
