/*
 * Recording, stopping and reconnecting are tested through the exported functions, with a stub
 * camera on a stub network; the receiving thread is tested separately with a stream that fails.
 * The driver searches for a lost camera in the background, so tests unplug or alter the stub and
 * then wait for its search counter or for the host's callback. Pictures are told apart by their
 * first byte, which counts them from 0.
 */
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"
#include "tests/supplementary/devicedrivers/genicam/driver_test.h"
#include "tests/wait_for.h"

#include <chrono>
#include <future>
#include <stdexcept>

using namespace testing;
using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

class GenicamFramesTest : public DriverTest {};

TEST_F(GenicamFramesTest, FillsHostBuffersWithoutOverwritingTheOneInUse) {
    open(configFor("1"));
    std::array<std::vector<std::uint8_t>, 10> memory;
    std::array<void*, 10> buffers;
    for (std::size_t i = 0; i < memory.size(); ++i) {
        // 0xff marks a buffer as untouched. The test takes 30 pictures, numbered 0 to 29, so no
        // picture can be mistaken for it.
        memory[i].assign(info.frameSize, 0xff);
        buffers[i] = memory[i].data();
    }
    ASSERT_TRUE(sdPrepareRecord(driver, buffers.data(), nullptr, 0, 0)) << error();
    int picture = 0;
    const auto take = [&] {
        int index = -1;
        std::uint64_t time = 0;
        EXPECT_EQ(sdRecordFrame(driver, buffers.data(), &index, nullptr, &time, 0), 1);
        // Only eight of the ten buffers are used in turn: picture 7 is in buffer 7, and picture 8
        // is in buffer 0 again.
        EXPECT_EQ(index, picture % 8);
        EXPECT_EQ(memory[index][0], picture);
        EXPECT_NE(time, 0u);
        ++picture;
        return index;
    };
    for (int i = 0; i < 9; ++i)
        take();
    // This is picture 9 in buffer 1. The host keeps it until it asks for the next one, so its
    // content must be the same after the pause.
    const int held = take();
    // This is enough time for more pictures than there are buffers.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(memory[held][0], picture - 1);
    for (int i = 0; i < 20; ++i)
        take();
    // The last two buffers were never filled.
    EXPECT_EQ(memory[8][0], 0xff);
    EXPECT_EQ(memory[9][0], 0xff);
    stop();
    int index = -1;
    // The status is in the lowest byte of the result, so the other bits are masked out.
    EXPECT_EQ(sdRecordFrame(driver, buffers.data(), &index, nullptr, nullptr, 0) & 0xff,
              DeviceDriver::stopped);
    sdEndRecord(driver);
}

TEST_F(GenicamFramesTest, StopsWhileWaitingForAFrame) {
    stubNetwork.devices["1"]->isSending = false;
    open(configFor("1"));
    ASSERT_TRUE(arm()) << error();
    // The launch policy is necessary: a deferred call would start only in get(), and stop() would
    // come before the wait.
    auto waiting = std::async(std::launch::async, [&] { return nextFrame(); });
    EXPECT_EQ(waiting.wait_for(300ms), std::future_status::timeout);
    const auto begin = Clock::now();
    stop();
    // Stopping yields an empty frame instead of an error or an endless wait.
    EXPECT_FALSE(waiting.get());
    EXPECT_LT(Clock::now() - begin, 1s);
    EXPECT_EQ(sdEndRecord(driver), 1);
}

