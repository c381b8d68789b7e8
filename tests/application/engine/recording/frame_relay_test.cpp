#include "application/engine/recording/frame_relay.h"

#include "tests/application/engine/recording/recording_test.h"
#include "tests/application/engine/recording/series_camera.h"

using namespace Ostrel;
using testing::ElementsAre;

namespace {

struct Notes : NotifyCameraFrame {
    bool notifyFrame(CameraFrame::Handle frame) override {
        frames.push_back(frame);
        return true;
    }
    std::vector<std::uint64_t> shown() const { return SeriesCamera::shown(frames); }

    std::vector<CameraFrame::Handle> frames;
};

struct Relayed {
    explicit Relayed(const SeriesCamera& camera) : camera(camera) { relay.follow(source); }

    void deliverUntil(std::uint64_t end) {
        for (; next < end; ++next)
            source->deliver(camera.frame(next));
    }

    const SeriesCamera camera;
    boost::shared_ptr<FakeFrameSource> source = boost::make_shared<FakeFrameSource>();
    std::uint64_t next = 0;
    FrameRelay relay;
};

} // namespace

TEST(FrameRelay, WhoBeginsAnywhereCanShowEachPicture) {
    for (const SeriesCamera& camera : seriesCameras) {
        SCOPED_TRACE(camera.name);
        Relayed relayed(camera);
        for (const std::uint64_t begin : {7, 60, 310}) {
            relayed.deliverUntil(begin);
            Notes notes;
            relayed.relay.addFrameListener(&notes);
            EXPECT_TRUE(notes.frames.empty()) << "it may end before the next picture";
            relayed.deliverUntil(begin + 50);
            relayed.relay.removeFrameListener(&notes);
            EXPECT_EQ(notes.shown(), SeriesCamera::range(begin, begin + 50));
            const std::uint64_t rounds = camera.isGradual ? 2 : 1;
            EXPECT_LE(notes.frames.size(), 50 + std::min(begin, rounds * camera.keyFrames));
        }
    }
}

TEST(FrameRelay, ASuccessorBeginsWithAPictureThatCanBeShown) {
    for (const bool isH264 : {false, true}) {
        Relayed camera({"", isH264 ? 5u : 0u});
        Notes first, second;
        camera.relay.addFrameListener(&first);
        camera.deliverUntil(2);
        camera.relay.gatherSuccessors();
        camera.relay.addFrameListener(&second);
        camera.deliverUntil(3);
        camera.relay.letThemSucceed();
        EXPECT_FALSE(camera.relay.isSucceeded());
        camera.deliverUntil(6);
        EXPECT_TRUE(camera.relay.isSucceeded());
        EXPECT_EQ(first.shown(), SeriesCamera::range(0, isH264 ? 5 : 3));
        EXPECT_EQ(second.shown(), SeriesCamera::range(isH264 ? 5 : 3, 6));
    }
}

TEST(FrameRelay, FollowsTheCamerasAcquisition) {
    Relayed camera({"", 5});
    Notes first, second;
    camera.relay.addFrameListener(&first);
    camera.deliverUntil(2);
    const auto former = std::exchange(camera.source, boost::make_shared<FakeFrameSource>());
    camera.relay.follow(camera.source);
    EXPECT_TRUE(former->receivers.empty());
    camera.next = 5;
    camera.deliverUntil(7);

    // The camera may be away, or wait for its trigger.
    camera.relay.gatherSuccessors();
    camera.relay.addFrameListener(&second);
    camera.relay.letThemSucceed();
    camera.relay.endSuccession();
    camera.deliverUntil(8);
    EXPECT_THAT(first.shown(), ElementsAre(0, 1, 5, 6));
    EXPECT_THAT(second.shown(), ElementsAre(7));
}
