#include "application/engine/recording/record.h"

#include "application/engine/recording/memory_use.h"
#include "common/system/raise.h"
#include "interfaces/compressed_frame.h"
#include "tests/application/engine/recording/recording_test.h"
#include "tests/h264_record.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <atomic>
#include <future>
#include <numeric>
#include <thread>

using namespace Ostrel;
using testing::ElementsAre;
using testing::IsEmpty;
using Numbers = std::vector<std::uint64_t>;

namespace {

class RecordTest : public RecordingTest {
protected:
    /// Starts a recording of both cameras, and counts its signals.
    boost::shared_ptr<Record> start(const boost::shared_ptr<FileSink>& sink) {
        const auto record = boost::make_shared<Record>(cameras, sink, startTime);
        record->attach(3, first);
        record->attach(5, second);
        QObject::connect(record.get(), &Record::sigFinished, [this] { ++finished; });
        QObject::connect(record.get(), &Record::sigRequestStop, [this] { ++stopRequests; });
        return record;
    }
    boost::shared_ptr<Record> start() { return start(openSink()); }

    static void recordInMemory(int onStop) {
        changeSettings([&](auto& settings) {
            settings.UseMemoryRecording = true;
            settings.MemoryOnRecordStop = onStop;
            settings.MemoryLimit = 100;
        });
    }
    /// Blocks the recording thread in calls that start with `call`, until `release` is called.
    void blockIn(const std::string& call) {
        fakeExportFilter.onCall = [this, call](const std::string& made) {
            if (made.rfind(call, 0) == 0) {
                isBlocked = true;
                released.wait(false);
            }
        };
    }
    void release() {
        released = true;
        released.notify_all();
    }
    bool waitUntilBlocked() {
        return waitFor([this] { return isBlocked.load(); });
    }

    static CameraFrame::Handle h264Frame(CameraKey camera, std::uint64_t number, bool isKeyFrame) {
        return boost::make_shared<CameraFrame>(CameraFrame::Live, h264Record(number, isKeyFrame), camera);
    }

