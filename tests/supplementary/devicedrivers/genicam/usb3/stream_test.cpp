/*
 * Tests how pictures travel from a simulated camera through the stream to the program, including
 * faults, peculiar cameras and scarce USB memory. A test first sets up faults, registers or
 * settings, then connects and arms, takes pictures, and stops the recording to look at the logged
 * messages. Pictures are recognised by their pixels, which follow from the block number. Once a
 * camera is streaming, its own thread shares its public fields, so the tests lock the bus' mutex
 * to access them.
 */
#include "tests/supplementary/devicedrivers/genicam/usb3/camera_test.h"

#include <array>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

class Usb3StreamTest : public Usb3CameraTest {
protected:
    /// Offset in the stream's registers.
    static constexpr int requiredPayload = 0x08;

    // Tests that expect no messages therefore also expect that no drop was reported.
    Usb3StreamTest() { settings.logFrameDrops = true; }

    // A failed assertion leaves only this function, not the test that called it.
    void start() {
        ASSERT_TRUE(connect());
        ASSERT_TRUE(arm());
    }
    std::vector<std::string> stopAndTakeMessages() {
        // Stopping comes first, because the totals of a recording are among the expected messages.
        manager->endRecord();
        return takeMessages();
    }
    /// Returns true if 20 pictures arrive in a row. At first, several restarts may be needed to learn the
    /// camera's habits.
    bool receivesPictures(std::uint32_t columns, std::uint32_t rows) {
        // The last pixel shows whether the end of the picture belongs to the same block as its
        // start. The first pixel can replace the block number here, since both give the same
        // remainder modulo 251.
        const std::size_t last = columns * rows - 1;
        int pictures = 0;
        return manager->prepareRecordEx(Common::VideoDataType::create(8, columns, columns, rows,
                                                                      Common::VideoFormat::Monochrome)) &&
               waitFor([&] {
                   // Don't wait for long, because a restart needs this thread.
                   constexpr std::chrono::milliseconds shortly{10};
                   const auto frame = manager->currentCamera()->stream()->takeFrame(shortly).frame;
                   if (!frame)
                       return false;
                   const std::uint8_t* const pixels = frame->getBuffer()->getData();
                   EXPECT_EQ(pixels[last], SimulatedCamera::pixel(pixels[0], last));
                   // The first pixel of block n is n for these small numbers, so 20 is only
                   // reached by the blocks 0 to 19 in order. A gap sets the count back.
                   pictures = pixels[0] == pictures ? pictures + 1 : 0;
                   return pictures == 20;
               });
    }
    /// Expects that the next picture has only the first rows of `block`, and is black below them. `size` is
    /// the size of the whole picture, in bytes.
    void expectEarlyPicture(std::uint64_t block, std::size_t size) {
        // For a picture of 2,000,000 bytes, this is 500,000: the bytes up to 499,999 come from the
        // camera and the rest must be zero.
        const std::size_t sentSize = size / SimulatedCamera::earlyDivisor;
        const GenicamStream::ReceivedFrame received = nextFrame();
        ASSERT_TRUE(received);
        EXPECT_TRUE(received.isComplete);
        const std::uint8_t* const pixels = received.frame->getBuffer()->getData();
        EXPECT_EQ(pixels[0], SimulatedCamera::pixel(block, 0));
        EXPECT_EQ(pixels[sentSize - 1], SimulatedCamera::pixel(block, sentSize - 1));
        // This fails if the rest of the buffer still shows an older picture.
        EXPECT_TRUE(std::all_of(pixels + sentSize, pixels + size, [](int pixel) { return pixel == 0; }));
    }
    /// Returns the block IDs of the next pictures. Processes events in the meantime.
    std::vector<int> nextBlocks(std::size_t count) {
        std::vector<int> blocks;
        waitFor([&] {
            // Waits without a picture add nothing, so dropped blocks appear as gaps in the list.
            if (const auto frame = nextFrame().frame)
                blocks.push_back(blockOf(frame));
            return blocks.size() == count;
        });
        return blocks;
    }
};