TEST_F(GenicamFramesTest, ResumesWhenTheCableIsReconnected) {
    GenicamConfigBlock stored = configFor("1");
    stored.startupUserSet = 1;
    open(stored);
    ASSERT_TRUE(arm()) << error();
    ASSERT_TRUE(nextFrame());
    int changes = 0;
    // The program restarts the camera in the same way.
    onChange = [&](bool renewsWidget) {
        EXPECT_TRUE(renewsWidget);
        ++changes;
        // The old recording has to end before the driver is armed again. Both happen within the
        // driver's report, which must allow such calls.
        sdEndRecord(driver);
        EXPECT_TRUE(arm()) << error();
    };
    StubDevice& device = *stubNetwork.devices["1"];
    device.plugOut();
    // The register is cleared so that a 1 in it later proves that the user set was loaded after
    // the return.
    device.port->set<std::uint32_t>(StubDevice::UserSetLoad, 0);
    emit StubManager::latest->sigCameraDisconnected();
    // The signal is sent twice on purpose; the user must see only one message.
    emit StubManager::latest->sigCameraDisconnected();
    ASSERT_TRUE(waitFor([] { return stubNetwork.searches >= 3; }));
    EXPECT_EQ(changes, 0);
    EXPECT_THAT(messages, ElementsAre(StartsWith("Left: The camera doesn't answer any more.")));

    device.plugIn();
    ASSERT_TRUE(waitFor([&] { return changes > 0; }));
    EXPECT_TRUE(nextFrame());
    EXPECT_EQ(device.port->get<std::uint32_t>(StubDevice::UserSetLoad), 1u);
    EXPECT_THAT(messages, ElementsAre(_, "Left: The camera is back."));
    const int searches = stubNetwork.searches;
    // The wait is long enough for an ongoing search to raise the counter. It must stay the same
    // once the camera is back.
    QTest::qWait(2500);
    EXPECT_EQ(stubNetwork.searches, searches) << "it is there";
    EXPECT_EQ(changes, 1);
}

struct Return {
    const char* name;
    /// If true, the camera first replies to all requests with an error.
    bool isConfused;
    // This becomes the timestamp of the camera when it returns. After 1 h it must have been
    // running all the time, whereas 1 ms means that it has just started and lost its settings.
    std::chrono::nanoseconds uptime;
    // With -1, there is no user set to load, so the message warns about the start-up settings
    // instead.
    std::int64_t startupUserSet;
    // Expected
    bool isUserSetLoaded;
    const char* message;
};
const Return returns[] = {
    {"AfterAGlitch", true, 1h, 1, false, "Left: The camera is back."},
    {"WithoutPower", false, 1ms, 1, true, "Left: The camera is back."},
    {"WithItsOwnSettings", false, 1ms, -1, false,
     "Left: The camera is back. If it was switched off, it has its start-up settings again."},
};

class GenicamReconnectTest : public GenicamFramesTest, public WithParamInterface<Return> {};

TEST_P(GenicamReconnectTest, LoadsTheUserSetOnlyAfterAPowerLoss) {
    const Return& expected = GetParam();
    StubDevice& device = *stubNetwork.devices["1"];
    GenicamConfigBlock stored = configFor("1");
    stored.startupUserSet = expected.startupUserSet;
    open(stored);
    device.plugOut();
    emit StubManager::latest->sigCameraDisconnected();
    // Opening may have loaded the user set already. Only a load after the return shall count.
    device.port->set<std::uint32_t>(StubDevice::UserSetLoad, 0);
    device.port->set<std::int64_t>(StubDevice::Timestamp, expected.uptime.count());
    bool isBack = false;
    onChange = [&](bool) { isBack = true; };
    if (expected.isConfused) {
        device.port->behavior = MemoryPort::Rejecting;
        device.plugIn();
        const int searches = stubNetwork.searches;
        // Two more searches show that the driver keeps trying when it finds the camera but gets
        // only errors from it.
        ASSERT_TRUE(waitFor([&] { return stubNetwork.searches >= searches + 2; }));
        EXPECT_FALSE(isBack);
        device.port->behavior = MemoryPort::Normal;
    }
    device.plugIn();
    ASSERT_TRUE(waitFor([&] { return isBack; }));
    // The register holds 1 if user set 1 was loaded, and otherwise still the 0 from above, so it
    // can be compared with a bool.
    EXPECT_EQ(device.port->get<std::uint32_t>(StubDevice::UserSetLoad), expected.isUserSetLoaded);
    EXPECT_THAT(messages, ElementsAre(_, expected.message));
    EXPECT_TRUE(arm()) << error();
}

// The names become part of the test names, so they may contain only letters and digits and must be
// unique.
INSTANTIATE_TEST_SUITE_P(Of, GenicamReconnectTest, ValuesIn(returns),
                         [](const auto& given) { return std::string(given.param.name); });

