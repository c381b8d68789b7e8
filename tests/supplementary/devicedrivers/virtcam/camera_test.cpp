/*
 * Tests the virtual camera driver, which plays AVI files as if they came from a camera. Some tests
 * go through the program's host with open() and nextFrame(), others call the driver's functions
 * directly through Driver to control buffers and timing themselves. In both cases a camera is
 * opened with a configuration, prepared, asked for frames and finally stopped or closed. Most
 * clips are tiny files written by the test, with frames of 24 bytes, while foxClip() supplies a
 * real video.
 */
#include "application/engine/hosting/driver_functions.h"
#include "tests/clip_number.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/virtcam/virtual_camera_test.h"

#include <QApplication>
#include <QFileInfo>

#include <array>
#include <chrono>
#include <future>
#include <random>
#include <thread>

using namespace testing;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

/// A camera without a host, with buffers for frames of 24 bytes.
struct Driver {
    DriverFunctions functions;
    void* camera = nullptr;
    std::array<std::array<std::uint8_t, 24>, 2> frames;
    // These point into the object's own `frames`, so a Driver must not be copied or moved.
    std::array<void*, 2> buffers{&frames[0], &frames[1]};
    int bufferIndex = -1;

    // Needs an application object, because applicationDirPath() locates the driver. The size check
    // makes sure that the configuration's frames fit into the buffers above.
    explicit Driver(const CameraConfig& config) {
        functions.load(QCoreApplication::applicationDirPath() + "/DeviceDrivers/virtcam.so");
        const auto info = std::make_unique<StreamingDeviceInfo>();
        camera = functions.sdOpen(0, 0, info.get(), &config, nullptr, nullptr, nullptr, nullptr, nullptr,
                                  nullptr, nullptr);
        EXPECT_EQ(info->frameSize, 24u);
    }
    ~Driver() { functions.sdClose(camera); }

    void prepare() { functions.sdPrepareRecord(camera, buffers.data(), nullptr, 0, 0); }
    void stop() { functions.sdNotify(camera, DeviceDriver::Stop, 0, 0, 0, 0, 0, 0, 0, 0); }
    // Returns 1 for a new frame, whose buffer is then given by `bufferIndex`, 0 if there is none,
    // and DeviceDriver::stopped after stop().
    int recordFrame() {
        return functions.sdRecordFrame(camera, buffers.data(), &bufferIndex, nullptr, nullptr, 0);
    }
};

class VirtualCameraDriverTest : public VirtualCameraTest {
protected:
    // Each row has 4 pixels of 3 bytes, which is 12 bytes and needs no padding, so the two rows
    // make 24 bytes. At the default rate of a million pictures per second, frames are due
    // practically at once.
    static AviFile smallFile() {
        AviFile file;
        file.addPicture("abc");
        return file;
    }
    /// Creates a clip with one picture per hour.
    std::string slowClip() const {
        AviFile file = smallFile();
        file.rate = 1;
        file.scale = 3600;
        return write(file.bytes(), "slow.avi");
    }

private:
    // QCoreApplication keeps a reference to this number, so it has to be declared before the
    // application and live as long.
    int m_argc = 0;
    QCoreApplication m_application{m_argc, nullptr};
};

/// Runs in a separate process, because the driver never destroys the application object.
TEST_F(VirtualCameraTest, CreatesAnApplicationForHostsWithoutQt) {
    // Uses the base fixture, since VirtualCameraDriverTest would already provide an application
    // object. That is also why the path comes from /proc/self/exe here.
    AviFile file;
    file.addPicture("abc");
    const CameraConfig config = configFor(write(file.bytes()));
    const auto opens = [&] {
        DriverFunctions driver;
        driver.load(QFileInfo("/proc/self/exe").canonicalPath() + "/DeviceDrivers/virtcam.so");
        const auto info = std::make_unique<StreamingDeviceInfo>();
        return driver.sdOpen(0, 0, info.get(), &config, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr) &&
               qobject_cast<QApplication*>(QCoreApplication::instance());
    };
    // The statement runs in the child process only, so the parent is left without an application
    // and later tests can create their own. _Exit() skips the cleanup of static objects.
    EXPECT_EXIT(std::_Exit(opens() ? 0 : 1), ExitedWithCode(0), "");
}