TEST_F(Usb3StreamTest, DeliversEveryFrameUntilStopped) {
    start();
    // The second run shows that a stop leaves nothing behind: block numbers and timestamps begin
    // again. Block 3, for example, has the timestamp 1,000,000 + 3 * 10,000,000 = 31,000,000 in
    // both runs.
    for (int run = 0; run < 2; ++run) {
        for (int block = 0; block < 20; ++block) {
            const GenicamStream::ReceivedFrame received = nextFrame();
            ASSERT_EQ(blockOf(received.frame), block);
            EXPECT_EQ(received.frame->getBuffer()->getSize(), pictureSize);
            EXPECT_EQ(received.cameraTicks,
                      SimulatedCamera::firstTimestamp + block * SimulatedCamera::nanosecondsOfBlock);
        }
        EXPECT_THAT(stopAndTakeMessages(), ElementsAre());
        // Stopping must also reset the camera's registers, or it would stay locked for the next
        // user.
        EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::AcquisitionStart), 0);
        EXPECT_EQ(device->get<std::uint32_t>(SimulatedCamera::TransportLocked), 0);
        ASSERT_TRUE(arm());
    }
}

TEST_F(Usb3StreamTest, RemovesRowPadding) {
    // The camera still sends `width` bytes per row, but the program asks for rows without the last
    // 8. Pixel 5 of row i is thus at i * row + 5 in the frame and at i * width + 5 in what was
    // sent. If the padding stayed, row 1 would already be 8 bytes off.
    constexpr std::uint32_t padding = 8, row = width - padding;
    device->rowPadding = padding;
    ASSERT_TRUE(connect());
    ASSERT_TRUE(manager->prepareRecordEx(
        Common::VideoDataType::create(8, row, row, height, Common::VideoFormat::Monochrome)));
    const Common::FrameHandle frame = nextFrame().frame;
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->getBuffer()->getSize(), row * height);
    const std::uint8_t* const pixels = frame->getBuffer()->getData();
    for (std::uint32_t i = 0; i < height; ++i)
        ASSERT_EQ(pixels[i * row + 5], SimulatedCamera::pixel(pixels[0], i * width + 5)) << i;
}

