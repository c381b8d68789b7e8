#include "application/engine/recording/frame_relay.h"

#include "tests/application/engine/recording/recording_test.h"
#include "tests/h264_record.h"

using namespace Ostrel;
using testing::ElementsAre;

namespace {

struct Notes : NotifyCameraFrame {
    bool notifyFrame(CameraFrame::Handle frame) override {
        numbers.push_back(frame->frame()->getFrameNumber());
        return true;
    }

    std::vector<std::uint64_t> numbers;
};

struct Relayed {
    explicit Relayed(bool isH264) : isH264(isH264) { relay.follow(source); }

    /// Of H.264 every fifth is a key frame.
    void deliver(std::uint64_t count) {
        for (std::uint64_t i = 0; i < count; ++i, ++next)
            source->deliver(boost::make_shared<CameraFrame>(
                CameraFrame::Live,
                isH264 ? h264Record(next, next % 5 == 0)
                       : Common::Frame::create(nullptr, Common::Buffer::create(8), {}, next),
                3));
    }

    const bool isH264;
    boost::shared_ptr<FakeFrameSource> source = boost::make_shared<FakeFrameSource>();
    std::uint64_t next = 0;
    FrameRelay relay;
};

} // namespace

TEST(FrameRelay, ASuccessorBeginsWithAPictureThatCanBeShown) {
    for (const bool isH264 : {false, true}) {
        Relayed camera(isH264);
        Notes first, second;
        camera.relay.addFrameListener(&first);
        camera.deliver(2);
        camera.relay.gatherSuccessors();
        camera.relay.addFrameListener(&second);
        camera.deliver(1);
        camera.relay.letThemSucceed();
        EXPECT_FALSE(camera.relay.isSucceeded());
        camera.deliver(3);
        EXPECT_TRUE(camera.relay.isSucceeded());
        using Numbers = std::vector<std::uint64_t>;
        EXPECT_EQ(first.numbers, isH264 ? Numbers({0, 1, 2, 3, 4}) : Numbers({0, 1, 2}));
        EXPECT_EQ(second.numbers, isH264 ? Numbers({5}) : Numbers({3, 4, 5}));
    }
}

TEST(FrameRelay, FollowsTheCamerasAcquisition) {
    Relayed camera(true);
    Notes first, second;
    camera.relay.addFrameListener(&first);
    camera.deliver(2);
    const auto former = std::exchange(camera.source, boost::make_shared<FakeFrameSource>());
    camera.relay.follow(camera.source);
    EXPECT_TRUE(former->receivers.empty());
    camera.deliver(1);

    // The camera may be away, or wait for its trigger.
    camera.relay.gatherSuccessors();
    camera.relay.addFrameListener(&second);
    camera.relay.letThemSucceed();
    camera.relay.endSuccession();
    camera.deliver(1);
    EXPECT_THAT(first.numbers, ElementsAre(0, 1, 2));
    EXPECT_THAT(second.numbers, ElementsAre(3));
}
