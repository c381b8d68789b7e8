#include "application/engine/recording/frame_relay.h"

#include "tests/application/engine/recording/key_frame_camera.h"
#include "tests/application/engine/recording/recording_test.h"

#include <algorithm>
#include <iterator>
#include <thread>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

struct Notes : NotifyCameraFrame {
    bool notifyFrame(CameraFrame::Handle frame) override {
        frames.push_back(frame);
        return true;
    }
    std::vector<std::uint64_t> shown() const { return KeyFrameCamera::shown(frames); }

    std::vector<CameraFrame::Handle> frames;
};

struct Relayed {
    explicit Relayed(const KeyFrameCamera& camera) : camera(camera) { relay.setSource(source); }

    void deliverUntil(std::uint64_t end) {
        for (; next < end; ++next)
            source->deliver(camera.frame(next));
    }

    const KeyFrameCamera camera;
    boost::shared_ptr<FakeFrameSource> source = boost::make_shared<FakeFrameSource>();
    std::uint64_t next = 0;
    FrameRelay relay;
};

} // namespace

TEST(FrameRelay, DeliversDecodableFramesToNewReceivers) {
    for (const KeyFrameCamera& camera : keyFrameCameras) {
        SCOPED_TRACE(camera.name);
        Relayed relayed(camera);
        for (const std::uint64_t begin : {7, 60, 310}) {
            relayed.deliverUntil(begin);
            Notes notes;
            relayed.relay.addFrameListener(&notes);
            EXPECT_TRUE(notes.frames.empty()) << "it may end before the next picture";
            relayed.deliverUntil(begin + 50);
            relayed.relay.removeFrameListener(&notes);
            EXPECT_EQ(notes.shown(), KeyFrameCamera::range(begin, begin + 50));
            const std::uint64_t rounds = camera.refreshesGradually ? 2 : 1;
            EXPECT_LE(notes.frames.size(), 50 + std::min(begin, rounds * camera.keyFrames));
        }
    }
}

TEST(FrameRelay, SwitchesReceiversWithoutLosingOrRepeatingFrames) {
    Relayed relayed({"plain", 0});
    std::vector<Notes> parts(100);
    relayed.relay.addFrameListener(&parts.front());
    std::thread camera([&relayed] { relayed.deliverUntil(200'000); });
    for (std::size_t i = 1; i < parts.size(); ++i) {
        const auto held = relayed.relay.holdFrames();
        relayed.relay.addFrameListener(&parts[i]);
        relayed.relay.removeFrameListener(&parts[i - 1]);
    }
    camera.join();
    std::vector<std::uint64_t> shown;
    for (const Notes& part : parts)
        std::ranges::copy(part.shown(), std::back_inserter(shown));
    EXPECT_EQ(shown, KeyFrameCamera::range(0, 200'000));
}

TEST(FrameRelay, SwitchesToANewFrameSource) {
    Relayed camera({"", 5});
    Notes notes;
    camera.relay.addFrameListener(&notes);
    camera.deliverUntil(2);
    const auto previousSource = std::exchange(camera.source, boost::make_shared<FakeFrameSource>());
    camera.relay.setSource(camera.source);
    EXPECT_TRUE(previousSource->receivers.empty());
    camera.next = 5;
    camera.deliverUntil(7);
    EXPECT_THAT(notes.shown(), ElementsAre(0, 1, 5, 6));
}