TEST_F(VirtualCameraDriverTest, ReportsWhyAFileCannotBePlayedWhenStarting) {
    AviFile sound = smallFile(), unknown = smallFile();
    sound.streamType = "auds";
    // The third character is not printable and appears as a question mark in the expected message.
    unknown.compression = "ZZ\x01Z";
    // The file itself is valid, so only the pixel format can be at fault. Two bytes have the bits
    // 0 to 15, but 5 bits from bit 12 on would reach bit 16.
    CameraConfig impossible = configFor(write(smallFile().bytes()), 12);
    impossible.bytesPerPixel = 2;
    impossible.redBits = 5;
    impossible.redStart = 12;
    CameraConfig unsized = impossible;
    unsized.bytesPerPixel = 25;
    CameraConfig garbage;
    // Leaves no terminating zero anywhere, not even in the path.
    std::memset(&garbage, 0xC3, sizeof garbage);
    // The files are opened later, in the loop, so each needs a name of its own to avoid being
    // overwritten.
    const auto opening = [this](const QByteArray& bytes, const char* name) {
        return configFor(write(bytes, name));
    };

    const struct {
        CameraConfig config;
        const char* problem;
    } cases[] = {
        {configFor(""), "No valid AVI file selected!"},
        {configFor("/no/such.avi"), "Can't find AVI file \"/no/such.avi\"!"},
        {configFor("/tmp"), "Can't find AVI file \"/tmp\"!"},
        {configFor("http://127.0.0.1/a.avi"), "Can't find AVI file"},
        {opening("", "empty.avi"), "Can't find AVI file"},
        {opening("#EXTM3U\nhttp://127.0.0.1/a.avi\n", "list.avi"), "Corrupt file or unrecognized format"},
        {opening(smallFile().bytes().left(100), "cut.avi"), "Corrupt file or unrecognized format"},
        {opening(sound.bytes(), "sound.avi"), "Corrupt file or unrecognized format"},
        {opening(unknown.bytes(), "unknown.avi"), "the Compression Method: ZZ?Z is present"},
        {impossible, "The bits of the channels don't fit"},
        {unsized, "The bits of the channels don't fit"},
        {garbage, "Can't find AVI file"},
    };
    for (const auto& [config, problem] : cases) {
        SCOPED_TRACE(problem);
        messages.clear();
        // Opening succeeds quietly and keeps even an unusable configuration byte for byte. The
        // problem is reported only when recording is prepared.
        const DeviceHandle device = open(config);
        EXPECT_THAT(messages, IsEmpty());
        const CameraConfig deviceConfig = configOf(*device);
        EXPECT_EQ(std::memcmp(&deviceConfig, &config, sizeof config), 0);
        EXPECT_FALSE(device->prepareRecord(false));
        EXPECT_THAT(device->errorString().toStdString(), HasSubstr(problem));
    }
}

TEST_F(VirtualCameraDriverTest, UsesTheFrameRateOfTheFileOrTheSettings) {
    AviFile file = smallFile();
    file.rate = 100;
    file.scale = 3;
    // 100 / 3 pictures per second make a period of 30 ms, and the camera's own rate of 50 makes 20
    // ms. `own` is copied before `useFileRate` is set for the other one.
    CameraConfig ofFile = configFor(write(file.bytes())), own = ofFile;
    ofFile.useFileRate = 1;
    own.frameRate = 50;
    for (const auto& [config, period] : {std::pair(ofFile, 30ms), std::pair(own, 20ms)}) {
        const auto before = steady_clock::now();
        const DeviceHandle device = open(config);
        ASSERT_TRUE(device->prepareRecord(false));
        // Only a lower limit is checked, so a busy computer cannot make this fail. The fifth
        // frame, for example, may not come before 149 ms or 99 ms.
        for (int i = 1; i <= 5; ++i) {
            ASSERT_TRUE(nextFrame(*device));
            // Frames are due at whole milliseconds.
            EXPECT_GT(steady_clock::now() - before, i * period - 1ms);
        }
    }
}

TEST_F(VirtualCameraDriverTest, CatchesUpOnlyAfterDelaysDuringAcquisition) {
    CameraConfig config = configFor(write(smallFile().bytes()));
    config.useFileRate = false;
    config.frameRate = 50;
    Driver driver(config);
    const auto timeOfFiveFrames = [&] {
        const auto before = steady_clock::now();
        for (int i = 1; i <= 5; ++i)
            EXPECT_EQ(driver.recordFrame(), 1);
        return steady_clock::now() - before;
    };
    // This delay comes before the start and must not count: the five frames still take their full
    // 100 ms.
    std::this_thread::sleep_for(200ms);
    driver.prepare();
    EXPECT_GT(timeOfFiveFrames(), 5 * 20ms - 1ms);
    driver.prepare();
    // Now the clock is running. After 200 ms, all five frames, due at 20 to 100 ms, are overdue
    // and come without waiting.
    std::this_thread::sleep_for(200ms);
    EXPECT_LT(timeOfFiveFrames(), 5 * 20ms - 1ms);
}

