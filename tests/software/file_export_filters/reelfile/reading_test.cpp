/*
 * Records files with known content, opens them again and checks what comes back: frames by number
 * or time, camera data and event markers. The usual path is start or record, then openForReading,
 * then lookups or expectFrames; clearInstances has to end a recording before it can be read. Some
 * tests cut or copy the file or add journals before opening it, others run a second filter or more
 * threads alongside. The expected numbers follow from frame times that are one interval apart and
 * from the fixed block sizes of the file.
 */
#include "tests/software/file_export_filters/reelfile/reelfile_test.h"

#include "interfaces/native_format.h"
#include "tests/unresponsive_mount.h"

#include <boost/make_shared.hpp>

#include <QDataStream>

#include <atomic>
#include <future>
#include <thread>

#include <sys/stat.h>

namespace {

using std::uint64_t;
using Markers = Lumetra::ExportFilter::EventMarkers;

// The largest number has two uses here. readFrame takes it as a request for the frame after the
// last one read, while frameNumberAtTime takes it as a time behind all frames and finds the last
// one.
constexpr uint64_t next = ~0ull;

TEST_F(ReelfileTest, FindsFramesByTimeAndNumber) {
    // This fills two tables and a part of a third.
    ASSERT_TRUE(record(7000));
    ASSERT_TRUE(filter->openForReading(file));
    expectFrames(7000);

    // A full table lists 3274 frames, so frame 3274 is the first one of the second table. One tick
    // before its time, the result has to be frame 3273 from the table before. A time before the
    // first frame gives frame 0 rather than a failure.
    const struct {
        uint64_t time, number;
    } cases[] = {
        {0, 0},
        {firstTime, 0},
        {firstTime + 3274 * interval, 3274},
        {firstTime + 3274 * interval - 1, 3273},
        {firstTime + 6999 * interval - 1, 6998},
        {next, 6999},
    };
    for (const auto& c : cases) {
        uint64_t number = 0, time = 0;
        EXPECT_TRUE(filter->frameNumberAtTime(0, c.time, &number, &time));
        EXPECT_EQ(number, c.number) << c.time;
        EXPECT_EQ(time, firstTime + c.number * interval);
        EXPECT_TRUE(filter->frameTime(0, c.number, &time));
        EXPECT_EQ(time, firstTime + c.number * interval);
    }
    // Only stream 0 exists and it ends with frame 6999. A lookup by number must fail here instead
    // of choosing the nearest frame, as the search by time does.
    uint64_t time = 0;
    EXPECT_FALSE(filter->frameTime(0, 7000, &time));
    EXPECT_FALSE(filter->frameTime(1, 0, &time));
    EXPECT_FALSE(filter->frameTime(-1, 0, &time));
}

TEST_F(ReelfileTest, FindsFramesByTimeAfterTheClockWasSetBack) {
    // The clock is changed early, within a table and between two tables, by more than the recording's length.
    for (const uint64_t changeAt : {20, 5000, 3274, 6990}) {
        SCOPED_TRACE(changeAt);
        // From frame changeAt on, the times are 10,000 intervals earlier. The recording has only
        // 7000 intervals, so the two ranges don't overlap and each time belongs to one frame. With
        // changeAt 20, frame 19 is at firstTime + 19 intervals and frame 20 at firstTime - 9980
        // intervals.
        const auto timeOf = [&](uint64_t number) {
            return firstTime + number * interval - (number < changeAt ? 0 : 10'000 * interval);
        };
        ASSERT_TRUE(start());
        for (uint64_t number = 0; number < 7000; ++number)
            ASSERT_TRUE(
                filter->writeFrame({}, ExportFilterTest::frame(type, 'a', int64_t(timeOf(number))), 0));
        ASSERT_TRUE(filter->clearInstances());
        ASSERT_TRUE(filter->openForReading(file));
        for (uint64_t number = 0; number < 7000; number += 3) {
            uint64_t found = 0;
            // Half an interval after a frame, that frame is still the right one, even just before
            // the change, where the following frame has a much earlier time. A search that relies
            // on rising times in the whole recording could miss it.
            ASSERT_TRUE(filter->frameNumberAtTime(0, timeOf(number) + interval / 2, &found, nullptr));
            ASSERT_EQ(found, number);
        }
        filter->closeReading();
    }
}

TEST_F(ReelfileTest, OpensWhileAnotherDriveIsUnresponsive) {
    ASSERT_TRUE(record(2));
    const QTemporaryDir mountPoint;
    const auto other = open("Ostrel_Video_Library");
    // The order of these variables matters, because they are destroyed in reverse: first the
    // mount, then the future, whose destructor waits for the task, then the filter that the task
    // uses. If the mount outlived the future, that wait would be for a call that still hangs.
    std::future<bool> isOpened;
    const UnresponsiveMount drive(mountPoint.path());
    if (!drive.isMounted)
        GTEST_SKIP() << "Only root can mount a drive.";
    isOpened =
        std::async(std::launch::async, [&] { return other->openForReading(mountPoint.filePath("a.vl")); });
    // The timeout shows that the other filter is still stuck in its call. If the next line
    // succeeds, that call holds no lock that this filter needs for opening.
    EXPECT_EQ(isOpened.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    EXPECT_TRUE(filter->openForReading(file));
}

TEST_F(ReelfileTest, ReturnsTheFrameAfterTheLastOneRead) {
    ASSERT_TRUE(record(5));
    ASSERT_TRUE(filter->openForReading(file));
    // Opening counts as having read frame 0, so the next one is frame 1. Reading frame 3 moves the
    // position, so 4 follows, and after the last of the five frames the result is null.
    EXPECT_EQ(filter->readFrame(0, next)->getFrameNumber(), 1u);
    EXPECT_EQ(filter->readFrame(0, 3)->getFrameNumber(), 3u);
    EXPECT_EQ(filter->readFrame(0, next)->getFrameNumber(), 4u);
    EXPECT_FALSE(filter->readFrame(0, next));
}

TEST_F(ReelfileTest, TruncatesLongFramesAndKeepsTheSizeOfShortOnes) {
    ASSERT_TRUE(start());
    const auto write = [this](int size) {
        return filter->writeFrame({}, ExportFilterTest::frame(type, QByteArray(size, 'x')), 0);
    };
    // The type has 64 * 64 = 4096 bytes. The frame of 5000 bytes is cut to that size, while those
    // of 10 and 0 bytes keep theirs.
    ASSERT_TRUE(write(5000) && write(10) && write(0) && filter->clearInstances());
    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_EQ(filter->readFrame(0, 0)->getBuffer()->getSize(), 4096u);
    const auto buffer = filter->readFrame(0, 1)->getBuffer();
    EXPECT_EQ(buffer->getSize(), 10u);
    // Code that reads the complete image finds black pixels.
    buffer->setSize(4096);
    EXPECT_EQ(buffer->getData()[9], 'x');
    EXPECT_TRUE(std::all_of(buffer->getData(10), buffer->getData(4096), [](auto byte) { return byte == 0; }));
    EXPECT_EQ(filter->readFrame(0, 2)->getBuffer()->getSize(), 0u);
}

TEST_F(ReelfileTest, RestoresCameraDataAndStoresChanges) {
    Common::Conversion::Sequence conversion;
    conversion.push_back({"Unpack", {}, true});
    const auto compression =
        boost::make_shared<Common::CompressionInfo>(Common::CompressionInfo{"codec.dll", {1, 2}});
    // The list has one entry for two cameras, so the compression of the second camera stays null.
    filter->setCameraData(boost::make_shared<std::vector<Common::CompressionInfoHandle>>(1, compression));
    ASSERT_TRUE(filter->createInstances(file, {type, type}, {conversion, {}}, {"Cam (2)", "Idle"}, {}));
    ASSERT_TRUE(write(0, 3) && filter->clearInstances());

    ASSERT_TRUE(filter->openForReading(file));
    const auto cameras = filter->cameraData();
    ASSERT_EQ(cameras->size(), 2u);
    const auto camera = cameras->front();
    // Each parenthesis is replaced by a space, so the name keeps its seven characters.
    EXPECT_EQ(camera->name, "Cam  2 ");
    EXPECT_EQ(camera->frameCount, 3u);
    EXPECT_EQ(camera->firstTime.ticks(), std::int64_t(firstTime));
    EXPECT_EQ(camera->lastTime.ticks(), std::int64_t(firstTime + 2 * interval));
    EXPECT_TRUE(camera->conversion == conversion);
    ASSERT_TRUE(camera->compression);
    EXPECT_EQ(camera->compression->module, "codec.dll");
    EXPECT_EQ(camera->compression->config, compression->config);
    EXPECT_TRUE(camera->dataType->equals(type));
    EXPECT_FALSE(cameras->back()->compression);
    EXPECT_EQ(cameras->back()->frameCount, 0u);
    EXPECT_FALSE(filter->readFrame(1, 0));

    // The color model doesn't identify this format.
    camera->dataType = Common::VideoDataType::create(48, 10, 60, 10, Common::VideoFormat::Rgb48);
    camera->conversion.clear();
    // The camera objects are changed in place and then handed back one at a time. Opening the file
    // again shows that the changes went into the file and not just into these objects.
    EXPECT_TRUE(filter->updateCameraData(camera));
    const auto second = cameras->back();
    second->conversion = conversion;
    EXPECT_TRUE(filter->updateCameraData(second));
    EXPECT_TRUE(filter->openForReading(file));
    const auto changed = filter->cameraData();
    EXPECT_TRUE(changed->front()->dataType->equals(camera->dataType));
    EXPECT_TRUE(changed->front()->conversion.empty());
    EXPECT_TRUE(changed->back()->dataType->equals(type));
    EXPECT_TRUE(changed->back()->conversion == conversion);
    // The stored frames have 4096 bytes, although the new type describes only 60 * 10 = 600.
    // Changing the description must not make them unreadable.
    EXPECT_TRUE(filter->readFrame(0, 2));
    // The recording has streams 0 and 1, so there is no description that stream 2 could replace.
    camera->stream = 2;
    EXPECT_FALSE(filter->updateCameraData(camera));
}

TEST_F(ReelfileTest, AllocatesOnlyTheStoredSizeForCompressedFrames) {
    // Returns the highest memory use of the process so far, which Linux gives in KiB. It never
    // falls, so a large buffer shows up even if it has been freed again.
    const auto memory = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const auto compression =
        boost::make_shared<Common::CompressionInfo>(Common::CompressionInfo{"codec.dll", {}});
    filter->setCameraData(boost::make_shared<std::vector<Common::CompressionInfoHandle>>(1, compression));
    filter->setSetting("Recording_Cache_Size_(MB)", 2000);
    // An uncompressed picture of this type has 1.6 billion bytes. Filling a buffer of that size
    // would add about 1,562,500 KiB, far more than the 100,000 allowed at the end.
    type = monochrome(40'000, 40'000);
    const auto compressed =
        Common::Frame::create(type, Common::Buffer::create("abcd", 4), Common::Timestamp(time), 0);
    ASSERT_TRUE(start() && filter->writeFrame({}, compressed, 0) && filter->clearInstances());
    ASSERT_TRUE(filter->openForReading(file));
    const long before = memory();
    const auto read = filter->readFrame(0, 0);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->getBuffer()->getSize(), 4u);
    EXPECT_LT(memory() - before, 100'000);
}

TEST_F(ReelfileTest, StoresEventMarkersOfRecordingsAndReviews) {
    ASSERT_TRUE(start());
    EXPECT_TRUE(filter->addEventMarker(firstTime + 5, "Übung 🦊"));
    // A time can have only one marker, so the second one for the same tick is refused.
    EXPECT_FALSE(filter->addEventMarker(firstTime + 5, "Taken"));
    EXPECT_TRUE(filter->addEventMarker(firstTime + 3, QString(100, 'x')));
    EXPECT_TRUE(filter->addEventMarker(firstTime + interval * 9, "Behind the last frame"));
    // During a recording, markers can be added but not removed.
    EXPECT_FALSE(filter->removeEventMarker(firstTime + 5));
    ASSERT_TRUE(write(0, 2) && filter->clearInstances());

    Markers markers;
    // After clearInstances no recording is open, so there are no markers to list.
    EXPECT_FALSE(filter->eventMarkers(markers));
    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_TRUE(filter->eventMarkers(markers));
    // The text of 100 characters is cut to 63. The last of the two frames is at firstTime +
    // interval, so the marker that was set 9 intervals after the start is moved there.
    EXPECT_EQ(markers, (Markers{{firstTime + 3, QString(63, 'x')},
                                {firstTime + 5, "Übung 🦊"},
                                {firstTime + interval, "Behind the last frame"}}));
    EXPECT_TRUE(filter->removeEventMarkerNamed("Behind the last frame"));

    // Listing the markers keeps those that aren't stored yet.
    EXPECT_TRUE(filter->addEventMarker(firstTime + 7, "Later"));
    EXPECT_TRUE(filter->removeEventMarker(firstTime + 3));
    EXPECT_FALSE(filter->removeEventMarker(firstTime + 3));
    EXPECT_TRUE(filter->removeEventMarkerNamed("Übung 🦊"));
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers, (Markers{{firstTime + 7, "Later"}}));
    // The file already got its marker area when the recording ended. Later changes reuse it, so
    // closing doesn't make the file longer.
    const auto size = QFileInfo(file).size();
    EXPECT_TRUE(filter->closeReading());
    EXPECT_EQ(QFileInfo(file).size(), size);

    ASSERT_TRUE(filter->openForReading(file));
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers, (Markers{{firstTime + 7, "Later"}}));
    expectFrames(2);
}

TEST_F(ReelfileTest, SavesEventMarkersImmediatelyDuringAReview) {
    ASSERT_TRUE(record(3));
    ASSERT_TRUE(filter->openForReading(file));
    ASSERT_TRUE(filter->addEventMarker(firstTime + 1, "a") && filter->addEventMarker(firstTime + 2, "b"));
    ASSERT_TRUE(filter->removeEventMarker(firstTime + 1));
    // The copy contains what is on the drive while the recording is still open.
    const QString copy = file + ".copy";
    ASSERT_TRUE(QFile::copy(file, copy));
    // Opening the copy makes the filter leave the first file, so the markers below come from the
    // copied bytes and not from its memory.
    ASSERT_TRUE(filter->openForReading(copy));
    Markers markers;
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers, (Markers{{firstTime + 2, "b"}}));
}

