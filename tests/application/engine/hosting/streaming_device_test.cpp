/*
 * Opens devices on fake driver modules and checks what passes between them: configurations,
 * formats, frames, errors and the order of the driver's functions. A test first prepares a fake
 * camera under an identifier, then opens a device with the same identifier, and finally compares
 * the results and the calls the fake has noted. Streaming follows a fixed order: `prepareRecord`,
 * then `recordFrame` as often as needed, then `endRecord`. Some tests call `recordFrame` on a
 * second thread, because it waits in the driver while the stream is stopped or reconfigured. The
 * last tests feed a frame rate meter with artificial times.
 */
#include "application/engine/hosting/streaming_device.h"

#include "application/engine/questions.h"
#include "common/system/system.h"
#include "tests/application/engine/hosting/fake_camera_services.h"
#include "tests/modules/fake_modules.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <cstring>
#include <future>

using namespace testing;
using namespace std::chrono_literals;
using Common::VideoDataType;
using Common::VideoFormat;
using DeviceHandle = std::unique_ptr<StreamingDevice>;

namespace {

// Opens a device without a saved configuration or info. With the default key 0 it belongs to no
// camera, so changes of its configuration don't restart one. A module that can't be opened raises
// an exception instead of returning null.
DeviceHandle open(const std::string& identifier, const QString& module = "fake_camera",
                  Ostrel::CameraKey key = 0) {
    return std::make_unique<StreamingDevice>("Camera", module + ".dll", nullptr, 0,
                                             QString::fromStdString(identifier), nullptr, false, nullptr,
                                             key);
}

/// Returns the first word of the frame's image.
std::uint32_t value(const Common::FrameHandle& frame) {
    std::uint32_t word;
    // Copies the bytes, because the image data needn't be aligned for a 32-bit word.
    std::memcpy(&word, frame->getBuffer()->getData(), sizeof word);
    return word;
}

std::string raisedByOpening(const QString& module, const std::string& identifier = "refused") {
    return raisedText([&] { open(identifier, module); });
}

TEST(StreamingDevice, PassesTheSavedConfigurationToTheDriver) {
    FakeCamera& fake = fakeCamera("saved");
    fake.config[0] = 99;
    StreamingDeviceInfo saved{};
    saved.size = 1;
    saved.width = 5;
    // Three different values tell the configurations apart: the driver starts with 99, the host's
    // saved copy holds 42, and the separately stored configuration begins with 7.
    std::fill(std::begin(saved.hostConfigCopy), std::end(saved.hostConfigCopy), 42);
    // Copies the 7 characters without a terminator. The name still ends there, because `saved` was
    // initialized with zeros.
    std::copy_n(u"old.dll", 7, saved.compressionModule);
    std::copy_n(u"new.dll", 7, fake.info.compressionModule);
    const std::array<std::uint8_t, StreamingDeviceInfo::configSize> configuration{7};

    // Starts with the opposite of the expected value, to show that the constructor writes it.
    bool created = true;
    const StreamingDevice device("Camera", "fake_camera.dll", &created, 3, "saved", configuration.data(),
                                 false, &saved, 0);
    // The driver's configuration is read before the stored one is set. That is why the info's copy
    // begins with 99 below, although the driver has 7 at the end.
    EXPECT_THAT(fake.calls, ElementsAre("sdOpen", "sdGetConfig", "sdGetConfig", "sdSetConfig"));
    EXPECT_FALSE(created);
    const auto* given = reinterpret_cast<const std::uint8_t*>(&fake.openedWith);
    EXPECT_THAT(std::vector(given, given + 4), ElementsAre(0x00, 0xB0, 0x00, 0x00));
    EXPECT_THAT(std::vector(given + 4, given + sizeof fake.openedWith), Each(0));
    // The saved copy of the host is passed while opening, whereas the separate configuration
    // follows later through `sdSetConfig`.
    EXPECT_EQ(fake.openedWithConfig, std::vector<std::uint8_t>(4096, 42));
    EXPECT_EQ(fake.config[0], 7);

    // The info contains the driver's format, the host's copy of the configuration, and the stored values of
    // the other fields.
    const StreamingDeviceInfo info = device.info();
    EXPECT_EQ(info.size, StreamingDeviceInfo::blockSize);
    EXPECT_EQ(info.width, 64u);
    EXPECT_EQ(info.hostConfigCopy[0], 99);
    EXPECT_EQ(info.hostConfigValid, 1u);
    // The stored name wins over the driver's "new.dll", while the width comes from the driver: 64
    // instead of the stored 5.
    EXPECT_EQ(device.compressionFilterName(), "old.dll");
    EXPECT_TRUE(device.dataType()->equals(VideoDataType::create(8, 64, 64, 48, VideoFormat::Monochrome)));
    EXPECT_EQ(device.config()->getData()[0], 7);
}

TEST(StreamingDevice, UsesTheDriversDefaultFiltersForANewCamera) {
    FakeCamera& fake = fakeCamera("new");
    fake.createsDevice = true;
    std::copy_n(u"codec.dll", 9, fake.info.compressionModule);
    std::strcpy(fake.info.conversionFilters, "first,,second filter");
    bool created = false;
    const StreamingDevice device("Camera", "FAKE_camera", &created, 0, "new", nullptr, true, nullptr, 0);
    // No configuration was stored, so `sdSetConfig` isn't called.
    EXPECT_THAT(fake.calls, ElementsAre("sdOpen new", "sdGetConfig", "sdGetConfig"));
    EXPECT_TRUE(created);
    EXPECT_TRUE(fake.openedWithConfig.empty());
    EXPECT_EQ(device.compressionFilterName(), "codec.dll");
    // The empty entry between the two commas is kept, so the positions of the filters don't shift.
    EXPECT_EQ(device.defaultConversionFilters(), QStringList({"first", "", "second filter"}));
    // The list of filters is used only if the extension tag is set. Without it, the same text is
    // ignored.
    fake.info.extensionTag = 0;
    EXPECT_EQ(open("new")->defaultConversionFilters(), QStringList());
}

TEST(StreamingDevice, ReportsWhyItsModuleCannotBeOpened) {
    fakeCamera("refused").opens = false;
    // The expected message for "fake_camera" ends after "initialize.", so this text must not
    // appear: there is no device to ask for its error.
    fakeCamera("refused").error = u"never asked for without a device";
    const std::pair<const char*, const char*> cases[] = {
        {"missing", "Module \"missing.dll\" cannot be located. "},
        {"../fake_camera", "Module \"../fake_camera.dll\" cannot be located. "},
        {"untyped_driver", "Module \"untyped_driver.dll\" failed to initialize."
                           "qvGetFilterLabel or qvGetFilterType not exported"},
        {"mistyped_driver",
         "Module \"mistyped_driver.dll\" failed to initialize.Filter type is not: \"STREAMING_DEVICE\""},
        {"unopenable_driver",
         "Module \"unopenable_driver.dll\" failed to initialize.sdOpen is not implemented!"},
        {"fake_camera", "Module \"fake_camera.dll\" failed to initialize."},
    };
    for (const auto& [module, text] : cases)
        EXPECT_EQ(raisedByOpening(module), text);

    // This file must be in the real driver folder, where modules are searched. It is removed at
    // the end so that it doesn't remain there for other tests.
    const QString path = QCoreApplication::applicationDirPath() + "/DeviceDrivers/no_library.so";
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("I am a text");
    file.close();
    // The text after the line break comes from the system's loader, so it isn't compared.
    EXPECT_THAT(raisedByOpening("no_library"),
                StartsWith("Module \"" + path.toStdString() + "\" failed to load!\n"));
    file.remove();
}

TEST(StreamingDevice, WorksWithADriverWithoutOptionalFunctions) {
    // Each missing function has a neutral result instead of a crash: null, false, 0 or an empty
    // text. Recording can still be prepared, but yields no frame.
    const DeviceHandle device = open("any", "bare_driver");
    EXPECT_FALSE(device->config());
    EXPECT_FALSE(device->hasFlag());
    EXPECT_FALSE(device->showDialog());
    EXPECT_FALSE(device->embedDialog(true));
    EXPECT_EQ(device->notify(DeviceDriver::Stop), 0);
    EXPECT_EQ(device->generalControl(1, {}), 0);
    EXPECT_EQ(device->errorString(), "");
    EXPECT_TRUE(device->prepareRecord(true));
    EXPECT_FALSE(device->recordFrame(true));
    EXPECT_EQ(device->endRecord(), 1);
}

TEST(StreamingDevice, ForwardsRequestsToItsDriver) {
    FakeCamera& fake = fakeCamera("questions");
    // All bits except the lowest are set, so the device must test that single bit. The driver is
    // asked again each time, as the change to 1 takes effect without reopening.
    fake.flags = 0xFE;
    fake.error = u"driver's own";
    const DeviceHandle device = open("questions");
    EXPECT_FALSE(device->hasFlag());
    fake.flags = 1;
    EXPECT_TRUE(device->hasFlag());
    EXPECT_EQ(device->errorString(), "driver's own");
    EXPECT_EQ(device->notify(14, {0, 5, 1, 4}), 5);
    // The address travels as an integer in the eighth parameter. The answer 111 is the code 11
    // plus the 100 stored there.
    int fromDriver = 100;
    EXPECT_EQ(device->generalControl(11, {0, 0, 0, 0, 0, 0, 0, reinterpret_cast<std::intptr_t>(&fromDriver)}),
              111);
}

TEST(StreamingDevice, NumbersFramesFromZeroWhenRecordingStarts) {
    for (const char* module : {"fake_camera", "fake_frame_camera"}) {
        FakeCamera& fake = fakeCamera("numbers", module);
        // The second response contains no frame but still uses up number 1, so the third one gets
        // number 2. The fourth frame has number 3, and the change from previewing to recording
        // starts again from 0.
        fake.responses = {{1, 10}, {0}, {1, 12, 1234}, {1, 13}, {1, 14}, {1, 15}};
        const DeviceHandle device = open("numbers", module);
        EXPECT_EQ(device->isFrameProducer(), module == std::string("fake_frame_camera"));
        ASSERT_TRUE(device->prepareRecord(true));

        const auto before = Common::Timestamp::now();
        const auto first = device->recordFrame(true);
        EXPECT_FALSE(device->recordFrame(true));
        const auto third = device->recordFrame(true);
        const auto fourth = device->recordFrame(true);
        const auto recorded = device->recordFrame(false);
        const auto recordedNext = device->recordFrame(false);

        const Common::FrameHandle frames[] = {first, third, fourth, recorded, recordedNext};
        const std::uint64_t numbers[] = {0, 2, 3, 0, 1};
        const std::uint32_t values[] = {10, 12, 13, 14, 15};
        for (int i = 0; i < 5; ++i) {
            ASSERT_TRUE(frames[i]) << module << ' ' << i;
            EXPECT_EQ(frames[i]->getFrameNumber(), numbers[i]);
            EXPECT_EQ(value(frames[i]), values[i]);
            EXPECT_EQ(frames[i]->getBuffer()->getSize(), 64u * 48);
        }
        // The first response has no time of its own, so the frame gets the current time. The third
        // one brings 1234, which is kept unchanged.
        EXPECT_GE(first->getTimestamp(), before);
        EXPECT_EQ(third->getTimestamp().ticks(), 1234);
        EXPECT_EQ(device->endRecord(), 7);
        EXPECT_FALSE(device->recordFrame(true));
    }
}

TEST(StreamingDevice, ReturnsNoFrameForAnInvalidBufferOrResult) {
    FakeCamera& fake = fakeCamera("indexes");
    for (const bool driverAllocates : {false, true}) {
        fake.pingPong.driverAllocates = driverAllocates;
        using Response = FakeCamera::Response;
        // The last value of a response is the buffer's index. Indexes 0 and 1 are valid, -1 and 2
        // are outside the two buffers. The other three have a valid index but a result different
        // from 1, and must not count as a frame even if some of their bits are set.
        fake.responses = {Response{1, 1, 0, 0ms, 0},    Response{1, 2, 0, 0ms, 1},
                          Response{1, 3, 0, 0ms, -1},   Response{1, 4, 0, 0ms, 2},
                          Response{254, 5, 0, 0ms, 0},  Response{-1, 6, 0, 0ms, 0},
                          Response{0x1FE, 7, 0, 0ms, 0}};
        const DeviceHandle device = open("indexes");
        ASSERT_TRUE(device->prepareRecord(false));
        EXPECT_EQ(value(device->recordFrame(false)), 1u);
        EXPECT_EQ(value(device->recordFrame(false)), 2u);
        for (int i = 0; i < 5; ++i)
            EXPECT_FALSE(device->recordFrame(false)) << i;
    }
}

TEST(StreamingDevice, ReportsWhyStreamingCannotStart) {
    FakeCamera& fake = fakeCamera("unprepared");
    const std::string unable = "Unable to start streaming: ";
    // Applies one change to the fake driver, tries to stream, and returns the device's error. The
    // driver is restored before returning, so the cases don't affect each other. After the failed
    // start, fetching yields no frame and ending returns 1.
    const auto errorAfter = [&](auto change) {
        const StreamingDeviceInfo info = fake.info;
        const PingPongInfo pingPong = fake.pingPong;
        change();
        const DeviceHandle device = open("unprepared");
        EXPECT_FALSE(device->prepareRecord(true));
        EXPECT_FALSE(device->recordFrame(true));
        EXPECT_EQ(device->endRecord(), 1);
        fake.info = info;
        fake.pingPong = pingPong;
        fake.arms = true;
        return device->errorString().toStdString();
    };
    EXPECT_EQ(errorAfter([&] { fake.info.dataKind = 0; }),
              "Unable to start streaming because the camera is not connected.");
    // An image needs 64 * 48 = 3072 bytes, so a frame of 3071 is one byte too small.
    EXPECT_EQ(errorAfter([&] { fake.info.frameSize -= 1; }),
              unable + "The driver's frames of 3071 bytes are smaller than their images of 3072 bytes.");
    EXPECT_EQ(errorAfter([&] {
                  // The size is 4026531840 bytes, which exceeds a signed 32-bit number, and the
                  // total for 100000 buffers exceeds an unsigned one. Both must be computed
                  // without overflow.
                  fake.info.frameSize = 0xF0000000;
                  fake.pingPong.bufferCount = 100'000;
              }),
              unable + "No memory for 100000 record buffers of 4026531840 bytes.");
    fake.error = std::u16string(300, u'x');
    // The whole text is limited to 255 characters. The beginning has 27, which leaves 228 of the
    // driver's 300.
    EXPECT_EQ(errorAfter([&] { fake.arms = false; }), unable + std::string(255 - unable.size(), 'x'));
}

/// The device is armed, stopped or destroyed while `recordFrame` is waiting in the driver.
TEST(StreamingDevice, InterruptsTheWaitForAFrameBeforeEndingTheStream) {
    for (const char* module : {"fake_camera", "fake_frame_camera"}) {
        FakeCamera& fake = fakeCamera("running", module);
        DeviceHandle device = open("running", module);
        // Arming an already armed device must end the running stream first, just like an explicit
        // end.
        const std::pair<const char*, std::function<void()>> cases[] = {
            {"sdEndRecord", [&] { EXPECT_TRUE(device->prepareRecord(false)); }},
            {"sdEndRecord", [&] { device->endRecord(); }},
        };
        for (const auto& [expected, end] : cases) {
            ASSERT_TRUE(device->prepareRecord(true));
            fake.calls.clear();
            auto waiting = std::async(std::launch::async, [&] { return device->recordFrame(true); });
            // Without this wait, the stream might end before the other thread has entered the
            // driver, and nothing would need to be interrupted.
            fake.waitUntilFetching();
            end();
            EXPECT_FALSE(waiting.get());
            ASSERT_GE(fake.calls.size(), 2u);
            // The driver must be notified before `sdEndRecord`, so that the waiting call returns
            // first.
            EXPECT_EQ(fake.calls[0], "sdNotify 12");
            EXPECT_THAT(fake.calls, Contains(expected));
        }

        ASSERT_TRUE(device->prepareRecord(true));
        fake.calls.clear();
        device.reset();
        // Nobody is waiting for a frame here, so the stream is ended and closed without a
        // notification.
        EXPECT_THAT(fake.calls, ElementsAre("sdEndRecord", "sdClose"));
    }
}

TEST(StreamingDevice, KeepsTheFormatOfARunningStreamIfTheDriverChangesIt) {
    FakeCamera& fake = fakeCamera("changing");
    fake.period = 100us;
    const DeviceHandle device = open("changing");
    ASSERT_TRUE(device->prepareRecord(true));
    std::atomic<bool> isDone = false;
    auto frames = std::async(std::launch::async, [&] {
        int count = 0;
        // Continues until at least one frame has arrived, even if the main thread finishes its
        // changes earlier.
        while (!isDone || count == 0)
            if (const auto frame = device->recordFrame(true)) {
                EXPECT_EQ(frame->getBuffer()->getSize(), 64u * 48);
                ++count;
            }
        return count;
    });
    StreamingDeviceInfo larger{};
    // An image of this format has 307200 bytes, 100 times as many as the buffers of the running
    // stream. Frames must keep the size of 3072 with which the stream was prepared, while
    // `dataType` already returns the new format.
    const auto type = VideoDataType::create(8, 640, 640, 480, VideoFormat::Monochrome);
    fillDeviceInfo(type, &larger, nullptr, {}, nullptr, nullptr, true);
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(fake.callback(DeviceDriver::ConfigurationChanged, fake.host, 1, 0, 0, 0, fake.config.data(),
                                &larger, nullptr, 0),
                  1);
        EXPECT_TRUE(device->dataType()->equals(type));
    }
    // Must be set before `get`, or the loop in the other thread would never end.
    isDone = true;
    EXPECT_GT(frames.get(), 0);
}