TEST_F(VirtualCameraDriverTest, StopsWhileWaitingForAFrame) {
    CameraConfig slow = configFor(slowClip());
    slow.useFileRate = 1;
    // When recording programs crash, they can leave such a file: most of its space is reserved and empty.
    const CameraConfig hollow = configFor(write(smallFile().bytes(), "hollow.avi"));
    // The added space reads as zeros and usually takes up no room on the drive. The cast is needed
    // because 8 << 30 exceeds an int.
    ASSERT_TRUE(QFile::resize(folder.filePath("hollow.avi"), qint64(8) << 30));
    const CameraConfig configs[] = {slow, hollow};
    // Must iterate by reference, since the address of `config` tells the two cases apart.
    for (const CameraConfig& config : configs) {
        const DeviceHandle device = open(config);
        device->prepareRecord(false);
        // The hollow file still starts with a valid picture. Only the search for the next one gets
        // lost in the empty space, whereas the slow clip's first picture is due after an hour.
        if (&config == &configs[1]) {
            EXPECT_TRUE(nextFrame(*device));
        }
        auto frame = std::async(std::launch::async, [&] { return nextFrame(*device); });
        EXPECT_EQ(frame.wait_for(100ms), std::future_status::timeout);
        // The settings can be read even while another thread is waiting for the drive.
        configOf(*device);
        EXPECT_EQ(frame.wait_for(50ms), std::future_status::timeout);
        // Has to wake the waiting thread; otherwise get() would block.
        device->notify(DeviceDriver::Stop);
        EXPECT_FALSE(frame.get());
        // The camera delivers no frames until it is prepared again.
        EXPECT_FALSE(nextFrame(*device));
    }
}

TEST_F(VirtualCameraDriverTest, DistinguishesAStopFromAMissingFrame) {
    Driver driver(configFor(write(smallFile().bytes())));
    EXPECT_EQ(driver.recordFrame(), 0) << "not prepared";
    driver.prepare();
    // The two buffers are filled in turn.
    for (const int expected : {0, 1, 0}) {
        EXPECT_EQ(driver.recordFrame(), 1);
        EXPECT_EQ(driver.bufferIndex, expected);
    }
    driver.stop();
    EXPECT_EQ(driver.recordFrame(), DeviceDriver::stopped);
}

TEST_F(VirtualCameraDriverTest, NeverOverrunsBuffersAllocatedForAnotherFormat) {
    const CameraConfig small = configFor(write(smallFile().bytes())), large = configFor(foxClip());
    Driver driver(small);
    driver.prepare();
    EXPECT_EQ(driver.recordFrame(), 1);
    // The new clip needs 640 × 480 × 3 = 921,600 bytes per frame, but the buffers still have 24.
    driver.functions.sdSetConfig(driver.camera, &large);
    EXPECT_EQ(driver.recordFrame(), 0);
    // Preparing again doesn't help, because nobody has allocated larger buffers for this camera.
    driver.prepare();
    EXPECT_EQ(driver.recordFrame(), 0) << "the host was never told";
    // Back at the size the buffers were made for, frames arrive again without another preparation.
    driver.functions.sdSetConfig(driver.camera, &small);
    EXPECT_EQ(driver.recordFrame(), 1);

    // The program's host processes such changes, even while it opens the camera.
    const DeviceHandle device = open(small, large);
    EXPECT_EQ(getWidth(device->dataType()), 640u);
    ASSERT_TRUE(device->prepareRecord(false));
    EXPECT_EQ(clipNumber(*nextFrame(*device)), 0);
}