TEST_F(GenicamFramesTest, ConnectsToACameraThatIsPluggedInLater) {
    StubDevice& device = *stubNetwork.devices["1"];
    device.plugOut();
    open(configFor("1"));
    // Without a camera or a stored format, the host is given a default width.
    EXPECT_EQ(info.width, 640u);
    EXPECT_FALSE(arm());
    // Requesting a frame nevertheless must not keep a processor busy.
    const auto begin = Clock::now();
    // The empty frame must come after a pause, because a host that asks again and again would
    // otherwise loop at full speed.
    EXPECT_FALSE(nextFrame());
    EXPECT_GT(Clock::now() - begin, 50ms);

    device.plugIn();
    // The width changes from 640 to 64 when the driver finds the camera and reports its format to
    // the host.
    ASSERT_TRUE(waitFor([&] { return info.width == 64; }));
    EXPECT_TRUE(arm()) << error();
    EXPECT_TRUE(nextFrame());
}

TEST_F(GenicamFramesTest, AdoptsAFrameSizeChangedOnTheCamera) {
    open(configFor("1"));
    stubNetwork.devices["1"]->port->set<std::uint32_t>(StubDevice::Width, 128);
    // The host still asks for 64 pixels, so this fails, but the same call reports the 128 pixels
    // to the host. The second attempt therefore uses the new size.
    EXPECT_FALSE(arm());
    EXPECT_THAT(error(), StartsWith("The camera has changed the size or the format of its pictures."));
    // The host already has the new size, so the user doesn't have to start a recording a second time.
    ASSERT_EQ(info.width, 128u);
    EXPECT_TRUE(arm()) << error();
    EXPECT_TRUE(nextFrame());
}

TEST_F(GenicamFramesTest, ClosesQuicklyWhileSearchingForAMissingCamera) {
    open(configFor("1"));
    ASSERT_TRUE(arm());
    stubNetwork.devices["1"]->plugOut();
    std::atomic<bool> isDone = false;
    auto running = std::async(std::launch::async, [&] {
        // The loop resembles a recording that goes on while the camera is missing.
        while (!isDone)
            nextFrame();
    });
    ASSERT_TRUE(waitFor([] { return stubNetwork.searches >= 2; }));
    // This must precede stop(); otherwise the loop could request another frame after the wait has
    // ended.
    isDone = true;
    stop();
    EXPECT_EQ(running.wait_for(1s), std::future_status::ready);
    const auto begin = Clock::now();
    close();
    EXPECT_LT(Clock::now() - begin, 1s);
}

// The receiving thread

class BrokenStream : public StubStream {
public:
    BrokenStream() : StubStream(std::make_shared<StubDevice>()) {}

    bool start() override {
        if (startProblem)
            throw std::runtime_error("port taken");
        return canStart;
    }
    // The exception is thrown in the receiving thread. If it left the thread, the whole program
    // would be terminated.
    bool processPackets() override { throw std::bad_alloc(); }
    bool stop() override {
        isStopped = true;
        return true;
    }
    void sendLogMessage(CameraServices::Severity severity, const QString& title, const QString&) override {
        EXPECT_EQ(severity, CameraServices::Error);
        loggedTitle = title.toStdString();
    }

    bool canStart = true;
    bool startProblem = false;
    // Atomic, as the receiving thread sets it while the test may read it.
    std::atomic<bool> isStopped = false;
    // This needs no lock, because the test reads it only after waiting for the thread.
    std::string loggedTitle;
};

TEST(GenicamGrabberThread, ReportsWhetherTheStreamStarted) {
    const auto stream = std::make_shared<BrokenStream>();
    stream->canStart = false;
    EXPECT_FALSE(GenicamGrabberThread(stream).begin());
    stream->startProblem = true;
    // An exception from start() must reach the caller of begin(). In neither case has the stream
    // started, so it must not be stopped either.
    EXPECT_THROW(GenicamGrabberThread(stream).begin(), std::runtime_error);
    EXPECT_FALSE(stream->isStopped);
}

TEST(GenicamGrabberThread, ReportsAnErrorAndStopsWhenReceivingFails) {
    const auto stream = std::make_shared<BrokenStream>();
    GenicamGrabberThread thread(stream);
    ASSERT_TRUE(thread.begin());
    // The thread ends by itself after the error. Only then are the title and the flag final.
    thread.wait();
    EXPECT_EQ(stream->loggedTitle, "Error reading image data. ");
    EXPECT_TRUE(stream->isStopped);
}

} // namespace