TEST(StreamingDevice, AppliesDialogChangesAndRestartsTheCamera) {
    FakeCameraServices& services = FakeCameraServices::installNew();
    FakeCamera& fake = fakeCamera("dialog");
    const DeviceHandle device = open("dialog", "fake_camera", 17);
    const StreamingDeviceInfo before = device->info();

    // Keeps the valid info, because the next lines simulate a camera that is no longer connected.
    // The dialog's result must then be discarded completely, including the changed width.
    const StreamingDeviceInfo shown = fake.info;
    fake.info.dataKind = 0;
    fake.info.width = 3;
    EXPECT_FALSE(device->showDialog());
    EXPECT_EQ(
        std::memcmp(&before, std::make_unique<StreamingDeviceInfo>(device->info()).get(), sizeof before), 0);

    fake.info = shown;
    fake.setFormat(VideoDataType::create(24, 10, 30, 4, VideoFormat::Bgr24));
    // The driver reports a wrong size, which the device replaces with the size of its own block.
    fake.info.size = 0;
    fake.config[5] = 55;
    EXPECT_TRUE(device->showDialog());
    EXPECT_THAT(services.calls, ElementsAre("update 17", "hold 17", "release 17"));
    EXPECT_EQ(getVideoFormat(device->dataType()), VideoFormat::Bgr24);
    EXPECT_EQ(device->info().size, StreamingDeviceInfo::blockSize);
    EXPECT_EQ(device->info().hostConfigCopy[5], 55);
    EXPECT_EQ(device->info().hostConfigValid, 1u);
    Ostrel::CameraServices::install(nullptr);
}