    static constexpr int toDisk = Application::RecordSettings::WriteToDisk;
    static constexpr int forReview = Application::RecordSettings::KeepForReview;
    const boost::shared_ptr<FakeFrameSource> first = boost::make_shared<FakeFrameSource>();
    const boost::shared_ptr<FakeFrameSource> second = boost::make_shared<FakeFrameSource>();
    std::atomic<int> finished = 0, stopRequests = 0;
    std::atomic<bool> isBlocked = false, released = false;
};

TEST_F(RecordTest, WritesEveryFrameUnchanged) {
    constexpr std::uint64_t count = 5000;
    const auto record = start();
    std::vector<CameraFrame::Handle> frames;
    for (std::uint64_t i = 0; i < count; ++i)
        frames.push_back(frame(3, i));
    auto other = std::async(std::launch::async, [&] {
        for (std::uint64_t i = 0; i < count; ++i)
            second->deliver(frame(5, i));
    });
    for (const auto& frame : frames)
        first->deliver(frame);
    other.get();
    record->stop(false);
    EXPECT_TRUE(first->receivers.empty() && second->receivers.empty());
    ASSERT_TRUE(waitFor([&] { return finished > 0; }));
    EXPECT_TRUE(record->isFinished());
    record->close();

    Numbers expected(count);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(writtenNumbers(0), expected);
    EXPECT_EQ(writtenNumbers(1), expected);
    EXPECT_EQ(fakeExportFilter.frames[0].back(), frames.back()->frame());
    EXPECT_EQ(fakeExportFilter.takeCalls().back(), "clearInstances()");
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(stopRequests, 0);
    EXPECT_FALSE(record->keepsFrames());
}

TEST_F(RecordTest, DropsFramesIfMemoryIsShortAndTheDriveIsSlow) {
    changeSettings([](auto& settings) { settings.MemoryLimit = 0; });
    std::vector<std::string> messages;
    QObject::connect(
        theApplication.get(), &Application::sigMessageLogged,
        [&](Application::Status, const QString& text) { messages.push_back(text.toStdString()); });
    blockIn("writeFrame");
    auto record = start();
    // The queue may always hold this many frames, regardless of the memory limit.
    constexpr unsigned size = 1 << 26;
    const int waiting = int(physicalMemory().total / 100 / size) + 1;
    for (int i = 0; i < waiting + 20; ++i)
        first->deliver(frame(3, std::uint64_t(i), 0, size));
    second->deliver(h264Frame(5, 0, true));
    EXPECT_EQ(record->queuedFrames(), waiting);
    release();
    ASSERT_TRUE(waitFor([&] { return record->queuedFrames() == 0; }));

    first->deliver(frame(3, std::uint64_t(waiting)));
    // This frame can't be decoded, because the one before it was dropped.
    second->deliver(h264Frame(5, 1, false));
    second->deliver(h264Frame(5, 2, true));
    second->deliver(h264Frame(5, 3, false));
    record->stop(false);
    ASSERT_TRUE(waitFor([&] { return finished > 0; }));
    record.reset();
    Numbers expected(std::size_t(waiting) + 1);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(writtenNumbers(0), expected);
    EXPECT_EQ(writtenNumbers(1), Numbers({2, 3}));
    EXPECT_THAT(messages, ElementsAre("Frames have been dropped during recording due to insufficient memory!",
                                      "22 frames have been dropped during recording!"));
}

TEST_F(RecordTest, WritesNoFramesOfAPausedCamera) {
    const auto record = start();
    const auto deliver = [&](std::uint64_t number) {
        first->deliver(frame(3, number));
        second->deliver(frame(5, number));
    };
    deliver(1);
    EXPECT_THAT(record->togglePause({3, 4}), ElementsAre(3));
    EXPECT_EQ(first->receivers.size(), 1u);
    deliver(2);
    record->togglePause({3});
    first->deliver(frame(3, 3));
    record->stop(false);
    ASSERT_TRUE(waitFor([&] { return record->isFinished(); }));
    EXPECT_EQ(writtenNumbers(0), Numbers({1, 3}));
    EXPECT_EQ(writtenNumbers(1), Numbers({1, 2}));
    EXPECT_THAT(record->cameras(), ElementsAre(3, 5));
}

TEST_F(RecordTest, StopsAndReportsTheReasonAfterAWriteError) {
    for (const bool isFirst : {false, true})
        for (const bool raises : {false, true}) {
            fakeExportFilter.reset();
            finished = stopRequests = 0;
            theApplication->clearStatus();
            const auto record = start();
            if (!isFirst)
                first->deliver(frame(3, 0));
            ASSERT_TRUE(waitFor([&] { return record->queuedFrames() == 0; }));
            if (raises)
                fakeExportFilter.onCall = [](const std::string& call) {
                    if (call.rfind("writeFrame", 0) == 0)
                        throw std::runtime_error("Drive is full.");
                };
            else
                fakeExportFilter.results["writeFrame"] = 0;
            first->deliver(frame(3, 1));
            ASSERT_TRUE(waitFor([&] { return finished > 0; }));
            EXPECT_TRUE(record->isFinished() && record->hasFailed());
            EXPECT_EQ(record->failedToBegin(), isFirst);
            const QString reason = raises ? "Drive is full." : "A frame could not be written.";
            EXPECT_EQ(shownMessage(),
                      isFirst ? "Unable to start recording for format 'fake export filter'. " + reason
                              : "Recording to fake export filter has failed. Frames lost in memory: 1. " +
                                    reason);
            first->deliver(frame(3, 2));
            EXPECT_EQ(record->queuedFrames(), 0);
            record->stop(false);
            record->close();
            EXPECT_TRUE(first->receivers.empty());
            EXPECT_EQ(stopRequests, 1);
            EXPECT_EQ(finished, 1);
        }
}

TEST_F(RecordTest, WritesQueuedFramesAfterAStopUnlessAborted) {
    for (const bool abort : {false, true}) {
        fakeExportFilter.reset();
        finished = 0;
        isBlocked = released = false;
        blockIn("writeFrame");
        const auto record = start();
        for (std::uint64_t i = 0; i < 5; ++i)
            first->deliver(frame(3, i));
        ASSERT_TRUE(waitUntilBlocked());
        // A recording that is already running doesn't become a recording in memory.
        recordInMemory(forReview);
        record->stop(false);
        EXPECT_EQ(record->framesAtStop(), 5);
        EXPECT_FALSE(record->isFinished());
        if (abort)
            record->stop(true);
        release();
        ASSERT_TRUE(waitFor([&] { return record->isFinished(); }));
        record->close();
        EXPECT_EQ(writtenNumbers(0).size(), abort ? 1u : 5u);
        EXPECT_EQ(finished, 1);
        EXPECT_FALSE(record->keepsFrames());
        changeSettings([](auto& settings) { settings.UseMemoryRecording = false; });
    }
}

TEST_F(RecordTest, DoesNotBlockTheMainThreadWhileClosingFiles) {
    blockIn("clearInstances");
    const auto record = start();
    first->deliver(frame(3, 1));
    record->stop(false);
    ASSERT_TRUE(waitUntilBlocked());
    EXPECT_FALSE(record->isFinished());
    EXPECT_EQ(finished, 0);
    release();
    EXPECT_TRUE(waitFor([&] { return record->isFinished(); }));
}

TEST_F(RecordTest, CanBeClosedWhileTheUserIsAskedToOverwriteAFile) {
    const auto record = start(openSink(true));
    QDir().mkpath(record->recordingPath() + "/Cam 1");
    QFile existing(record->recordingPath() + "/Cam 1/Image_000001.fake");
    ASSERT_TRUE(existing.open(QIODevice::WriteOnly));
    first->deliver(frame(3, 1));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    record->close();
    EXPECT_THAT(writtenNumbers(0), IsEmpty());
}

TEST_F(RecordTest, StaysOpenForPendingEventMarkersUnlessAborted) {
    fakeExportFilter.results["supportsEventMarkers"] = true;
    for (const bool abort : {false, true}) {
        const auto record = start();
        first->deliver(frame(3, 1));
        record->keepOpen(true);
        record->stop(abort);
        if (!abort) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            EXPECT_FALSE(record->isFinished());
            EXPECT_TRUE(record->addEventMarker(7, "Late"));
            record->keepOpen(false);
        }
        EXPECT_TRUE(waitFor([&] { return record->isFinished(); }));
    }
}

