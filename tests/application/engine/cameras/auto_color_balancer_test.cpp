/*
 * Checks AutoColorBalancer, which measures one frame of a camera and sets the gains of the
 * camera's "rgbmap" step, and GetFrame, which waits a limited time for a frame. A live camera is
 * measured by its next frame, a recording by the frame at the displayed time. All test frames for
 * balancing have a single known color, so the expected gains can be worked out by hand. Results
 * come through signals or callbacks after the constructors have returned, so each object is kept
 * alive while the test waits.
 */
#include "application/engine/cameras/auto_color_balancer.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "tests/application/engine/recording/active_recording.h"

using namespace Ostrel;
using namespace testing;
using namespace std::chrono_literals;

namespace {

Common::DataTypeHandle colorType() {
    return Common::VideoDataType::create(32, 4, 16, 2, Common::VideoFormat::Rgb32);
}
/// A pixel of red 50, green 100 and blue 200.
constexpr std::uint32_t pixel = 0xC86432;

/// A recording whose frames contain only this color.
struct ColorRecording : RecordedFrames {
    Common::FrameHandle readFrame(int, std::uint64_t number) override {
        // 8 pixels of 4 bytes fill the 32 bytes of `colorType`, which are 2 lines of 16 bytes.
        const std::vector<std::uint32_t> pixels(8, pixel);
        return Common::Frame::create(colorType(), Common::Buffer::create(pixels.data(), 32), timeOf(number),
                                     number);
    }
};

class AutoColorBalancerTest : public ActiveRecordingTest {
protected:
    /// Returns a step that adds `amount` to all samples.
    static Common::Conversion::Step brighter(int amount) {
        Common::Setting::Values settings;
        // With a factor of 1, only the amount changes the samples.
        settings["Factor"] = 1;
        settings["Amount"] = amount;
        return {"test_filter", settings};
    }
    static Common::Conversion::Sequence sequence(std::initializer_list<Common::Conversion::Step> steps) {
        Common::Conversion::Sequence sequence;
        for (const Common::Conversion::Step& step : steps)
            sequence.push_back(step);
        return sequence;
    }
    /// Returns the names of the camera's conversion steps, each followed by its gains.
    static std::vector<std::string> steps(const Camera& camera) {
        std::vector<std::string> texts;
        for (const Common::Conversion::Step& step : camera.conversion()) {
            texts.push_back(step.name.c_str());
            // A step without gains, such as "test_filter", is given by its name alone.
            for (const char* gain : {"Red Gain", "Green Gain", "Blue Gain"})
                if (const auto found = step.settings.find(gain); found != step.settings.end())
                    texts.back() += Common::text(' ', boost::get<double>(found->second));
        }
        return texts;
    }
    /// Balances the camera twice, because the second click must not measure the already balanced picture.
    void expectBalance(const CameraHandle& camera, std::optional<Common::Timestamp> shownFrame) {
        // Green is the reference: red 50 needs a gain of 100 / 50 = 2 and blue 200 one of 100 /
        // 200 = 0.5. The first step adds nothing, and the last one, which adds 50, must not matter
        // because it comes after the balancing.
        camera->setConversion(sequence({brighter(0), {"rgbmap"}, brighter(50)}));
        for (int i = 0; i < 2; ++i) {
            bool isChanged = false;
            // Connected before the balancer is created, so the signal can't be missed. The slot
            // refers to a variable of this round and is disconnected before the round ends.
            const auto connection =
                QObject::connect(camera.get(), &Camera::sigConversionChanged, [&] { isChanged = true; });
            const AutoColorBalancer balancer(camera, shownFrame,
                                             [](const QString& text) { FAIL() << text.toStdString(); });
            EXPECT_TRUE(waitFor([&] { return isChanged; }));
            QObject::disconnect(connection);
            EXPECT_THAT(steps(*camera), ElementsAre("test_filter", "rgbmap 2 1 0.5", "test_filter"));
        }
        // Steps before the balancing step affect the result. If there is no balancing step yet, it is
        // appended.
        camera->setConversion(sequence({brighter(50)}));
        // The step before turns 50, 100 and 200 into 100, 150 and 250. The gains are therefore 150
        // / 100 = 1.5 for red, 1 for green and 150 / 250 = 0.6 for blue.
        const AutoColorBalancer balancer(camera, shownFrame, [](const QString&) {});
        EXPECT_TRUE(waitFor([&] { return steps(*camera).size() == 2; }));
        EXPECT_THAT(steps(*camera), ElementsAre("test_filter", "rgbmap 1.5 1 0.6"));
    }
    QString failure(const CameraHandle& camera, std::optional<Common::Timestamp> shownFrame) {
        QString failure;
        const AutoColorBalancer balancer(camera, shownFrame, [&](const QString& text) { failure = text; });
        // The error must not be reported from within the constructor, only later.
        EXPECT_TRUE(failure.isEmpty());
        EXPECT_TRUE(waitFor([&] { return !failure.isEmpty(); }));
        return failure;
    }
};

TEST_F(AutoColorBalancerTest, BalancesALiveCameraUsingItsNextFrame) {
    driver(1).setFormat(colorType());
    // At 1 ms each, these frames last for about 20 seconds, so the camera doesn't run dry during
    // the test.
    driver(1).responses.assign(20'000, {1, pixel, 0, 1ms});
    addCamera(1);
    displays->show({1});
    const CameraHandle camera = application->cameraManager()->camera(1);
    expectBalance(camera, std::nullopt);
    displays->show({});
    driver(1).responses.clear();
}

TEST_F(AutoColorBalancerTest, BalancesARecordingUsingTheDisplayedFrame) {
    const auto stream = addStream("Gray", 10);
    // Takes the name "Gray" from the stream but its frames from ColorRecording.
    const CameraHandle color = boost::make_shared<Camera>(stream, boost::make_shared<ColorRecording>());
    expectBalance(color, RecordedFrames::timeOf(3));
    const Common::Conversion::Sequence before = color->conversion();
    // Without the time of a displayed frame there is nothing to measure in a recording. The error
    // names the camera, and the conversion stays as it was.
    EXPECT_EQ(failure(color, std::nullopt),
              "The colors of camera \"Gray\" are not balanced. Failed to get review frame");
    EXPECT_EQ(color->conversion(), before);
    // The stream's own camera does have a frame at this time, but not of a type that can be
    // balanced.
    EXPECT_TRUE(failure(application->cameraManager()->reviewCamera(1), RecordedFrames::timeOf(3))
                    .endsWith("Unsupported data type."));
}

TEST_F(AutoColorBalancerTest, ReportsAnErrorIfNoFrameArrivesInTime) {
    addCamera(1);
    const CameraHandle camera = application->cameraManager()->camera(1);
    int frames = 0;
    std::vector<QString> failures;
    const auto onFrame = [&](const Common::FrameHandle&) {
        ++frames;
        // An error raised while the frame is handled must end up in `onError`, like a missing
        // frame.
        Common::raiseUnlogged("No good");
    };
    const auto onError = [&](const QString& text) { failures.push_back(text); };
    const GetFrame inTime(camera, 20'000, onFrame, onError);
    const GetFrame tooLate(camera, 1, onFrame, onError);
    { const GetFrame abandoned(camera, 1, onFrame, onError); }
    // Only `tooLate` may report here. `abandoned` was destroyed at once and must stay silent.
    EXPECT_TRUE(waitFor([&] { return failures.size() == 1; }));
    // Of the three frames, `inTime` takes only the first, and `tooLate` takes none after its
    // failure.
    for (int i = 0; i < 3; ++i)
        emit camera->sigFrame(RecordedFrames().readFrame(0, 1));
    EXPECT_TRUE(waitFor([&] { return frames == 1; }));
    // Gives calls that are still queued a chance to arrive before the counts are checked again.
    QCoreApplication::processEvents();
    EXPECT_EQ(frames, 1);
    EXPECT_THAT(failures, ElementsAre("No frame has come from the camera.", "No good"));
}

TEST_F(AutoColorBalancerTest, SupportsOnlyRgbWith8BitsPerChannel) {
    const auto isSupported = [](Common::VideoFormat format) {
        return AutoColorBalancer::isSupported(Common::VideoDataType::create(8, 1, 1, 1, format));
    };
    EXPECT_TRUE(isSupported(Common::VideoFormat::Bgr32));
    EXPECT_FALSE(isSupported(Common::VideoFormat::Rgb48));
    // A null type is a valid question and counts as not supported.
    EXPECT_FALSE(AutoColorBalancer::isSupported(nullptr));
}

} // namespace