TEST(FrameRateMeter, MeasuresTheRateOfTheLastSeconds) {
    FrameRateMeter meter;
    double now = 1e9;
    // Counts frames at a steady rate and moves the time forward, in milliseconds. At 100 frames
    // per second, each frame adds 10.
    const auto run = [&](double seconds, double rate) {
        for (const double end = now + seconds * 1000; now < end;)
            meter.count(now += 1000 / rate);
    };
    // The second pass shows that `start` discards the previous measurement.
    for (int arming = 0; arming < 2; ++arming) {
        meter.start(now);
        // A rate is available after 2.9 seconds, but is regarded as valid only later: here after
        // 3.6.
        run(2.9, 100);
        EXPECT_FALSE(meter.isValid());
        EXPECT_NEAR(meter.framesPerSecond(now), 100, 1);
        run(0.7, 100);
        EXPECT_TRUE(meter.isValid());
        // The measurement is also correct if the previous one ended in the middle of a window.
        run(1, 100);
        EXPECT_NEAR(meter.framesPerSecond(now), 100, 1);
        meter.stop();
        EXPECT_FALSE(meter.isValid());
    }
    // Counting continues after the stop, and the old rate of 100 must have left the result by now.
    run(6.6, 20);
    EXPECT_NEAR(meter.framesPerSecond(now), 20, 1);
}

