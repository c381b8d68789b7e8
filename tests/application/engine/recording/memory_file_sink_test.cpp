#include "application/engine/recording/memory_file_sink.h"

#include "application/engine/recording/frame_store.h"
#include "tests/application/engine/recording/recording_test.h"
#include "tests/print_qt.h"

using namespace Ostrel;

namespace {

constexpr std::uint64_t next = -1;

class MemoryFileSinkTest : public RecordingTest {
protected:
    void SetUp() override {
        RecordingTest::SetUp();
        changeSettings([](auto& settings) {
            settings.UseMemoryRecording = true;
            settings.MemoryLimit = 100;
        });
        const auto source = boost::make_shared<FakeFrameSource>();
        record = boost::make_shared<Record>(cameras, openSink(), startTime);
        record->attach(3, boost::make_shared<FakeFrameSource>());
        record->attach(5, source);
        for (std::uint64_t i = 0; i < 3; ++i) {
            frames.push_back(frame(5, 17 + i, std::int64_t(100 * (i + 1))));
            source->deliver(frames.back());
        }
        record->stop(false);
    }

    void TearDown() override {
        // Destroy the record before the application, because its format still stores its settings.
        record.reset();
        RecordingTest::TearDown();
    }

    boost::shared_ptr<Record> record;
    std::vector<CameraFrame::Handle> frames;
};

TEST_F(MemoryFileSinkTest, ReadsFramesByTimeAndNumber) {
    MemoryFileSink sink(record);
    EXPECT_FALSE(sink.readFrame(0, 0));
    EXPECT_FALSE(sink.cameraData());
    ASSERT_TRUE(sink.openForReading({}));

    const std::pair<int, std::uint64_t> expected[] = {{50, 0},  {100, 0}, {200, 1}, {299, 1},
                                                      {300, 2}, {999, 2}, {250, 1}, {1, 0}};
    for (const auto& [time, frame] : expected) {
        std::uint64_t number = 9;
        Common::Timestamp frameTime;
        EXPECT_TRUE(sink.frameNumberAtTime(0, Common::Timestamp(time), &number, &frameTime));
        EXPECT_EQ(number, frame) << time;
        EXPECT_EQ(frameTime.ticks(), std::int64_t(100 * (frame + 1)));
    }

    EXPECT_EQ(sink.readFrame(0, 0)->getFrameNumber(), 0u);
    EXPECT_EQ(sink.readFrame(0, next)->getFrameNumber(), 1u);
    EXPECT_EQ(sink.readFrame(0, next)->getBuffer(), frames[2]->frame()->getBuffer());
    EXPECT_FALSE(sink.readFrame(0, next));
    EXPECT_FALSE(sink.readFrame(0, 3));
    Common::Timestamp time;
    EXPECT_FALSE(sink.frameTime(0, 3, &time));
    EXPECT_TRUE(sink.frameTime(0, 1, &time));
    EXPECT_EQ(time.ticks(), 200);
    for (const int missing : {-1, 1}) {
        EXPECT_FALSE(sink.readFrame(missing, 0));
        EXPECT_FALSE(sink.frameTime(missing, 0, &time));
        EXPECT_FALSE(sink.frameNumberAtTime(missing, time, nullptr, nullptr));
    }
    // The original frame keeps its number, because other code shares it.
    EXPECT_EQ(frames[0]->frame()->getFrameNumber(), 17u);
}

TEST_F(MemoryFileSinkTest, DescribesOnlyCamerasWithFrames) {
    MemoryFileSink sink(record);
    ASSERT_TRUE(sink.openForReading({}));
    const auto data = sink.cameraData();
    ASSERT_EQ(data->size(), 1u);
    const Lumetra::ExportFilter::CameraData& camera = *data->front();
    EXPECT_EQ(camera.stream, 0);
    EXPECT_EQ(camera.name, "Cam 2");
    EXPECT_EQ(camera.frameCount, 3u);
    EXPECT_EQ(camera.firstTime.ticks(), 100);
    EXPECT_EQ(camera.lastTime.ticks(), 300);
    EXPECT_EQ(camera.dataType, frames[0]->frame()->getDataType());
}

TEST_F(MemoryFileSinkTest, FindsAllFramesIfTheClockWasSetBack) {
    FrameStore store;
    for (const std::int64_t time : {300, 100, 200})
        store.add(5, frame(5, 0, time)->frame());
    const auto data = store.cameraData({})->front();
    EXPECT_EQ(data->firstTime.ticks(), 100);
    EXPECT_EQ(data->lastTime.ticks(), 300);
    // At time 399, frame 2 is found, although frames 0 and 4 have later times. Frames 1 to 3 were recorded
    // around that time.
    store.add(5, frame(5, 0, 400)->frame());
    store.add(5, frame(5, 0, 250)->frame());
    for (const auto& [time, number] : {std::pair(50, 0), {100, 1}, {199, 1}, {200, 2}, {399, 2}, {500, 3}}) {
        std::uint64_t found = 9;
        EXPECT_TRUE(store.frameNumberAtTime(5, Common::Timestamp(time), &found, nullptr));
        EXPECT_EQ(found, std::uint64_t(number)) << time;
    }
}

TEST_F(MemoryFileSinkTest, KeepsEventMarkersAddedDuringTheRecording) {
    const auto source = boost::make_shared<FakeFrameSource>();
    Record running(cameras, openSink(), startTime);
    running.attach(5, source);
    source->deliver(frame(5, 0, 200));
    for (const std::uint64_t time : {100, 200, 300})
        EXPECT_TRUE(running.addEventMarker(time, QString::number(time)));
    EXPECT_FALSE(running.addEventMarker(300, "again"));
    running.stop(false);
    EXPECT_FALSE(running.addEventMarker(400, "late"));

    MemoryFileSink sink({&running, [](Record*) {}});
    ASSERT_TRUE(sink.openForReading({}));
    Lumetra::ExportFilter::EventMarkers markers;
    EXPECT_TRUE(sink.eventMarkers(markers));
    EXPECT_EQ(markers, (Lumetra::ExportFilter::EventMarkers{{198, "100"}, {199, "200"}, {200, "300"}}));
}

TEST_F(MemoryFileSinkTest, AddsAndRemovesEventMarkers) {
    MemoryFileSink sink(record);
    EXPECT_FALSE(sink.addEventMarker(1, "early"));
    ASSERT_TRUE(sink.openForReading({}));
    for (const auto& [time, text] : {std::pair(100, "a"), {200, "b"}, {100, "c"}, {300, "c"}})
        EXPECT_TRUE(sink.addEventMarker(std::uint64_t(time), text));
    EXPECT_TRUE(sink.removeEventMarker(7));
    EXPECT_TRUE(sink.removeEventMarkerNamed("c"));
    EXPECT_TRUE(sink.openForReading({}));
    Lumetra::ExportFilter::EventMarkers markers{{200, "mine"}};
    EXPECT_TRUE(sink.eventMarkers(markers));
    EXPECT_EQ(markers, (Lumetra::ExportFilter::EventMarkers{{200, "mine"}, {300, "c"}}));
}

TEST_F(MemoryFileSinkTest, CannotBeOpenedWithoutFrames) {
    MemoryFileSink none(nullptr);
    EXPECT_FALSE(none.supportsReview());
    EXPECT_FALSE(none.openForReading({}));
    EXPECT_EQ(none.fileNamePattern(), QString());

    MemoryFileSink empty(boost::make_shared<Record>(cameras, openSink(), startTime));
    EXPECT_FALSE(empty.openForReading({}));
    EXPECT_FALSE(empty.cameraData());
}

} // namespace
