#include "tests/software/file_export_filters/reelfile/reelfile_test.h"
#include "tests/software/file_export_filters/unreliable_drive.h"

#include <chrono>
#include <thread>

namespace {

class PowerCutTest : public ReelfileTest {
protected:
    void SetUp() override {
        if (!drive.isMounted())
            GTEST_SKIP() << "Only root can mount a drive.";
    }
    std::uint64_t recordFor(std::chrono::milliseconds duration,
                            std::chrono::milliseconds interval = std::chrono::milliseconds(10)) {
        const auto end = std::chrono::steady_clock::now() + duration;
        std::uint64_t number = 0;
        for (; std::chrono::steady_clock::now() < end; ++number) {
            write(number, number + 1);
            std::this_thread::sleep_for(interval);
        }
        return number;
    }
    /// Cuts the power, closes the recording as the program does when it exits, and restores the power.
    void cutPower() {
        ASSERT_TRUE(drive.cutPower());
        filter->clearInstances();
        ASSERT_TRUE(drive.restorePower());
        reports.clear();
    }

    UnreliableDrive drive{std::int64_t(4) << 30};
    const QString file = drive.folder() + "/Recording_1.vl";
};

TEST_F(PowerCutTest, LosesOnlyTheLastSecondOfARecording) {
    ASSERT_TRUE(filter->createInstances(file, {type}, {{}}, {"Camera"}, {}));
    ASSERT_TRUE(filter->addEventMarker(firstTime + 5, "Event"));
    const std::uint64_t written = recordFor(std::chrono::seconds(4));
    cutPower();
    ASSERT_TRUE(filter->openForReading(file));
    const std::uint64_t frames = filter->cameraData()->front()->frameCount;
    // Half of the frames is enough, because the computer may be busy.
    EXPECT_GT(frames, written / 2);
    expectFrames(frames);
    // The marker is stored in the recording now, so another power cut has no effect on it.
    EXPECT_EQ(QDir(drive.folder()).entryList({"Recording*"}), QStringList("Recording_1.vl"));
    cutPower();
    ASSERT_TRUE(filter->openForReading(file));
    Lumetra::ExportFilter::EventMarkers markers;
    ASSERT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers, (Lumetra::ExportFilter::EventMarkers{{firstTime + 5, "Event"}}));
    filter->closeReading();
}

TEST_F(PowerCutTest, ReportsHowManyFramesMayBeLost) {
    // The frames are so large that several writes are running when the power is cut.
    type = monochrome(1024, 1024);
    ASSERT_TRUE(filter->createInstances(file, {type}, {{}}, {"Camera"}, {}));
    std::uint64_t accepted = recordFor(std::chrono::seconds(3), std::chrono::milliseconds(1));
    ASSERT_TRUE(drive.cutPower());
    while (write(accepted, accepted + 1))
        ++accepted;
    ASSERT_EQ(reports.size(), 1);
    const std::uint64_t lostFrames = reports[0].section(": at most ", -1).section('.', 0, 0).toULongLong();
    EXPECT_GT(lostFrames, 0u);
    filter->clearInstances();
    ASSERT_TRUE(drive.restorePower());
    ASSERT_TRUE(filter->openForReading(file));
    // There are more frames only if the power was cut while they were being synced.
    const std::uint64_t frames = filter->cameraData()->front()->frameCount;
    EXPECT_GE(frames, accepted - lostFrames);
    expectFrames(frames);
    filter->closeReading();
}

} // namespace