TEST_F(RecordTest, ThrowsIfTheFormatCannotStart) {
    fakeExportFilter.results["createInstances"] = 0;
    EXPECT_EQ(raisedText([&] { start(); }), "Unable to start recording to fake export filter");
}

// Recordings in memory

TEST_F(RecordTest, KeepsTheLatestFramesInMemory) {
    recordInMemory(forReview);
    changeSettings([](auto& settings) { settings.MemoryLimitMB = 10; });
    const auto sink = openSink();
    std::map<CameraKey, std::uint64_t> status;
    QObject::connect(sink.get(), &FileSink::sigRecordStatus,
                     [&](CameraKey camera, std::uint64_t frames) { status[camera] = frames; });
    const auto record = start(sink);
    constexpr unsigned megabyte = 1 << 20;
    for (std::uint64_t i = 0; i < 8; ++i) {
        first->deliver(frame(3, i, 0, megabyte));
        second->deliver(frame(5, i, 0, megabyte));
    }
    EXPECT_EQ(record->queuedFrames(), 10);
    EXPECT_EQ(status, (std::map<CameraKey, std::uint64_t>{{3, 5}, {5, 5}}));
    first->deliver(frame(3, 8, 0, 4 * megabyte));
    EXPECT_EQ(record->frameCount(3), 4u);
    EXPECT_EQ(record->frameCount(5), 3u);

    record->stop(false);
    EXPECT_EQ(finished, 1);
    EXPECT_TRUE(record->keepsFrames());
    record->close();
    EXPECT_EQ(record->queuedFrames(), 7);
    EXPECT_EQ(record->recordingPath(), QString());
    EXPECT_THAT(fakeExportFilter.takeCalls(), IsEmpty());
}

TEST_F(RecordTest, ReplacesTheOldestFrameAtTheMemoryLimit) {
    recordInMemory(forReview);
    changeSettings([](auto& settings) { settings.MemoryLimit = 0; });
    const auto record = start();
    for (std::uint64_t i = 0; i < 5; ++i)
        first->deliver(frame(3, i));
    EXPECT_EQ(record->queuedFrames(), 1);
    changeSettings([](auto& settings) { settings.MemoryLimit = 100; });
    first->deliver(frame(3, 5));
    EXPECT_EQ(record->queuedFrames(), 2);
}

TEST_F(RecordTest, StartsAMemoryRecordingWithADecodableFrame) {
    recordInMemory(forReview);
    changeSettings([](auto& settings) { settings.MemoryLimit = 0; });
    const auto record = start();
    for (std::uint64_t i = 7; i < 12; ++i) {
        first->deliver(frame(3, i));
        second->deliver(h264Frame(5, i, i == 7));
    }
    record->stop(false);
    EXPECT_EQ(record->queuedFrames(), 5);
    EXPECT_EQ(record->frameCount(3), 0u);
    record->prepareForReading();
    EXPECT_TRUE(CompressedFrame::isIndependentlyDecodable(*record->memoryFrame(5, 0)));
}