TEST_F(ReelfileTest, RecoversEventMarkersOfACrashedRecording) {
    ASSERT_TRUE(record(3));
    {
        // The journal is a sequence of times and texts as QDataStream writes them. The block
        // closes the file before the filter looks for it, so that no entry is left in a buffer.
        QFile journal(file + Lumetra::markerJournalExtension);
        ASSERT_TRUE(journal.open(QIODevice::WriteOnly));
        QDataStream(&journal) << quint64(firstTime + 1) << QString("a") << quint64(firstTime + 9 * interval)
                              << QString("b");
    }
    // The second round checks that the markers are still there, and only once, after the first
    // opening has taken them over. The time of "b" is behind frame 2, so it becomes firstTime + 2
    // * interval.
    for (int time = 0; time < 2; ++time) {
        ASSERT_TRUE(filter->openForReading(file));
        Markers markers;
        EXPECT_TRUE(filter->eventMarkers(markers));
        EXPECT_EQ(markers, (Markers{{firstTime + 1, "a"}, {firstTime + 2 * interval, "b"}}));
    }
}

/// No other file that comes with a recording may prevent it from being opened.
TEST_F(ReelfileTest, OpensDespiteInvalidJournalFiles) {
    ASSERT_TRUE(record(3));
    for (const QString& name :
         {file + Lumetra::markerJournalExtension, file + Lumetra::frameJournalExtension}) {
        // Opening a pipe for reading normally blocks until someone opens it for writing. Nobody
        // does that here, so the test would hang if the filter treated the name like a regular
        // file.
        ASSERT_EQ(mkfifo(name.toLocal8Bit(), 0600), 0);
        ASSERT_TRUE(QFile::resize(file, framesBegin + 2 * 8192)); // this forces a search for the frames
        ASSERT_TRUE(filter->openForReading(file));
        expectFrames(2);
        // This works only if the filter has left the pipe in place. The first name also has to be
        // free before the next block creates a regular file there.
        ASSERT_TRUE(QFile::remove(name));
    }
    {
        QFile journal(file + Lumetra::markerJournalExtension);
        ASSERT_TRUE(journal.open(QIODevice::WriteOnly));
        QDataStream stream(&journal);
        // All these times are behind the last frame, and there are far more of them than the 1191
        // markers that fit. The filter has to give those it keeps separate times, since a time
        // can't have two markers, and drop the rest.
        for (uint64_t i = 0; i < 40'000; ++i)
            stream << quint64(firstTime + 9 * interval + i) << QString();
    }
    ASSERT_TRUE(filter->openForReading(file));
    Markers markers;
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers.size(), 1191u);
}