TEST_F(VirtualCameraDriverTest, KeepsPlayingWhileSettingsChange) {
    const CameraConfig configs[] = {configFor(write(smallFile().bytes())), configFor(foxClip())};
    // Declared before `players`, whose futures wait for their threads when destroyed, so the
    // drivers outlive the threads. The pointers keep each Driver in place while the vector grows.
    std::vector<std::unique_ptr<Driver>> drivers;
    std::vector<std::future<int>> players;
    for (int i = 0; i < 3; ++i) {
        Driver& driver = *drivers.emplace_back(std::make_unique<Driver>(configs[0]));
        driver.prepare();
        players.push_back(std::async(std::launch::async, [&driver] {
            int frames = 0;
            // The first round adds the initial 0. The loop ends on `stopped` before that value
            // could be added, so `frames` counts the results of 1.
            for (int result = 0; result != DeviceDriver::stopped; result = driver.recordFrame())
                frames += result;
            return frames;
        }));
    }
    // Starts with the large clip and ends, at i = 40, with the small one, for which the buffers
    // are big enough. The players can therefore deliver frames however the threads were scheduled
    // before.
    for (int i = 1; i <= 40; ++i) {
        for (const auto& driver : drivers)
            driver->functions.sdSetConfig(driver->camera, &configs[i % 2]);
        std::this_thread::sleep_for(1ms);
    }
    for (std::size_t i = 0; i < drivers.size(); ++i) {
        // The player loops end only after a stop, so this has to come before get().
        drivers[i]->stop();
        EXPECT_GT(players[i].get(), 0);
    }
}

TEST_F(VirtualCameraDriverTest, PlaysTheTestClipByDefault) {
    const auto openNew = [](bool* created) {
        return std::make_unique<StreamingDevice>("New", "virtcam.dll", created, 0, "Virtual Camera", nullptr,
                                                 true, nullptr, 0);
    };
    bool created = false;
    const DeviceHandle device = openNew(&created);
    EXPECT_TRUE(created);
    const CameraConfig config = configOf(*device);
    EXPECT_EQ(Common::toUtf8(config.path), foxClip());
    // Reads the adjacent members from `pixelFormat` to `grayBits` as one range of eleven numbers,
    // so a change of their order or number shows up here too. Braces instead of parentheses would
    // create a vector of two pointers.
    EXPECT_THAT(std::vector(&config.pixelFormat, &config.grayBits + 1),
                ElementsAre(2, 1, 30, 8, 16, 16, 16, 32, 16, 0, 64));
    EXPECT_EQ(device->dataType()->toString(), "BGR24 640x480");
    ASSERT_TRUE(device->prepareRecord(true));
    EXPECT_EQ(clipNumber(*device->recordFrame(true)), 0);
}

TEST_F(VirtualCameraDriverTest, FindsTheTestClipAfterTheProgramFolderWasMoved) {
    // Unlike "/no/such.avi", which another test expects to be kept and reported, this missing path
    // is replaced by that of the present clip, in the device's configuration as well.
    const DeviceHandle device = open(configFor("/no/such/ostrel/data/fox.avi"));
    EXPECT_EQ(Common::toUtf8(configOf(*device).path), foxClip());
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    EXPECT_EQ(clipNumber(*device->recordFrame(true)), 0);
}

TEST_F(VirtualCameraDriverTest, SurvivesDamagedFiles) {
    QFile fox(QString::fromStdString(foxClip()));
    ASSERT_TRUE(fox.open(QIODevice::ReadOnly));
    const QByteArray compressed = fox.read(100'000);
    AviFile indexed = smallFile();
    indexed.bitsPerPixel = 8;
    // 64 bytes are only 16 colors, while the pixels 'a' to 'c' have the values 97 to 99 and so lie
    // beyond the palette.
    indexed.palette = QByteArray(64, 'p');
    const QByteArray originals[] = {smallFile().bytes(), indexed.bytes(), compressed};

    // With `--gtest_shuffle`, the damage is different each time.
    std::mt19937 random(UnitTest::GetInstance()->random_seed());
    int played = 0;
    for (int round = 0; round < 200; ++round) {
        QByteArray bytes = originals[round % 3];
        // Damage mostly the headers.
        for (int i = random() % 6; i >= 0; --i)
            bytes[int(random() % std::min(bytes.size(), random() % 4 ? 400 : 100'000))] = char(random());
        if (random() % 4 == 0)
            bytes.truncate(int(random() % bytes.size()));
        // The formats run from 0 to 11, with 0 and 1 twice as often. As 3 and 14 have no common
        // divisor, any 42 rounds in a row combine each original with each format.
        const DeviceHandle device = open(configFor(write(bytes), round % 14 % 12));
        // A refused file is a fine result. The test is about surviving the attempt.
        if (!device->prepareRecord(false))
            continue;
        for (int i = 0; i < 4; ++i)
            played += nextFrame(*device) != nullptr;
    }
    // Of at most 800 frames, enough must arrive to show that damaged files were really decoded and
    // not all refused at the start.
    EXPECT_GT(played, 100);
}

} // namespace