TEST_F(RecordTest, WritesAMemoryRecordingToDiskWhenStopped) {
    recordInMemory(forReview);
    const auto record = start();
    // The user can change this setting until the recording stops.
    recordInMemory(toDisk);
    for (std::uint64_t i = 0; i < 5; ++i)
        first->deliver(frame(3, i, std::int64_t(i)));
    EXPECT_FALSE(record->addEventMarker(1, "The format has none"));
    fakeExportFilter.results["supportsEventMarkers"] = true;
    EXPECT_TRUE(record->addEventMarker(2, "Event"));
    EXPECT_THAT(fakeExportFilter.takeCalls(), IsEmpty());
    blockIn("createInstances");
    record->stop(false);
    ASSERT_TRUE(waitUntilBlocked());
    EXPECT_TRUE(record->addEventMarker(3, "Named before the files were open"));
    release();
    ASSERT_TRUE(waitFor([&] { return finished > 0; }));
    EXPECT_EQ(record->queuedFrames(), 0);
    record->close();
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                testing::IsSupersetOf(
                    {"addEventMarker(2, Event)", "addEventMarker(3, Named before the files were open)"}));
    EXPECT_EQ(writtenNumbers(0), Numbers({0, 1, 2, 3, 4}));
    EXPECT_FALSE(record->keepsFrames());
    EXPECT_TRUE(QDir(record->recordingPath()).exists());
}

TEST_F(RecordTest, CanAbortWritingAMemoryRecordingToDisk) {
    recordInMemory(toDisk);
    blockIn("writeFrame(" + folder.path().toStdString());
    const auto record = start();
    for (std::uint64_t i = 0; i < 5; ++i)
        first->deliver(frame(3, i));
    record->stop(false);
    ASSERT_TRUE(waitUntilBlocked());
    record->stop(true);
    EXPECT_EQ(record->queuedFrames(), 0);
    release();
    record->close();
    EXPECT_EQ(writtenNumbers(0), Numbers({0}));
    EXPECT_EQ(finished, 1);
    EXPECT_FALSE(record->keepsFrames());
}

TEST_F(RecordTest, KeepsAMemoryRecordingThatCannotBeWritten) {
    recordInMemory(toDisk);
    for (const std::string failingCall : {"createInstances", "writeFrame(", "closeInstance"}) {
        fakeExportFilter.reset();
        finished = stopRequests = 0;
        const auto record = start();
        for (std::uint64_t i = 0; i < 5; ++i)
            first->deliver(frame(3, i));
        std::atomic<int> calls = 0;
        fakeExportFilter.onCall = [&](const std::string& call) {
            if (call.rfind(failingCall, 0) == 0 && (failingCall != "writeFrame(" || ++calls == 3))
                Common::raise("Drive is full.");
        };
        record->stop(false);
        ASSERT_TRUE(waitFor([&] { return finished > 0; }));
        record->close();
        EXPECT_TRUE(record->keepsFrames()) << failingCall;
        EXPECT_EQ(record->queuedFrames(), 5) << failingCall;
        record->prepareForReading();
        EXPECT_TRUE(record->memoryFrame(3, 4));
        EXPECT_THAT(shownMessage().toStdString(), testing::HasSubstr("Drive is full."));
    }
}

TEST_F(RecordTest, KeepsAMemoryRecordingIfAConversionFails) {
    recordInMemory(toDisk);
    Common::Conversion::Step step("test filter");
    step.settings["Mode"] = Bastra::String("Raise");
    boost::dynamic_pointer_cast<FakeRecordedCamera>(cameras.at(5))->data.conversion.push_back(step);
    const auto record = start(openSink(false, true));
    first->deliver(frame(3, 0));
    second->deliver(frame(5, 0));
    record->stop(false);
    ASSERT_TRUE(waitFor([&] { return finished > 0; }));
    record->close();
    EXPECT_TRUE(record->keepsFrames());
    EXPECT_THAT(shownMessage().toStdString(), testing::HasSubstr("This is on purpose."));
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
    EXPECT_THAT(writtenNumbers(0), IsEmpty());
}

TEST_F(RecordTest, SkipsTheMemoryLimitCheckForMemoryRecordings) {
    double used = -1;
    changeSettings([](auto& settings) { settings.MemoryLimit = 0; });
    EXPECT_FALSE(Record::checkMemoryLimit(false, &used));
    EXPECT_GT(used, 0);
    recordInMemory(forReview);
    changeSettings([](auto& settings) { settings.MemoryLimit = 0; });
    EXPECT_TRUE(Record::checkMemoryLimit(false, &used));
    EXPECT_EQ(used, 0);
    EXPECT_FALSE(Record::checkMemoryLimit(true, nullptr));
}

} // namespace