/// Closes a recording as soon as a message about it is reported.
class CloseWhileOpeningTest : public ReelfileTest {
    // The call comes from within openForReading, so the filter has to cope with losing its
    // recording in the middle of its own work.
    void reportMessage(const int&, QString, QString) override { filter->closeReading(); }
};

TEST_F(CloseWhileOpeningTest, LeavesTheRecordingClosed) {
    ASSERT_TRUE(record(3));
    // What remains are frames 0 and 1 and 100 bytes of the next one, without the tables behind the
    // frames. The test relies on the filter reporting a message when it opens such a file.
    ASSERT_TRUE(QFile::resize(file, framesBegin + 2 * 8192 + 100));
    EXPECT_FALSE(filter->openForReading(file));
    EXPECT_FALSE(filter->cameraData());
}

TEST_F(ReelfileTest, AcceptsEventMarkersUntilTheirAreaIsFull) {
    ASSERT_TRUE(record(3));
    ASSERT_TRUE(filter->openForReading(file));
    // The marker area has 0x40000 = 262,144 bytes: 52 for its head, 220 for each marker and at
    // least 28 for the entry behind the last one. 1191 markers need 52 + 262,020 + 28 = 262,100
    // bytes, and one more would need 262,320.
    for (uint64_t i = 0; i < 1191; ++i)
        ASSERT_TRUE(filter->addEventMarker(firstTime + i, QString::number(i))) << i;
    EXPECT_FALSE(filter->addEventMarker(firstTime + 1191, "One too many"));

    // Opening the recording again stores the markers first.
    ASSERT_TRUE(filter->openForReading(file));
    Markers markers;
    EXPECT_TRUE(filter->eventMarkers(markers));
    EXPECT_EQ(markers.size(), 1191u);
    EXPECT_EQ(markers[firstTime + 1190], "1190");
}