TEST_F(Usb3StreamTest, SplitsFramesIntoTransfersOfTheConfiguredSize) {
    settings.maxTransferSizeEnabled = true;
    settings.transferSize = 262'144;
    // Only the last transfer of a picture may be short.
    settings.allowShortTransfers = false;
    start();
    for (int block = 0; block < 5; ++block)
        ASSERT_EQ(nextBlock(), block);
    {
        // The camera's thread replaces this list while it streams.
        const std::lock_guard lock(bus().mutex);
        constexpr int leader = 1024, large = 262'144, trailer = 1024;
        // Seven large transfers carry 1,835,008 of the 2,000,000 bytes. The remaining 164,992 are
        // rounded up to whole packets of 1024 bytes, which makes 162 * 1024 = 165,888.
        EXPECT_THAT(device->streamTransfers,
                    ElementsAre(leader, large, large, large, large, large, large, large, 165'888, trailer));
    }
}

TEST_F(Usb3StreamTest, CountsDroppedFrames) {
    // Two missing blocks, one cut block and one overflow make the four drops that are expected
    // below. None of them may cost a neighbouring block.
    device->faults = {{2, Fault::Missing}, {3, Fault::Missing}, {5, Fault::Cut}, {6, Fault::Overflow}};
    start();
    EXPECT_THAT(nextBlocks(5), ElementsAre(0, 1, 4, 7, 8));
    const auto messages = stopAndTakeMessages();
    EXPECT_THAT(messages, Contains(HasSubstr("At least one frame has been dropped.")));
    EXPECT_THAT(messages, Contains(HasSubstr("4 frame(s) dropped during streaming.")));
}

TEST_F(Usb3StreamTest, DeliversFramesThatTheCameraEndsEarly) {
    device->faults = {{1, Fault::EndsEarly}, {2, Fault::EndsEarlyWithChunkData}};
    start();
    EXPECT_EQ(nextBlock(), 0);
    expectEarlyPicture(1, pictureSize);
    expectEarlyPicture(2, pictureSize);
    EXPECT_EQ(nextBlock(), 3);
    // An early end isn't a drop, so nothing is logged.
    EXPECT_THAT(stopAndTakeMessages(), ElementsAre());

    // This camera sends an additional empty packet after full pictures, but not after early ones.
    constexpr std::uint32_t columns = 640, rows = 480;
    other = std::make_shared<SimulatedCamera>("U3V02", columns, rows);
    other->learn(SimulatedCamera::Habit::EndsWithAnEmptyPacket);
    bus().plug(other);
    ASSERT_TRUE(manager->connectCamera("U3V02", nullptr));
    // The stream gets to know the camera with full pictures first. Messages from that phase are
    // discarded, so the last check only covers the early pictures.
    ASSERT_TRUE(receivesPictures(columns, rows));
    stopAndTakeMessages();
    {
        // The camera is already plugged in, so its faults may only be changed with the mutex
        // locked.
        const std::lock_guard lock(bus().mutex);
        other->faults = {{0, Fault::EndsEarly}, {1, Fault::EndsEarlyWithChunkData}};
    }
    ASSERT_TRUE(manager->prepareRecordEx(
        Common::VideoDataType::create(8, columns, columns, rows, Common::VideoFormat::Monochrome)));
    expectEarlyPicture(0, columns * rows);
    expectEarlyPicture(1, columns * rows);
    const Common::FrameHandle whole = nextFrame().frame;
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->getBuffer()->getData()[columns * rows - 1],
              SimulatedCamera::pixel(2, columns * rows - 1));
    EXPECT_THAT(stopAndTakeMessages(), ElementsAre());
}

TEST_F(Usb3StreamTest, RestartsAfterAStall) {
    // The block numbers begin at 0 after each restart. Block 2 arrives in the second run, as each
    // fault strikes only once.
    device->faults = {{2, Fault::Halt}, {4, Fault::WithoutPayload}};
    start();
    // The second fault happens after the first restart.
    EXPECT_THAT(nextBlocks(8), ElementsAre(0, 1, 0, 1, 2, 3, 0, 1));
    const auto messages = stopAndTakeMessages();
    // There are two restarts, but the stall is only reported once.
    EXPECT_THAT(messages, Contains(HasSubstr("Image data transfer stalled")).Times(1));
    EXPECT_THAT(messages, Contains(HasSubstr("2 reconnect attempt(s) occurred during streaming.")));
    EXPECT_FALSE(device->isHalted);
}

/// Each picture fills its transfers.
TEST_F(Usb3StreamTest, SupportsTheQuirksOfRealCameras) {
    // A picture has 307,200 bytes, which is exactly 300 packets of 1024 bytes. No short packet
    // marks its end, so the stream depends on the sizes of its transfers.
    constexpr std::uint32_t columns = 640, rows = 480;
    using Habit = SimulatedCamera::Habit;
    const std::vector<std::vector<Habit>> cameras = {{},
                                                     {Habit::EndsWithAnEmptyPacket},
                                                     {Habit::StaysDarkAfterAStop},
                                                     {Habit::AnnouncesTwice},
                                                     {Habit::AnnouncesTwice, Habit::EndsWithAnEmptyPacket},
                                                     {Habit::ReportsNoSizesAtFirst}};
    for (std::size_t index = 0; index < cameras.size(); ++index) {
        SCOPED_TRACE(index);
        other = std::make_shared<SimulatedCamera>("U3V02", columns, rows);
        std::ranges::for_each(cameras[index], [&](Habit habit) { other->learn(habit); });
        bus().plug(other);
        ASSERT_TRUE(manager->connectCamera("U3V02", nullptr));
        for (int run = 0; run < 3; ++run) {
            ASSERT_TRUE(receivesPictures(columns, rows)) << run;
            const std::vector<std::string> messages = stopAndTakeMessages();
            // Restarts may be logged in the first run, while the stream learns. Later runs must be
            // silent. front() is only evaluated if the check fails, and then there is a message.
            EXPECT_TRUE(run == 0 || messages.empty()) << run << messages.front();
        }
        // The old manager is gone before its camera is unplugged, and the next camera, which has
        // the same serial number, meets a new one.
        manager = std::make_unique<U3VCameraManager>(services);
        bus().unplug(other);
    }
}

TEST_F(Usb3StreamTest, RelearnsTheTransferSizeForLargerFrames) {
    constexpr std::uint32_t columns = 640, rows = 480;
    other = std::make_shared<SimulatedCamera>("U3V02", columns, rows);
    other->learn(SimulatedCamera::Habit::AnnouncesTwice);
    bus().plug(other);
    ASSERT_TRUE(manager->connectCamera("U3V02", nullptr));
    // The pictures have 153,600, 307,200 and again 153,600 bytes. What was learned for the first
    // size is too small for the second, and the way back must work too.
    for (const std::uint32_t width : {columns / 2, columns, columns / 2}) {
        other->sendOnly(width * rows);
        EXPECT_TRUE(receivesPictures(width, rows)) << width;
        manager->endRecord();
    }
}

TEST_F(Usb3StreamTest, StopsWhileWaitingToRestart) {
    // The delay keeps the stream waiting for its restart when endRecord() is called, so stopping
    // has to interrupt that wait. A new start then works at once.
    settings.stallRecoveryDelay = 60'000;
    device->faults = {{0, Fault::Halt}};
    start();
    ASSERT_TRUE(
        waitFor([&] { return services.takeMessages().join(' ').contains("Image data transfer stalled"); }));
    manager->endRecord();
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
}

TEST_F(Usb3StreamTest, AdaptsToTheSystemsUsbMemoryLimit) {
    // This has room for two pictures of 2,000,000 bytes, but not for three.
    bus().transferMemoryLimit = 5 << 20;
    start();
    for (int block = 0; block < 20; ++block)
        ASSERT_EQ(nextBlock(), block);
    EXPECT_THAT(stopAndTakeMessages(), ElementsAre());
    // Now not even one picture fits. The stream can't deliver anything and must name the kernel's
    // setting once, not for each failed attempt.
    bus().transferMemoryLimit = 1 << 20;
    ASSERT_TRUE(arm());
    EXPECT_FALSE(nextFrame().frame);
    EXPECT_THAT(stopAndTakeMessages(), Contains(HasSubstr("usbfs_memory_mb")).Times(1));
    // The bus outlives the test, so the limit is put back for the others.
    bus().transferMemoryLimit = 16 << 20;
}

TEST_F(Usb3StreamTest, DoesNotStartIfTheCameraWouldSendPartialFrames) {
    ASSERT_TRUE(connect());
    device->maxTransferSize = pictureSize / 2;
    try {
        arm();
        // Only reached if arm() doesn't throw.
        ADD_FAILURE();
    } catch (const std::exception& problem) {
        EXPECT_THAT(problem.what(), HasSubstr("only 1000000 of the 2000000 bytes"));
    }
    device->maxTransferSize = 1u << 31;
    // Cut to 32 bits, this would be exactly `pictureSize` and look correct, so the test fails if
    // the upper half is ignored.
    constexpr std::uint64_t beyond32Bits = (1ull << 32) + pictureSize;
    device->set(SimulatedCamera::Stream + requiredPayload, beyond32Bits);
    EXPECT_THROW(arm(), std::exception);
    // The explicit type makes the write cover all eight bytes. A 32-bit value would leave the
    // upper half of the previous one in place.
    device->set<std::uint64_t>(SimulatedCamera::Stream + requiredPayload, pictureSize);
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
}

TEST_F(Usb3StreamTest, CanStartAgainAfterAFailedAllocation) {
    ASSERT_TRUE(connect());
    // These 2,147,481,600 bytes still fit into a signed 32-bit integer, unlike the size in the
    // previous test. The failed start mustn't keep anything that blocks the next one.
    constexpr std::uint64_t tooMuchForABuffer = (1ull << 31) - 2048;
    device->set(SimulatedCamera::Stream + requiredPayload, tooMuchForABuffer);
    EXPECT_ANY_THROW(arm());
    device->set<std::uint64_t>(SimulatedCamera::Stream + requiredPayload, pictureSize);
    ASSERT_TRUE(arm());
    EXPECT_EQ(nextBlock(), 0);
}

TEST_F(Usb3StreamTest, LeavesTransferMemoryForOtherCameras) {
    constexpr std::size_t before = 16 << 20, maxBytesInFlight = 128 << 20;
    // The system's limit and the number of transfers are made so large that only the stream's own
    // limit of 128 MiB can stop it. The long pause keeps the camera from using up the queue in the
    // meantime.
    bus().transferMemoryLimit = 1 << 30;
    settings.maxQueuedTransfers = 1'000'000;
    device->framePause = std::chrono::seconds(10);
    start();
    const auto inFlight = [] {
        const std::lock_guard lock(bus().mutex);
        return bus().bytesInFlight;
    };
    EXPECT_TRUE(waitFor([&] { return inFlight() >= maxBytesInFlight - pictureSize; }));
    // Gives a stream without a limit the time to exceed it, which the next check would notice.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_LT(inFlight(), maxBytesInFlight + 2 * pictureSize);
    manager->endRecord();
    bus().transferMemoryLimit = before;
}

TEST_F(Usb3StreamTest, UsesCameraTimestampsIfConfigured) {
    settings.useCameraTimestamp = true;
    start();
    // A tick is 100 ns, so a block lasts 100,000 ticks. Block 0 has the host's time, because the
    // camera's clock was last read when it began, and block 2 is 200,000 ticks later.
    constexpr std::int64_t ticksOfBlock = SimulatedCamera::nanosecondsOfBlock / 100;
    for (int block = 0; block < 3; ++block)
        EXPECT_EQ(nextFrame().frame->getTimestamp().ticks(),
                  std::int64_t(services.hostTime()) + block * ticksOfBlock);
}

TEST_F(Usb3StreamTest, FillsHostBuffersInTurn) {
    // The pictures go round the first eight of the ten buffers: picture 8 is in buffer 0 again,
    // and picture 29 in buffer 5.
    constexpr int count = 10, written = count - 2;
    std::vector<std::vector<std::uint8_t>> buffers(count, std::vector<std::uint8_t>(pictureSize));
    std::array<void*, count> hostBuffers;
    for (int index = 0; index < count; ++index)
        hostBuffers[std::size_t(index)] = buffers[std::size_t(index)].data();
    ASSERT_TRUE(connect());
    ASSERT_TRUE(manager->prepareRecord(hostBuffers.data(), count, int(pictureSize)));
    const auto stream = manager->currentCamera()->stream();
    for (int picture = 0; picture < 30; ++picture) {
        std::uint64_t time = 0;
        const int index = stream->takeFilledBuffer(&time);
        ASSERT_EQ(index, picture % written);
        // The index alone doesn't prove that the buffer has new content, so the block is checked
        // as well.
        ASSERT_EQ(blockOf(buffers[std::size_t(index)].data()), picture);
        EXPECT_NE(time, 0);
    }
    // The stream writes directly into the vectors, so it has to stop before they are destroyed.
    manager->endRecord();
}