TEST(FrameRateMeter, DetectsWhenFramesStopArriving) {
    struct Case {
        double rate, timeout;
    };
    // Both timeouts agree with three frame intervals, but at least 3 seconds: 200 frames per
    // second have an interval of 5 ms and get 3000, while 0.5 have 2000 ms and get 6000.
    for (const Case& c : {Case{200, 3000}, {0.5, 6000}}) {
        FrameRateMeter meter;
        double now = 1e9;
        meter.start(now);
        meter.beginRequest(now);
        for (int i = 0; i < 10 * c.rate; ++i)
            meter.count(now += 1000 / c.rate);
        // Just before the timeout the rate is still reported, and just after it the rate is 0.
        EXPECT_NEAR(meter.framesPerSecond(now + 0.95 * c.timeout), c.rate, c.rate / 10);
        EXPECT_EQ(meter.framesPerSecond(now + 1.05 * c.timeout), 0);
        // A camera that has just started, or that delivers frames again, isn't considered unresponsive
        // immediately.
        now += 2 * c.timeout;
        meter.count(now);
        EXPECT_GT(meter.framesPerSecond(now), 0);
        meter.start(now += 2 * c.timeout);
        EXPECT_FALSE(meter.isFrameOverdue(now + 2900));
        // No frames are requested for a while.
        meter.count(now += 2000);
        const double rate = meter.framesPerSecond(now);
        EXPECT_GT(rate, 0);
        meter.endRequest(now);
        meter.stop();
        // No frame is requested now, so even 1000 seconds without one don't lower the rate.
        EXPECT_EQ(meter.framesPerSecond(now += 1e6), rate);
        // The waiting time begins again with the request. Otherwise, the long pause would count as
        // a missing frame.
        meter.beginRequest(now);
        EXPECT_FALSE(meter.isFrameOverdue(now + 2900));
        EXPECT_TRUE(meter.isFrameOverdue(now + 1e6));
    }
}

} // namespace