TEST_F(ReelfileTest, StoresEventMarkersAsALinkedList) {
    ASSERT_TRUE(start());
    EXPECT_TRUE(filter->addEventMarker(firstTime + 1, "a") && filter->addEventMarker(firstTime + 2, "b"));
    ASSERT_TRUE(write(0, 2) && filter->clearInstances());
    const QByteArray bytes = read(file);
    // The marker area is the last part of the file. The position at 0x0C leads to it as well,
    // whereas in a file without markers it equals the file's size.
    const uint64_t group = valueAt<uint64_t>(bytes, 0xA01C + 0x238);
    EXPECT_EQ(group + 0x40000, uint64_t(bytes.size()));
    EXPECT_EQ(valueAt<uint64_t>(bytes, 0x0C), group);
    // Makes a stored file position relative to the marker area. A stored 0 would wrap around to a
    // huge number, so the missing successor of the last marker is read without this function.
    const auto field = [&](uint64_t offset) { return valueAt<uint64_t>(bytes, group + offset) - group; };
    // The markers are at 52 and 272, and the free space begins at 492.
    const uint64_t first = 52, second = first + 220, end = second + 220;
    EXPECT_EQ(field(12), 0u);
    EXPECT_EQ(valueAt<std::uint32_t>(bytes, group + 28), 262092u);
    EXPECT_EQ(valueAt<std::uint32_t>(bytes, group + 32), 2u);
    EXPECT_EQ(field(36), first);
    EXPECT_EQ(field(44), end);
    // A marker leads to the next one at 24 and to the previous one at 32. Both lead to the free
    // space at 48.
    EXPECT_EQ(field(first + 24), second);
    EXPECT_EQ(field(first + 48), end);
    EXPECT_EQ(field(second + 32), first);
    EXPECT_EQ(field(second + 48), end);
    EXPECT_EQ(valueAt<uint64_t>(bytes, group + second + 24), 0u);
    // The free space was 262,144 - 52 = 262,092 bytes before the two markers took 440 of them.
    EXPECT_EQ(valueAt<std::uint32_t>(bytes, group + end), 262092u - 440);
    EXPECT_EQ(field(end + 20), second);
}

