#include "application/engine/recording/record_queue.h"

#include "tests/h264_record.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

using namespace Ostrel;
using namespace testing;
using Answer = RecordQueue::Answer;

namespace {

constexpr CameraKey camera = 3, other = 5;
constexpr bool isStore = true, decodes = true;

CameraFrame::Handle plain(CameraKey key, std::uint64_t number, unsigned size = 8) {
    return boost::make_shared<CameraFrame>(
        CameraFrame::Live,
        Common::Frame::create(
            Common::VideoDataType::create(8, size / 2, size / 2, 2, Common::VideoFormat::Monochrome),
            Common::Buffer::create(size), Common::Timestamp(), number),
        key);
}

CameraFrame::Handle h264(CameraKey key, std::uint64_t number, bool isKeyFrame) {
    return boost::make_shared<CameraFrame>(CameraFrame::Live, h264Record(number, isKeyFrame), key);
}

std::vector<std::uint64_t> numbers(const RecordQueue::Entries& entries) {
    std::vector<std::uint64_t> result;
    for (const RecordQueue::Entry& entry : entries)
        result.push_back(entry.frame->frame()->getFrameNumber());
    return result;
}

/// Every fourth H.264 frame is a key frame, of which the first is number 0; a pause lasts from 2 to 9.
struct Paused {
    Paused(bool isStore, bool decodes) : queue(isStore, decodes, 1 << 20) {
        for (std::uint64_t i = 0; i < 14; ++i) {
            if (i == 2 || i == 10)
                queue.togglePause(camera);
            answers.push_back(queue.add(h264(camera, i, i % 4 == 0), {}, removed));
        }
    }

    RecordQueue queue;
    std::vector<Answer> answers;
    RecordQueue::Entries removed;
};

} // namespace

TEST(RecordQueue, AfterAPauseBeginsWithAPictureThatCanBeShown) {
    for (const bool inMemory : {false, true}) {
        Paused paused(inMemory, !decodes);
        EXPECT_THAT(numbers(paused.queue.entries()), ElementsAre(0, 1, 12, 13));
        EXPECT_EQ(paused.queue.frameCount(camera), 4u);
        EXPECT_THAT(paused.answers, Not(Contains(Answer::Lost)));
    }
}

TEST(RecordQueue, WhoDecodesNeedsTheFramesOfAPause) {
    Paused paused(!isStore, decodes);
    EXPECT_EQ(paused.queue.entries().size(), 14u);
    EXPECT_EQ(paused.queue.frameCount(camera), 6u);
    EXPECT_EQ(std::ranges::count(paused.queue.entries(), true, &RecordQueue::Entry::isPassedOver), 8);
}

TEST(RecordQueue, AStoreKeepsOfAPauseWhatTheFirstFrameAfterItNeeds) {
    for (const bool isWrittenOut : {true, false}) {
        Paused paused(isStore, decodes);
        EXPECT_THAT(numbers(paused.queue.entries()), ElementsAre(0, 1, 8, 9, 10, 11, 12, 13));
        paused.queue.removeHeadless(isWrittenOut);
        using Numbers = std::vector<std::uint64_t>;
        EXPECT_EQ(numbers(paused.queue.entries()),
                  isWrittenOut ? Numbers({0, 1, 8, 9, 10, 11, 12, 13}) : Numbers({0, 1, 12, 13}));
        EXPECT_EQ(paused.queue.frameCount(camera), isWrittenOut ? 6u : 4u);
    }
}

TEST(RecordQueue, ShortMemoryCostsABacklogAndWhatNeedsIt) {
    constexpr RecordQueue::Memory isShort{true, 0};
    RecordQueue queue(!isStore, !decodes, 100);
    RecordQueue::Entries removed;
    EXPECT_EQ(queue.add(plain(other, 0, 100), isShort, removed), Answer::Taken);
    EXPECT_EQ(queue.add(h264(camera, 0, true), isShort, removed), Answer::Taken);
    EXPECT_EQ(queue.add(h264(camera, 1, false), isShort, removed), Answer::Lost);
    EXPECT_EQ(queue.add(plain(other, 1), isShort, removed), Answer::Lost);
    queue.endNext();
    EXPECT_EQ(queue.add(plain(other, 2), isShort, removed), Answer::Taken);
    EXPECT_EQ(queue.add(h264(camera, 2, false), {}, removed), Answer::Lost);
    EXPECT_EQ(queue.add(h264(camera, 3, true), {}, removed), Answer::Taken);
    EXPECT_EQ(queue.add(h264(camera, 4, false), {}, removed), Answer::Taken);
    EXPECT_THAT(numbers(queue.entries()), ElementsAre(0, 2, 3, 4));
    EXPECT_THAT(removed, IsEmpty());
}

TEST(RecordQueue, AStoreMakesRoomAndCanBeWrittenAgain) {
    RecordQueue queue(isStore, !decodes, 1 << 20);
    const auto add = [&](std::uint64_t number, const RecordQueue::Memory& memory) {
        RecordQueue::Entries removed;
        EXPECT_EQ(queue.add(plain(number % 2 ? camera : other, number), memory, removed), Answer::Taken);
        return numbers(removed);
    };
    for (std::uint64_t i = 0; i < 4; ++i)
        EXPECT_THAT(add(i, {false, 32}), IsEmpty());
    EXPECT_THAT(add(4, {false, 32}), ElementsAre(0));
    EXPECT_THAT(add(5, {true, 0}), ElementsAre(1));
    EXPECT_EQ(queue.frameCount(camera), 2u);

    while (queue.next())
        queue.endNext();
    EXPECT_EQ(queue.waiting(), 0u);
    queue.rewind();
    EXPECT_EQ(queue.next()->frame->frame()->getFrameNumber(), 2u);
    EXPECT_THAT(numbers(queue.takeAll()), ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(queue.frameCount(other), 0u);
}

TEST(RecordQueue, PicturesWithoutAnyKeyFrameStay) {
    RecordQueue queue(isStore, !decodes, 1 << 20);
    RecordQueue::Entries removed;
    for (std::uint64_t i = 0; i < 6; ++i) {
        queue.add(h264(camera, i, false), {}, removed);
        queue.add(h264(other, i, i == 3), {}, removed);
    }
    queue.removeHeadless(false);
    EXPECT_EQ(queue.frameCount(camera), 6u);
    EXPECT_EQ(queue.frameCount(other), 3u);
}
