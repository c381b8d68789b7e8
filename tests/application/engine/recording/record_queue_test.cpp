#include "application/engine/recording/record_queue.h"

#include "tests/application/engine/recording/key_frame_camera.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using namespace testing;
using AddResult = RecordQueue::AddResult;
using Frames = RecordQueue::Frames;

namespace {

constexpr CameraKey camera = 3, other = 5;
constexpr bool isStore = true;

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

std::vector<std::uint64_t> numbers(const Frames& frames) {
    std::vector<std::uint64_t> result;
    for (const CameraFrame::Handle& frame : frames)
        result.push_back(frame->frame()->getFrameNumber());
    return result;
}

} // namespace

TEST(RecordQueue, KeepsAllFramesExceptThoseDuringAPause) {
    for (const bool inMemory : {false, true})
        for (const KeyFrameCamera& source : keyFrameCameras)
            for (const std::uint64_t resumed : {53, 90, 450}) {
                SCOPED_TRACE(Message() << source.name << ' ' << resumed);
                RecordQueue queue(inMemory, 1 << 20);
                Frames removed;
                for (std::uint64_t i = 0; i < resumed + 50; ++i) {
                    if (i == 50 || i == resumed)
                        queue.togglePause(camera);
                    EXPECT_EQ(queue.add(source.frame(i), {}, removed),
                              i < 50 || i >= resumed ? AddResult::Added : AddResult::Paused);
                }
                std::vector<std::uint64_t> expected = KeyFrameCamera::range(0, resumed + 50);
                expected.erase(expected.begin() + 50, expected.begin() + std::ptrdiff_t(resumed));
                EXPECT_EQ(KeyFrameCamera::shown(queue.frames()), expected);
                const std::uint64_t rounds = source.refreshesGradually ? 2 : 1;
                EXPECT_LE(queue.frameCount(camera), 100 + std::min(resumed - 50, rounds * source.keyFrames));
            }
}

TEST(RecordQueue, KeepsLatestFramesDecodableInAFullMemoryRecording) {
    for (const KeyFrameCamera& source : keyFrameCameras) {
        SCOPED_TRACE(source.name);
        const std::uint64_t size = source.frame(1)->frame()->getBuffer()->getSize();
        RecordQueue queue(isStore, 0);
        Frames removed;
        for (std::uint64_t i = 0; i < 1000; ++i) {
            queue.add(source.frame(i), {false, 50 * size}, removed);
            queue.add(plain(other, i), {}, removed);
        }
        queue.restoreNeededFrames();
        Frames own = queue.frames();
        std::erase_if(own, [](const auto& frame) { return frame->cameraKey() == other; });
        const std::vector<std::uint64_t> shown = KeyFrameCamera::shown(own);
        EXPECT_GE(shown.size(), 30u);
        EXPECT_EQ(shown, KeyFrameCamera::range(1000 - shown.size(), 1000));
        EXPECT_EQ(queue.frameCount(camera), own.size());
    }
}

TEST(RecordQueue, DropsFramesAndTheirDependentsIfMemoryIsShort) {
    constexpr RecordQueue::Memory isShort{true, 0};
    RecordQueue queue(!isStore, 100);
    Frames removed;
    EXPECT_EQ(queue.add(plain(other, 0, 100), isShort, removed), AddResult::Added);
    EXPECT_EQ(queue.add(h264(camera, 0, true), isShort, removed), AddResult::Added);
    EXPECT_EQ(queue.add(h264(camera, 1, false), isShort, removed), AddResult::Dropped);
    EXPECT_EQ(queue.add(plain(other, 1), isShort, removed), AddResult::Dropped);
    queue.endNext();
    EXPECT_EQ(queue.add(plain(other, 2), isShort, removed), AddResult::Added);
    EXPECT_EQ(queue.add(h264(camera, 2, false), {}, removed), AddResult::Dropped);
    EXPECT_EQ(queue.add(h264(camera, 3, true), {}, removed), AddResult::Added);
    EXPECT_EQ(queue.add(h264(camera, 4, false), {}, removed), AddResult::Added);
    EXPECT_THAT(numbers(queue.frames()), ElementsAre(0, 2, 3, 4));
    EXPECT_THAT(removed, IsEmpty());
}

TEST(RecordQueue, ReplacesOldFramesInMemoryAndCanBeRewound) {
    RecordQueue queue(isStore, 1 << 20);
    const auto add = [&](std::uint64_t number, const RecordQueue::Memory& memory) {
        Frames removed;
        EXPECT_EQ(queue.add(plain(number % 2 ? camera : other, number), memory, removed), AddResult::Added);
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
    EXPECT_EQ(queue.next()->frame()->getFrameNumber(), 2u);
    EXPECT_THAT(numbers(queue.takeAll()), ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(queue.frameCount(other), 0u);
}