TEST_F(ReelfileTest, DoesNotOverwriteARecordingThatIsInUse) {
    ASSERT_TRUE(record(3));
    ASSERT_TRUE(filter->openForReading(file));
    const auto exporter = open("Ostrel_Video_Library");
    EXPECT_FALSE(exporter->createInstances(file, {type}, {{}}, {"Camera"}, {}));
    EXPECT_EQ(reports,
              QStringList("0 Ostrel Video Library: Failed to create \"" + file + "\". It is in use."));
    // The refused attempt must not have emptied or changed the file that is being read.
    expectFrames(3);
    filter->closeReading();

    // A recording that is being written can't be opened for reading, either.
    ASSERT_TRUE(exporter->createInstances(file, {type}, {{}}, {"Camera"}, {}));
    EXPECT_FALSE(filter->openForReading(file));
    // The count is still 1, because this refusal returns false without a message.
    EXPECT_EQ(reports.size(), 1);
}

TEST_F(ReelfileTest, AllowsReadingWhileSwitchingBetweenRecordings) {
    ASSERT_TRUE(record(50));
    ASSERT_TRUE(filter->openForReading(file));
    std::atomic<bool> isEnding = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            for (uint64_t number = 0; !isEnding; number = (number + 1) % 50) {
                // The recording may be closed at this moment, so a null frame is accepted. A frame
                // that does arrive must have the content for its number: frame 40 gives 280, which
                // is 24 as a byte.
                if (const auto read = filter->readFrame(0, number)) {
                    EXPECT_EQ(read->getBuffer()->getData()[4095], std::uint8_t(number * 7));
                }
                uint64_t found = 0, time = 0;
                filter->frameNumberAtTime(0, firstTime, &found, &time);
                filter->cameraData();
            }
        });
    const QString first = path("Recording_2.vl");
    for (int i = 0; i < 5; ++i) {
        // These are no ASSERT checks, because leaving the test while its threads are still running
        // would terminate the process.
        EXPECT_TRUE(filter->createInstances(first, {type}, {{}}, {"Camera"}, {}));
        EXPECT_TRUE(write(0, 10) && filter->clearInstances());
        EXPECT_TRUE(filter->openForReading(file));
    }
    // The threads loop until this is set, so it has to come before they are joined.
    isEnding = true;
    for (std::thread& thread : threads)
        thread.join();
}

} // namespace
